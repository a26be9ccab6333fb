/*
 * Tries the connection, a group and a mutex lock through the exported functions, and prints how
 * each went. Without a connection it ends at once. The group's code is only printed, while the
 * answer comes from the lock or, when that went well, from the termination.
 */
#include "css/core/context.h"
#include "qvx/clssgs.h"
#include "qvx/clssls.h"

namespace {

/// Joins a group and leaves it again. Answers how the first went.
uint32_t visit_group(clsssctx* context) {
  constexpr uint32_t kDataSize = 8;
  slosError error{};
  clssgsgrp* group = nullptr;
  uint32_t member = CLSSGS_ANY_MEMBER, size = 20;
  const uint32_t code =
      clssgsreg(&error, context, &group, "CLSSSCHECK_GROUP", &member, "CLSSSCHECK member private", kDataSize,
                "CLSSSCHECK member public", kDataSize, &size, 0);
  clssgsdereg(&error, group);
  return code;
}

}  // namespace

uint32_t clssscheck(void* argument, clsuwriter print) {
  constexpr const char* kLock = "CLSSSCHECK_LOCK";
  // This has to come first, because the record for clsssinit and all later lines use `print`.
  if (!print) print = clsunotrace;
  const uint16_t version[] = {2, 1};
  const clsssfunctions functions{print, print, {}};
  const clsssinitrec record = qvx::css::own_record(&functions, argument);
  slosError error{};
  clsssctx* context = nullptr;
  if (const uint32_t code =
          clsssinit(&error, &context, version, &record, CLSSS_CONNECT | CLSSS_READ_REGISTRY)) {
    print(argument, "Connection to CSS daemon failed, rc %d\n", int(code));
    // The caller gets the general code, and the particular one stands only in the printed line.
    return CLSSRET_FAILURE;
  }
  print(argument, "Connection to CSS daemon established\n");

  if (const uint32_t code = visit_group(context)) {
    print(argument, "CSS group registration failed, rc %d\n", int(code));
  } else {
    print(argument, "CSS group registration successful\n");
  }

  uint32_t locked = clsslsmutexlock(nullptr, context, kLock);
  if (locked == CLSSRET_SUCCESS) {
    print(argument, "CSS mutex lock obtained\n");
    // The code of the unlock replaces that of the lock, so a failed unlock becomes the answer too.
    locked = clsslsunlock(nullptr, context, kLock);
  } else {
    print(argument, "CSS mutex lock obtain failed, rc %d\n", int(locked));
  }

  // The context is ended before `locked` is looked at, so that a failed lock doesn't leave it
  // behind.
  const uint32_t ended = clsssterm(&error, context);
  if (locked != CLSSRET_SUCCESS) return locked;
  if (ended != CLSSRET_SUCCESS) print(argument, "CSS termination failed, rc %d\n", int(ended));
  return ended;
}

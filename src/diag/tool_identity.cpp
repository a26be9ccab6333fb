/*
 * Gives command line tools a shared context, printing, lookups of user and group IDs, and the
 * local time. clshinit must come first: it keeps the context in a slot of a table, from where the
 * lookups fetch it, and clshterm takes it down again. The functions that allocate end the process
 * when memory runs out, so their callers get no null for that reason; a failed lookup is printed
 * and returned as 1.
 */
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <new>
#include <utility>

#include "base/assertion.h"
#include "diag/standard_streams.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "qvx/clsg.h"
#include "qvx/clsh.h"

using namespace qvx;

namespace {

// Places in the slot table.
constexpr int kLayerSlot = 2, kProductSlot = 3, kFilesSlot = 4, kOwnSlot = 5;

struct ToolContext {
  scls_meta_ctx* layer;
  // True only if clshinit made the layer itself. One found in the table belongs to somebody else,
  // and clshterm leaves it alone.
  bool owns_layer;
};

// Ends in an assertion before clshinit and after clshterm, as the slot is empty then.
ToolContext& own_context() {
  auto* const context = static_cast<ToolContext*>(clsgGet(kOwnSlot));
  if (!context) assertion_failed("cx != ((void *)0)", "clsh", __LINE__);
  return *context;
}

scls_user_id* new_id(const char* function, FILE* file) {
  // The memory comes from calloc, so it must go back through free, not delete.
  auto* const id = static_cast<scls_user_id*>(std::calloc(1, sizeof(scls_user_id)));
  if (id) return id;
  std::fprintf(file, "%s: Memory allocation error=%d\n", function, 0);
  std::exit(3);
}

/// What clshinit makes; without the memory for it the process ends with `status`.
template <class Type>
Type* allocate(int status) {
  if (auto* const made = new (std::nothrow) Type()) return made;
  std::fputs("clshinit: cannot allocate memory\n", stderr);
  std::exit(status);
}

using LookUp = int (*)(scls_meta_ctx*, slosError*, uint32_t, const char*, scls_user_id*);

int get_id(LookUp look_up, const char* function, const char* name, scls_user_id* id) {
  slosError error{};
  // The layer of the tool's context serves each lookup; the error is printed here because callers
  // get just 0 or 1.
  if (look_up(own_context().layer, &error, 0, name, id) == SCLS_SUCCESS) return 0;
  clsh_eprintf("%s: scls failure category: %d, op: %s, loc: %s, OS error: %d, info: %s\n", function,
               error.category, error.operation, error.location, int(error.oserr), error.other);
  return 1;
}

}  // namespace

scls_meta_ctx* clshinit() {
  clsgInit();
  // A repeated call hands out the layer of the first and makes nothing new.
  if (const auto* const context = static_cast<ToolContext*>(clsgGet(kOwnSlot))) return context->layer;
  // The other slots tell components of the process that a tool runs; what they hold says nothing.
  static char marker;
  // Slots that are taken keep their value. The marker only has to have an address that isn't null.
  for (const int slot : {kProductSlot, kFilesSlot}) {
    if (!clsgGet(slot)) clsgSet(slot, &marker);
  }
  // The new context is zeroed, so owns_layer is false unless it is set below. The different exit
  // statuses, 1 and 2, tell which of the two allocations failed.
  auto* const context = allocate<ToolContext>(1);
  context->layer = static_cast<scls_meta_ctx*>(clsgGet(kLayerSlot));
  if (!context->layer) {
    slosError error;
    context->owns_layer = true;
    context->layer = allocate<scls_meta_ctx>(2);
    scls_meta_ctx_init(context->layer, &error, 0);
    clsgSet(kLayerSlot, context->layer);
  }
  clsgSet(kOwnSlot, context);
  return context->layer;
}

// The order matters: the slots are emptied before or right after what they point to goes away, and
// clsgTerm comes last since clsgSet still needs the table.
void clshterm() {
  ToolContext& context = own_context();
  if (context.owns_layer) {
    slosError error;
    clsgSet(kLayerSlot, nullptr);
    scls_meta_ctx_destroy(context.layer, &error);
    delete context.layer;
  }
  clsgSet(kOwnSlot, nullptr);
  delete &context;
  clsgTerm();
}

int clsh_printf(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = write_formatted(stdout, format, arguments);
  va_end(arguments);
  return result;
}

int clsh_eprintf(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = write_formatted(stderr, format, arguments);
  va_end(arguments);
  return result;
}

scls_user_id* clsh_allocUserID() { return new_id("clsh_allocUserID", stdout); }
scls_user_id* clsh_allocPrivGrpID() { return new_id("clsh_allocPrivGrpID", stderr); }

// The copy belongs to the caller, who gives it back with clsh_freeUserID. The source must not be
// null.
scls_user_id* clsh_cpUserID(const scls_user_id* id) {
  scls_user_id* const copy = clsh_allocUserID();
  *copy = *id;
  return copy;
}

scls_user_id* clsh_cpPrivGrpID(const scls_user_id* id) {
  scls_user_id* const copy = clsh_allocPrivGrpID();
  *copy = *id;
  return copy;
}

void clsh_freeUserID(scls_user_id* id) { std::free(id); }
void clsh_freePrivGrpID(scls_user_id* id) { std::free(id); }

int clsh_getUserID(const char* name, scls_user_id* id) {
  return get_id(scls_iddb_get_user_id_by_name, "clsh_getUserID", name, id);
}

int clsh_getPrivGrpID(const char* name, scls_user_id* id) {
  return get_id(scls_iddb_get_privgrp_id_by_name, "clsh_getPrivGrpID", name, id);
}

int clsh_mkUserID(const char* name, scls_user_id** id) {
  *id = clsh_allocUserID();
  if (clsh_getUserID(name, *id) == 0) return 0;
  // Frees the ID and sets the caller's pointer to null in one step, so after a failure there is
  // nothing left to free.
  clsh_freeUserID(std::exchange(*id, nullptr));
  return 1;
}

int clsh_mkPrivGrpID(const char* name, scls_user_id** id) {
  *id = clsh_allocPrivGrpID();
  if (clsh_getPrivGrpID(name, *id) == 0) return 0;
  clsh_freePrivGrpID(std::exchange(*id, nullptr));
  return 1;
}

char* clsh_fmtime(char* buffer) {
  const DateStamp now = local_now();
  char text[80];
  std::snprintf(text, sizeof text, "%04d-%02d-%02d %02d:%02d:%02d ", now.year, now.month, now.day, now.hour,
                now.minute, now.second);
  // The stamp takes 20 bytes: 10 for the date, 8 for the time and a space behind each. With the
  // terminator the caller's buffer needs 21.
  put(buffer, 21, text);
  return buffer;
}

void clsh_slgtd_wrapper(int16_t* year, int16_t* month, int16_t* day, int16_t* hour, int16_t* minute,
                        int16_t* second) {
  // The clock is read once, so that the fields belong to the same moment even around midnight.
  // Null pointers are skipped.
  const DateStamp now = local_now();
  if (year) *year = int16_t(now.year);
  if (month) *month = int16_t(now.month);
  if (day) *day = int16_t(now.day);
  if (hour) *hour = int16_t(now.hour);
  if (minute) *minute = int16_t(now.minute);
  if (second) *second = int16_t(now.second);
}

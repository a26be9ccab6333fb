/*
 * Answers callers who ask which user or group owns a certain key of the local registry, and waits
 * until a registry can be opened. The two owner queries check their arguments, read the key's
 * rights and copy the names out, all inside the body given to run_helper; trouble leaves that body
 * as an exception with a code and a message. The waiting function stands apart: it polls and
 * answers by its return value.
 */
#include <chrono>
#include <thread>

#include "diag/registry_helper.h"
#include "platform/registry/registry.h"
#include "platform/text.h"
#include "qvx/clso.h"

using namespace qvx;

namespace {

constexpr uint32_t kBadArgument = 2;
constexpr uint32_t kTooSmall = 7;
constexpr uint32_t kNoRight = 8;

std::shared_ptr<const KeyStore> local_registry(const qvx_registry* handle) {
  if (!handle) throw HelperFailure{kBadArgument, "nivetctx is NULL"};
  auto store = open_registry(handle);
  if (!store || store->kind() != StoreKind::local) {
    throw HelperFailure{kBadArgument, "nivetctx is not an NIVET context"};
  }
  return store;
}

void require(const void* argument, const char* name) {
  if (!argument) throw HelperFailure{kBadArgument, std::string(name) + " is NULL"};
}

// The old value of the length is the room; the new one is the text's length without terminator,
// stored even when the call fails, so that the caller learns what is needed. A text of 6 bytes
// needs a room of 7: with 6, the length becomes 6 and kTooSmall is thrown before anything is
// copied.
void hand_out(const std::string& text, char* out, uint32_t* length, const char* name) {
  const uint32_t room = std::exchange(*length, uint32_t(text.size()));
  if (text.size() >= room) throw HelperFailure{kTooSmall, std::string(name) + " field too small"};
  put(out, room, text);
}

/// The rights of a key that tells by its owner whose services it belongs to; nothing when there is no such
/// key.
std::optional<KeyRights> rights_of(const KeyStore& store, const char* key) try {
  const auto found = store.find(key);
  return found ? std::optional(found->rights()) : std::nullopt;
} catch (const KeyStoreError& error) {
  if (error.trouble() == KeyTrouble::no_right) {
    throw HelperFailure{kNoRight, format("User does not have permission to open %s key", key)};
  }
  throw registry_failure(format("Failure opening %s key retval [%d]", key, int(error.code())), error);
}

}  // namespace

uint32_t clso_get_ruvo_user(qvx_registry* local, char* user, uint32_t* user_length,
                            const char* current_user) {
  return run_helper("clso_get_ruvo_user", [&](clsdcid*) {
    const auto store = local_registry(local);
    require(user, "ruvouser");
    require(user_length, "ruvouser_len");
    const auto rights = rights_of(*store, "SYSTEM.QRUVOD");
    // Checked only here because a null current user does no harm while the key exists.
    if (!rights) require(current_user, "curruser");
    hand_out(rights ? rights->owner : current_user, user, user_length, "ruvouser");
  });
}

uint32_t clso_get_vorel_user(qvx_registry* local, char* user, uint32_t* user_length, char* group,
                             uint32_t* group_length) {
  return run_helper("clso_get_vorel_user", [&](clsdcid*) {
    const auto store = local_registry(local);
    require(user, "voreluser");
    require(user_length, "voreluser_len");
    if (group) require(group_length, "voreluserprmgrp_len");
    constexpr char kKey[] = "DATABASE.DATABASES";
    const auto rights = rights_of(*store, kKey);
    if (!rights) {
      throw registry_failure(format("Failure opening %s key retval [%d]", kKey, 4),
                             KeyStoreError(KeyTrouble::no_such_key, "no such key"));
    }
    hand_out(rights->owner, user, user_length, "voreluser");
    // If only this field is too small, the user and its length have been stored already.
    if (group) hand_out(rights->owner_group, group, group_length, "voreluserprmgrp");
  });
}

// Returns 0 as soon as the registry opens or reports that it is importing, and 1 when the tries
// run out. Three failing tries sleep twice, about 2 seconds; with 0 tries or fewer,
// registry_result stays untouched.
int32_t clso_wait_for_pegra(int32_t tries, uint32_t* registry_result) {
  constexpr uint32_t kImporting = uint32_t(KeyTrouble::importing);
  for (int32_t i = 0; i < tries; ++i) {
    if (i > 0) std::this_thread::sleep_for(std::chrono::seconds(1));
    qvx_registry* registry = nullptr;
    const uint32_t result = qvx_registry_open(2, &registry, nullptr, 0);
    if (registry_result) *registry_result = result;
    if (result == kImporting) {
      clsdwftlv(1, "[WARN] clso_wait_for_pegra: PEGRA format upgrade is in IMPORTING state.");
    }
    if (result == 0) qvx_registry_close(registry);
    if (result == 0 || result == kImporting) return 0;
  }
  return 1;
}

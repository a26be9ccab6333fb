/*
 * Finds home directories and the authentication location for callers that pass a context and a
 * buffer. The environment is asked first for the VOREL home and the local store's setup second;
 * the authentication location comes from the registry, or is built from that home and the host
 * name. Outcomes collect in the context: set_status records the status, while detail and message
 * explain it to clse_get_error_code and clse_get_error_message. clse_init has to come before the
 * calls that use a context, and clse_close gives back the component it registered.
 */
#include <cerrno>
#include <cstring>
#include <optional>

#include "platform/environment.h"
#include "platform/registry/key_store.h"
#include "platform/registry/registry.h"
#include "platform/text.h"
#include "qvx/clsd.h"
#include "qvx/clse.h"
#include "qvx/clsu.h"

using namespace qvx;

namespace {

constexpr size_t kLongestHome = 511;
constexpr uint32_t kLocalRegistry = 0x70000;

// Without a third argument this clears an earlier errno, which would otherwise hide the detail in
// clse_get_error_code.
uint32_t set_status(clseCtx* context, uint32_t status, int environment_error = 0) {
  context->environment_error = uint32_t(environment_error);
  return context->status = status;
}

uint32_t without_memory(clseCtx* context) {
  constexpr uint32_t kRegistryNoMemory = 12;
  context->detail = kRegistryNoMemory;
  return set_status(context, CLSE_NOT_SET);
}

/// Copies the value of an environment variable, if it fits.
uint32_t home_from_environment(clseCtx* context, const char* name, char* buffer, size_t size) {
  const auto home = env(name, kLongestHome);
  // The detail holds the length of the value even when it doesn't fit, so after CLSE_TOO_SMALL
  // clse_get_error_code tells how long the home is.
  context->detail = home ? uint32_t(home->size()) : 0;
  if (!home) return set_status(context, CLSE_NOT_SET);
  // The terminating null needs room too: a home of 10 characters takes a size of 11.
  if (home->size() >= size) return set_status(context, CLSE_TOO_SMALL);
  put(buffer, size, *home);
  return set_status(context, CLSE_SUCCESS);
}

// Reports a store failure and a store that isn't configured alike as CLSE_NOT_SET; the detail is
// the failure's code, or 0 when nothing failed.
uint32_t home_from_setup(clseCtx* context, char* buffer, size_t* size) {
  std::string home;
  uint32_t result = 0;
  context->message[0] = '\0';
  try {
    const StoreSetup setup = store_setup(StoreKind::local);
    if (setup.configured) home = setup.home;
  } catch (const KeyStoreError& failure) {
    result = failure.code();
    put(context->message, sizeof context->message, failure.what());
  }
  if (home.empty()) {
    clsdprintf(context->component, 1, "clse_get_vorel_home: Error retrieving NIVET configuration [%d] [%s]",
               int(result), context->message);
    context->detail = result;
    return set_status(context, CLSE_NOT_SET);
  }
  // The caller learns the size needed, terminator included, whether the home fits or not; room
  // keeps the size that was passed. A home of 10 characters sets *size to 11 and is refused if
  // room was 10.
  const size_t room = std::exchange(*size, home.size() + 1);
  if (home.size() < room) {
    put(buffer, room, home);
    return set_status(context, CLSE_SUCCESS);
  }
  clsdprintf(context->component, 0,
             "clse_get_vorel_home: Length of the buffer [%d] passed for VOREL HOME [%s] too small", int(room),
             home.c_str());
  put(context->message, sizeof context->message, "CLSE: Buffer too short.");
  return set_status(context, CLSE_TOO_SMALL);
}

/// What the key of the node's registry says; nothing when there is none, or can't be. A registry that isn't
/// given is opened.
std::optional<std::string> location_from_registry(const KeyStore* registry, const char* key) try {
  const auto value = registry ? registry->read(key) : KeyStore(kLocalRegistry).read(key);
  const bool is_text = value && (value->type == KeyType::text || value->type == KeyType::bytes);
  // A value of another type counts as no location, so the caller goes on to the default.
  return is_text ? std::optional(value->data) : std::nullopt;
} catch (const KeyStoreError& failure) {
  // Only these failures allow the default location. Others go up to clse_get_auth_loc, which then
  // gives no location.
  if (failure.says_none() || failure.trouble() == KeyTrouble::bad_name) return std::nullopt;
  throw;
}

/// A place that doesn't fit isn't given at all.
uint32_t give_location(const std::string& location, char* buffer, uint32_t size) {
  if (put(buffer, size, location)) return CLSE_SUCCESS;
  // Clears whatever is in the buffer, so that a caller who ignores the status doesn't use part of
  // a path.
  std::memset(buffer, 0, size);
  return CLSE_TOO_SMALL;
}

}  // namespace

uint32_t clse_init(clseCtx* context) {
  *context = {};
  context->component = clsdcompreg("CLS Env component", "CLSE", 1024, 1, 1, 0);
  return CLSE_SUCCESS;
}

uint32_t clse_close(clseCtx* context) {
  clsdcompunreg(context->component);
  return set_status(context, CLSE_SUCCESS);
}

uint32_t clse_get_vorel_home(clseCtx* context, char* buffer, size_t* size) try {
  if (!context || !buffer || !size) {
    clsdprintf(nullptr, 0, "clse_get_vorel_home: Null parameter ctx [%p] buf [%p] bufsz [%p] passed",
               static_cast<void*>(context), static_cast<void*>(buffer), static_cast<void*>(size));
    // Without a context there is nowhere to record the status, so it is only returned.
    return context ? set_status(context, CLSE_BAD_ARGUMENT) : CLSE_BAD_ARGUMENT;
  }
  const uint32_t status = home_from_environment(context, "QVX_VOREL_HOME", buffer, *size);
  // Only a missing variable leads to the setup. One that is too long for the buffer ends the
  // search with CLSE_TOO_SMALL, and *size then stays as it was.
  return status == CLSE_NOT_SET ? home_from_setup(context, buffer, size) : status;
} catch (const std::bad_alloc&) {
  return without_memory(context);
}

uint32_t clse_get_quarvex_home(clseCtx* context, char* buffer, int32_t size) try {
  // A negative size would become a huge size_t, so it counts as 0, for which any value is too
  // long.
  return home_from_environment(context, "QUARVEX_HOME", buffer, size > 0 ? size_t(size) : 0);
} catch (const std::bad_alloc&) {
  return without_memory(context);
}

uint32_t clse_set_quarvex_home(clseCtx* context, const char* home) {
  if (set_env("QUARVEX_HOME", home)) return set_status(context, CLSE_SUCCESS);
  // The errno goes into the context, where clse_get_error_code prefers it to the detail.
  return set_status(context, CLSE_CANNOT_SET, errno);
}

uint32_t clse_init_home_env(clseCtx* context) {
  // Has room for the longest home that is asked of the environment, 511 characters, and its
  // terminator.
  char home[kLongestHome + 1];
  size_t size = sizeof home;
  const uint32_t status = clse_get_vorel_home(context, home, &size);
  return status == CLSE_SUCCESS ? clse_set_quarvex_home(context, home) : status;
}

uint32_t clse_get_auth_loc(clseCtx* context, qvx_registry* handle, const char* key, const char* directory,
                           char* buffer, uint32_t* size) try {
  // The buffer is emptied first, so the returns below that find no location leave an empty string.
  // *size is only read here, so it must hold the buffer's size and doesn't come back changed.
  std::memset(buffer, 0, *size);
  clsdcid* const component = context ? context->component : nullptr;
  std::shared_ptr<const KeyStore> registry;
  if (handle) {
    registry = open_registry(handle);
    if (!registry || registry->level() != kLocalRegistry) {
      clsdprintf(component, 0, "Invalid pegra context: prpegra_get_ctx() returned %d.", registry ? 0 : 8);
      return CLSE_BAD_ARGUMENT;
    }
  }
  // A registry value settles the matter even when it is too long: the default isn't tried then, as
  // it would name another place than the one configured.
  if (const auto location = location_from_registry(registry.get(), key)) {
    const uint32_t status = give_location(*location, buffer, *size);
    if (status == CLSE_SUCCESS) {
      clsdprintf(component, 1, "clse_get_auth_loc: Found authloc in NIVET: %s", buffer);
    }
    return status;
  }

  clseCtx own;  // the caller's keeps the outcome of its last call
  if (context) {
    own = *context;
  } else {
    clse_init(&own);
  }
  char home[261], host[256];
  size_t home_size = sizeof home;
  uint32_t status = clse_get_vorel_home(&own, home, &home_size);
  // Only a context made here is closed. A copy of the caller's shares its component, which the
  // caller still uses.
  if (!context) clse_close(&own);
  if (status != CLSE_SUCCESS) return status;
  clsuhost(host, sizeof host, nullptr);
  // With home "/opt/v", directory "css" and host "n1" this gives "/opt/v/auth/css/n1".
  status = give_location(format("%s/auth/%s/%s", home, directory, host), buffer, *size);
  if (status == CLSE_SUCCESS) {
    clsdprintf(component, 1, "clse_get_auth_loc: Returning default authloc: %s", buffer);
  }
  return status;
} catch (const KeyStoreError& failure) {
  // The peer would look in the place that is configured.
  clsdprintf(context ? context->component : nullptr, 1, "clse_get_auth_loc: Error reading NIVET [%d] [%s]",
             int(failure.code()), failure.what());
  return CLSE_NOT_SET;
} catch (const std::bad_alloc&) {
  return CLSE_NOT_SET;
}

uint32_t clse_get_error_message(clseCtx* context, char* buffer, size_t* size) {
  if (!context) {
    clsdprintf(nullptr, 0, "clse_get_error_message: Null ctx ");
    return CLSE_BAD_ARGUMENT;
  }
  if (!buffer || !size) {
    clsdprintf(context->component, 0, "clse_get_error_message: Null buf [%p] bufsz [%p]",
               static_cast<void*>(buffer), static_cast<void*>(size));
    return CLSE_BAD_ARGUMENT;
  }
  // *size must be read as the room before it is overwritten with the size needed: "CLSE: Buffer
  // too short." has 23 characters and sets it to 24.
  const bool fitted = put(buffer, *size, context->message);
  *size = std::strlen(context->message) + 1;
  return fitted ? CLSE_SUCCESS : CLSE_TOO_SMALL;
}

uint32_t clse_get_error_code(clseCtx* context, uint32_t* code) {
  *code = context->environment_error ? context->environment_error : context->detail;
  return CLSE_SUCCESS;
}

/*
 * C entry points by which one process proves its account to another on the same host. The asking
 * side calls prepare, hands over the text and then calls check; the proving side calls set with
 * that text and a number. `state` in the handle tells which side it serves, and cleanup ends
 * either use.
 */
#include "osd/context.h"
#include "osd/local_challenge.h"
#include "platform/text.h"
#include "qvx/scls_auth.h"

using namespace qvx;

// Callers provide the handle's memory, so its size is part of the binary interface.
static_assert(sizeof(scls_auth) == 656);

namespace {

constexpr uint32_t kPrepared = 0xAAAA;  // `inside` is a LocalChallenge
constexpr uint32_t kAnswered = 0xDDDD;

LocalChallenge* challenge_of(const scls_auth& handle) { return static_cast<LocalChallenge*>(handle.inside); }

}  // namespace

int scls_auth_response_prepare(scls_meta_ctx* context, slosError* error, uint32_t, scls_auth* handle,
                               const char* name, char* challenge) try {
  if (!usable(context, error, "respprep1", "Invalid argument")) return SCLS_FAILURE;
  *handle = {};
  // The handle is empty from here on, so after a failure check and cleanup refuse it.
  if (!name) return fail(error, kMisuse, 0, "authnull", "respprep2", "authname is NULL");
  auto prepared = LocalChallenge::prepare(error, name);
  if (!prepared) return SCLS_FAILURE;
  put(challenge, LocalChallenge::kTextSize, prepared->text());
  handle->state = kPrepared;
  // The handle owns the challenge now, until cleanup deletes it.
  handle->inside = prepared.release();
  return SCLS_SUCCESS;
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_auth_response_set(scls_meta_ctx* context, slosError* error, uint32_t, scls_auth* handle,
                           const char* challenge, uint32_t answer) try {
  if (!usable(context, error, "respset1", "Invalid arguement")) return SCLS_FAILURE;
  *handle = {.state = kAnswered, .inside = nullptr, .unused = {}};
  // The state was set before the attempt, so the handle can be cleaned up even when answering
  // fails.
  return answer_challenge(error, challenge, answer) ? SCLS_SUCCESS : SCLS_FAILURE;
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_auth_response_check(scls_meta_ctx* context, slosError* error, uint32_t, scls_auth* handle,
                             char* user, uint32_t* answer) try {
  if (!usable(context, error, "respcheck1", "Invalid parameter")) return SCLS_FAILURE;
  // An answered handle holds a null pointer, which must not be followed below.
  if (handle->state != kPrepared)
    return fail(error, kMisuse, 0, "badhdl", "respcheck1", "Invalid auth handle");
  LocalChallenge& challenge = *challenge_of(*handle);
  // A failure leaves the handle prepared: the caller can check again, and still has to clean up.
  if (!challenge.check(error, Deadline::after(std::chrono::seconds(5)))) return SCLS_FAILURE;
  put(user, LocalChallenge::kUserNameSize, challenge.user());
  *answer = challenge.answer();
  return SCLS_SUCCESS;
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int scls_auth_cleanup(scls_meta_ctx* context, slosError* error, uint32_t, scls_auth* handle) {
  if (!usable(context, error, "authclean1", "Invalid arguement")) return SCLS_FAILURE;
  if (handle->state != kPrepared && handle->state != kAnswered) {
    return fail(error, kSystemCall, 0, "badhdl", "authclean2", "Invalid auth handle");
  }
  // Null for an answered handle, where delete does nothing. Emptying the handle afterwards makes a
  // second cleanup fail instead of deleting twice.
  delete challenge_of(*handle);
  *handle = {};
  return SCLS_SUCCESS;
}

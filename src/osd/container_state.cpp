#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <optional>

#include "osd/context.h"
#include "platform/fork.h"
#include "qvx/scls_container.h"

using namespace qvx;

namespace {

constexpr uint32_t kOnlyDomain = 1;

struct Callback {
  scls_container_callback function;
  void* context;
};

constinit std::atomic<uint32_t> current_state{1};

constinit std::mutex mutex;
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return mutex; });
std::array<Callback, 20> callbacks;
size_t callback_count = 0;

/// The one answer for all callbacks: 0 comes before 1, and both before the first other one.
uint32_t combine(std::optional<uint32_t> so_far, uint32_t answer) {
  if (!so_far) return answer;
  return answer <= 1 && *so_far != 0 ? answer : *so_far;
}

}  // namespace

int scls_container_set_state_callback(scls_meta_ctx* context, slosError* error, uint32_t,
                                      scls_container_callback callback, void* callback_context) {
  if (!usable(context, error, "contsetcb1")) return SCLS_FAILURE;
  if (!callback) return fail(error, kMisuse, 0, "badarg", "contsetcb2", "null callback function");
  const std::lock_guard lock(mutex);
  if (callback_count == callbacks.size()) return SCLS_FAILURE;
  callbacks[callback_count++] = {callback, callback_context};
  return SCLS_SUCCESS;
}

int scls_container_set_state(scls_meta_ctx* context, slosError* error, uint32_t state, uint32_t domain) {
  if (!usable(context, error, "scls_container_set_state")) return SCLS_FAILURE;
  if (domain == DOM_INVALID) {
    return fail(error, kMisuse, 0, "domainvalidation", "contsetstate1", "cant set state for DOM_INVALID");
  }
  if (domain != kOnlyDomain) {
    return fail(error, kMisuse, 0, "domainvalidation", "contsetstate2", "cant set state for unknown domain");
  }
  current_state = state;
  std::unique_lock lock(mutex);
  const auto to_call = callbacks;
  size_t left = callback_count;
  lock.unlock();

  std::optional<uint32_t> answer;
  while (left-- > 0) answer = combine(answer, to_call[left].function(to_call[left].context, state, domain));
  return int(answer.value_or(0));
}

int scls_container_get_state(scls_meta_ctx* context, slosError* error, uint32_t, uint32_t* state,
                             uint32_t domain) {
  if (!usable(context, error, "contstate1")) return SCLS_FAILURE;
  if (!state) return fail(error, kMisuse, 0, "badarg", "contstate2", "invalid state param");
  if (domain == DOM_INVALID) {
    return fail(error, kMisuse, 0, "domainvalidation", "contstate3", "cant get state for DOM_INVALID");
  }
  if (domain != kOnlyDomain) {
    return fail(error, kMisuse, 0, "domainvalidation", "contstate4", "cant get state for unknown domain");
  }
  *state = current_state;
  return SCLS_SUCCESS;
}

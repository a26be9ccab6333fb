#include "profile/core/open_calls.h"

#include "qvx/zelk.h"

namespace qvx::profile {

bool OpenCalls::add(uint64_t endpoint) {
  const std::lock_guard lock(mutex_);
  if (!has_ended_) endpoints_.push_back(endpoint);
  return !has_ended_;
}

void OpenCalls::remove(uint64_t endpoint) {
  const std::lock_guard lock(mutex_);
  std::erase(endpoints_, endpoint);
}

void OpenCalls::end() {
  std::vector<uint64_t> endpoints;
  {
    const std::lock_guard lock(mutex_);
    has_ended_ = true;
    endpoints.swap(endpoints_);
  }
  for (const uint64_t endpoint : endpoints) zelkPostF(ZELK_HERE, endpoint, 0);
}

}  // namespace qvx::profile

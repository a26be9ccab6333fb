#pragma once

#include <atomic>

#include "qvx/scls_attribute.h"

namespace qvx {

/// Whether each thread has process-wide state of its own. The attribute that says so stays as the first call
/// finds it.
inline bool state_is_per_thread() {
  // Not a guarded variable: a process that is forked meanwhile would wait there for ever.
  constexpr uint32_t kUnknown = UINT32_MAX;
  static constinit std::atomic<uint32_t> attribute = kUnknown;
  uint32_t value = attribute.load(std::memory_order_relaxed);
  if (value == kUnknown) [[unlikely]] {
    sclsProcessLockAttr(1);
    sclsProcessGetAttr(1, &value);
    attribute = value;
  }
  return value != 0 || sscoreserverflag != 0;
}

}  // namespace qvx

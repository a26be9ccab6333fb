#pragma once

#include "qvx/scls_attribute.h"

namespace qvx {

/// Whether each thread has process-wide state of its own. The attribute that says so stays as the first call
/// finds it.
inline bool state_is_per_thread() {
  static const bool attribute = [] {
    uint32_t value = 0;
    sclsProcessGetAttr(1, &value);
    sclsProcessLockAttr(1);
    return value != 0;
  }();
  return attribute || sscoreserverflag != 0;
}

}  // namespace qvx

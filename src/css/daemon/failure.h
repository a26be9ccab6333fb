#pragma once

#include <cstdint>
#include <exception>

#include "css/daemon/trace.h"
#include "qvx/clsss.h"

namespace qvx::css {

/// A code of the exported functions on its way to them. What there is to say has been traced.
struct Failure : std::exception {
  explicit Failure(uint32_t code) : code(code) {}
  const char* what() const noexcept override { return "synchronization services refused"; }

  const uint32_t code;
};

/// Throws a code that is no success.
inline void must(uint32_t code) {
  if (code != CLSSRET_SUCCESS) throw Failure(code);
}

}  // namespace qvx::css

#pragma once

#include <cstdint>
#include <exception>
#include <new>

#include "qvx/clsxutil.h"

namespace qvx {

/// A result of the exported functions on its way to them.
struct Failure : std::exception {
  explicit Failure(uint64_t code) : code(code) {}
  const char* what() const noexcept override { return clsxutil_getErrStr(code); }

  const uint64_t code;
};

/// Throws a result that is no success.
inline void must(uint64_t result) {
  if (result != CLSXERR_OK) throw Failure(result);
}

/// Does the work and returns CLSXERR_OK, or why it failed.
template <class Work>
uint64_t result_of(const Work& work) try {
  work();
  return CLSXERR_OK;
} catch (const Failure& failure) {
  return failure.code;
} catch (const std::bad_alloc&) {
  return CLSXERR_MEMORY;
}

}  // namespace qvx

#pragma once

#include <cstdint>
#include <new>
#include <system_error>

#include "qvx/clsret.h"

namespace qvx::net {

/// What ends a call inside this folder; the exported function turns it into its result.
struct Failure {
  uint32_t code;
  const char* step;  // a constant: the function that failed
};

/// Leaves the failure on the calling thread's error stack, when the exception layer runs, and answers its
/// code.
uint32_t record(const Failure& failure) noexcept;

/// Runs the body of an exported function.
template <class Body>
uint32_t answer(const char* function, Body body) {
  try {
    return body();
  } catch (const Failure& failure) {
    return record(failure);
  } catch (const std::bad_alloc&) {
    return record({clsretFail, function});
  } catch (const std::system_error&) {
    return record({clsretFail, function});
  }
}

}  // namespace qvx::net

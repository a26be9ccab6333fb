#pragma once

#include <cerrno>
#include <new>
#include <system_error>

#include "zelk/core/failure.h"

namespace qvx::zelk {

/// How something went: a zelkret code, and errno if a system call failed.
struct Outcome {
  uint32_t code = 0;
  int error = 0;
};

/// Runs what may fail where no exception may leave.
template <class Step>
Outcome attempt(const Step& step) noexcept {
  try {
    step();
    return {};
  } catch (const Failure& failure) {
    return {failure.code, failure.error};
  } catch (const std::bad_alloc&) {
    return {zelkretOutOfMemory, ENOMEM};
  } catch (const std::system_error& failure) {
    return {code_of_error(failure.code().value()), failure.code().value()};
  }
}

}  // namespace qvx::zelk

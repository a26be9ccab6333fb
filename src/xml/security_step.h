#pragma once

#include <new>
#include <system_error>

#include "platform/wallet/wallet.h"
#include "xml/failure.h"
#include "xml/security_error_text.h"

namespace qvx {

/// A failed step of the security functions, with the number and the name that callers get to see.
struct StepFailure : Failure {
  StepFailure(uint64_t code, SecurityError error, const char* step)
      : Failure(code), error(error), step(step) {}

  const SecurityError error;
  const char* const step;
};

/// Does the work. Where it fails for want of memory or the system refuses, the result is that of all steps,
/// else `code`.
template <class Work>
auto security_step(const char* name, uint64_t code, SecurityError error, const Work& work) try {
  return with_second_look(work);
} catch (const WrongPassword&) {
  throw StepFailure(code, SecurityError::wrong_password, name);
} catch (const CryptoError&) {
  throw StepFailure(code, error, name);
} catch (const std::bad_alloc&) {
  throw StepFailure(CLSXERR_MEMORY, SecurityError::no_memory, name);
} catch (const std::system_error&) {
  throw StepFailure(CLSXERR_IO, SecurityError::not_read, name);
}

}  // namespace qvx

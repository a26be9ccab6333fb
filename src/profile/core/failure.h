#pragma once

#include <cstdint>
#include <exception>

#include "qvx/clskiveo_status.h"

namespace qvx::profile {

/// A result of the exported functions on its way to them. What there is to say has been traced.
struct Failure : std::exception {
  explicit Failure(uint32_t status) : status(status) {}
  const char* what() const noexcept override { return clskiveo_getErrStr(status); }

  const uint32_t status;
};

/// Throws a result that is no success.
inline void must(uint32_t status) {
  if (status != CLSKIVEO_OK) throw Failure(status);
}

/// What a result of the XML and security functions (qvx/clsxutil.h) means here.
uint32_t status_of_xml(uint64_t result);

/// The same for a result of communication (qvx/zelk_codes.h).
uint32_t status_of_zelk(uint32_t result);

/// What a result means, for people.
const char* status_text(uint32_t status);

}  // namespace qvx::profile

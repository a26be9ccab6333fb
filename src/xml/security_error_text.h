#pragma once

#include <cstdint>

namespace qvx {

/// The error numbers of the security functions.
enum class SecurityError : uint32_t {
  none = 0,
  no_memory = 28751,
  not_read = 28774,
  bad_call = 28788,
  wrong_password = 29106,
  bad_key = 29232,
  not_completed = 29237,
  wrong_key = 29239,
  unsupported = 29243,
  bad_certificate = 29244,
  bad_wallet = 29245,
};

/// What an error number of the security functions means; empty for a number that they don't use.
const char* security_error_text(uint32_t code);

}  // namespace qvx

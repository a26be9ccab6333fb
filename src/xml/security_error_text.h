#pragma once

#include <cstdint>

namespace qvx {

/// What an error number of the security functions means; empty for a number that they don't use.
const char* security_error_text(uint32_t code);

}  // namespace qvx

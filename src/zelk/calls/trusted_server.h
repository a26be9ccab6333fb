#pragma once

#include <cstdint>

namespace qvx::zelk {

/// Whether the library's own clients may believe the server that a connected endpoint led to (see
/// platform/trust.h). Each of them asks before it sends or shows anything. Throws std::system_error when the
/// accounts cannot be read.
bool is_trusted_server(uint64_t endpoint);

}  // namespace qvx::zelk

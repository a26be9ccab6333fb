#pragma once

#include "qvx/clsc.h"

namespace qvx {

/// Whether the library's own clients may believe the server that a new connection led to (see
/// platform/trust.h). Each of them asks before it sends or shows anything, and disconnects when not.
bool is_trusted_server(clsccon* connection);

}  // namespace qvx

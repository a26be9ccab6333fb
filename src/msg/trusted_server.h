#pragma once

#include "msg/connection.h"

namespace qvx {

/// Whether the library's own clients may believe the server at the other end of a stream that stands (see
/// platform/trust.h). Asked without the lock, before anything is sent or shown; connects with `kOnlyTrusted`
/// do it themselves.
bool is_trusted_server(const Connection& connection);

}  // namespace qvx

#pragma once

#include "platform/pieces.h"

namespace qvx {

/// Ends a connection for both sides, so that the peer gets what was sent last, and learns of the end also
/// while it is sending. When it has no room yet for all that was sent, a thread of the library's own reads on
/// until it has; the caller may close the socket at once. A process that exits waits two seconds for these.
void end_connection(int socket, Receive receive);

}  // namespace qvx

#pragma once

#include "platform/guest.h"
#include "platform/pieces.h"

namespace qvx {

/// Ends a connection for both sides, so that the peer gets what was sent last, and learns of the end also
/// while it is sending. When it doesn't have all yet, a thread of the library's own reads on until it has,
/// for ten seconds at most; the caller may close the socket at once, and `peer` gets another place among the
/// descriptors meanwhile. A process that exits waits two seconds for all of them.
void end_connection(int socket, Receive receive, const Guest& peer);

}  // namespace qvx

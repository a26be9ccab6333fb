#pragma once

#include "msg/connection.h"

namespace qvx {

/// Takes the first message that waits for a handle, whoever may use it: 0, 7 when there is none, 12 when the
/// buffer is too small.
uint32_t take_message(Handle& handle, void* buffer, uint32_t size);

/// The same for the layer itself, waiting. The handshake uses connections that the caller does not have yet.
uint32_t receive_message(Lock& lock, Handle& handle, void* buffer, uint32_t size, Deadline deadline);

/// The same without a buffer: the message itself is handed over.
uint32_t receive_frame(Lock& lock, Handle& handle, Frame& frame, Deadline deadline);

}  // namespace qvx

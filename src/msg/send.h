#pragma once

#include "msg/connection.h"

namespace qvx {

/// Numbers and writes one message of a handle; returns when the network has it. Also for the handshake, whose
/// connection the caller does not have yet.
uint32_t send_message(Lock& lock, Handle& handle, void* message, uint32_t length, Deadline deadline);

}  // namespace qvx

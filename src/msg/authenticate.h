#pragma once

#include "msg/connect.h"

namespace qvx {

constexpr size_t kLongestRepository = 512;

/// Runs the whole handshake in the calling thread and fills the caller's name buffer. Answers the status.
uint32_t authenticate(Lock& lock, Handle& handle, const Authentication& authentication);

}  // namespace qvx

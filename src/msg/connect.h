#pragma once

#include "msg/connection.h"

namespace qvx {

/// What the caller of a connect or an answer wants to know of the peer.
struct Authentication {
  const char* repository = nullptr;  ///< where the peer is challenged; null: the peer may stay unknown
  clscauthfn authorise = nullptr;
  char* user = nullptr;
  uint32_t user_size = 0;
  Deadline deadline = Deadline::never();

  /// A repository needs a buffer for the name, and without one there is no name to give.
  bool is_complete() const;
};

/// Among the flags of a connect: only to a server that the library's own clients may believe (see
/// platform/trust.h). Any user can take a stopped daemon's place and say nothing, so it is looked at who he
/// is before anybody waits for him.
constexpr uint32_t kOnlyTrusted = 0x40000000;

/// Who leaves a stopped daemon's port without room for connections stays unknown. Nobody waits longer for
/// him; only tests change the limit.
inline constinit std::chrono::milliseconds longest_unknown = std::chrono::seconds(15);

/// The resource daemon may be busy for so long before it introduces itself to a client. Scripts take one that
/// doesn't answer for stopped, and start its resources a second time. Only tests change this, too.
inline constinit std::chrono::seconds longest_busy{60};

/// Connects and waits until the peer has introduced itself, all within the deadline. The handle is null
/// unless the status is 0.
uint32_t connect(const std::shared_ptr<Block>& block, const char* address, void* user_pointer, uint32_t flags,
                 const Authentication& authentication, Deadline deadline, std::shared_ptr<Handle>& handle);

}  // namespace qvx

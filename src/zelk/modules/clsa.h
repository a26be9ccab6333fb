#pragma once

#include <memory>
#include <optional>
#include <string>

#include "msg/handshake.h"
#include "zelk/engine/endpoint.h"

// Authenticates new connections. The connect, or the link of an accepted connection, is held while both ends
// prove their accounts with the handshake of the message layer, which travels over the connection itself.
// Each of its messages must arrive whole, so framing stands below.
//
// Whoever proves an account gets through: the caller decides by the attribute "userName".

namespace qvx::zelk {

/// A flag of `zelkEndpointF` for the library's own clients: only a server that they may believe (see
/// platform/trust.h) hears anything of the handshake. To others there is no connection. Such clients
/// challenge nobody.
constexpr uint32_t kOnlyTrusted = 0x40000000;

/// The values are shown.
enum class zelkmodClsaAuthState : uint32_t {
  init = 1,   ///< no connection yet
  start = 2,  ///< this side has begun, and doesn't know its peer yet
  ready = 3,  ///< this side has accepted its peer
  done = 4,
};

/// What the module keeps of an endpoint.
struct zelkmodClsaEndpData final : ModuleData {
  std::optional<std::string> repository;  ///< with one, the peer is challenged, and must run on this host
  std::string user;                       ///< the peer's account, when it has answered
  uint32_t timeout = 30000;               ///< of the handshake on the accepting side, in milliseconds
  zelkmodClsaAuthState state = zelkmodClsaAuthState::init;
  std::optional<AccountLookup> peer;  ///< who is at the connection's other end, as the kernel says
  std::unique_ptr<Handshake> handshake;
  std::optional<std::string> early;  ///< the peer's first message, when it came before the handshake began
  Request* held = nullptr;           ///< what tells of the connection
};

}  // namespace qvx::zelk

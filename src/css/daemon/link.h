#pragma once

#include <memory>
#include <optional>
#include <string>

#include "css/daemon/failure.h"
#include "css/daemon/reply.h"
#include "platform/clock.h"

namespace qvx::css {

/// Why there is no message, as the communication library tells it.
struct LinkFailure : Failure {
  static constexpr int kWait = -1;

  LinkFailure(uint32_t code, int event, uint32_t result) : Failure(code), event(event), result(result) {}

  const int event;        ///< zelkreqtype, or kWait when the wait itself failed
  const uint32_t result;  ///< zelkret
};

/// Carries messages between one client object and the daemon. One thread may send while another waits.
class Link {
 public:
  virtual ~Link() = default;

  /// Sends a whole message and may write into its header. Throws Failure.
  virtual void send(std::string message) = 0;

  /// Waits for the next message; nothing when time is up or the wait was ended. Throws LinkFailure:
  /// CLSSRET_COMM when the connection is lost, CLSSRET_FAILURE for anything else that is no message.
  virtual std::optional<Reply> wait(Deadline deadline) = 0;

  /// Ends a wait of another thread, or else the next one.
  virtual void wake() = 0;
};

/// The way to the daemon, which all links of the process share. It outlives them.
class Route {
 public:
  virtual ~Route() = default;

  /// Connects to the daemon. `address`: as the older message layer writes it. Throws Failure.
  virtual std::unique_ptr<Link> connect(const std::string& address) = 0;

  /// A further link over the connection that `connect` has made. Throws Failure.
  virtual std::unique_ptr<Link> connect_further() = 0;

  /// Sets how much the connection traces. Throws Failure.
  virtual void trace(uint16_t level) = 0;

  /// Cuts all connections: waits on their links end with CLSSRET_COMM, and no further link is made.
  virtual void cut() = 0;

  /// For a forked process, which is never to use this way again: closes its copy of the connection. The
  /// parent keeps its own, and the daemon sees when that ends.
  virtual void leave_to_parent() noexcept = 0;
};

/// What the client needs from around it. Tests put something of their own there.
struct Surroundings {
  /// `threaded`: the process uses several threads. Throws Failure.
  std::unique_ptr<Route> (*make_route)(bool threaded);
  void (*sleep)(uint32_t milliseconds);
  uint32_t (*tick)();  ///< milliseconds, for differences only
  /// Milliseconds that the end of a context, and who only tries for a lock, give the daemon for its answers.
  uint32_t patience;
};
extern Surroundings surroundings;

}  // namespace qvx::css

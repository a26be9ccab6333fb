#pragma once

#include <avahi-common/watch.h>

#include <list>
#include <memory>

#include "platform/unique_fd.h"

namespace qvx {

/// Runs an Avahi client without a thread of its own: everything that the client waits for makes one
/// descriptor readable, and `run` then does what is due.
class ResponderLoop {
 public:
  ResponderLoop();
  ResponderLoop(const ResponderLoop&) = delete;
  ~ResponderLoop();

  const AvahiPoll* poll() const { return &poll_; }
  int fd() const { return epoll_.get(); }

  /// Calls back for all that is due, without waiting.
  void run();

  /// Makes the descriptor readable until `lower` is called.
  void raise() noexcept;
  void lower() noexcept;

 private:
  friend struct Hooks;
  struct Hooks;

  void watch_descriptor(int fd);
  void set_timer();

  AvahiPoll poll_;
  UniqueFd epoll_, timer_, flag_;
  // Those that Avahi frees, maybe inside their own callbacks, are marked and removed after the pass.
  std::list<std::unique_ptr<AvahiWatch>> watches_;
  std::list<std::unique_ptr<AvahiTimeout>> timeouts_;
};

}  // namespace qvx

#pragma once

#include <avahi-common/watch.h>

#include <cstdint>
#include <list>

#include "platform/unique_fd.h"

namespace qvx {

/// Runs an Avahi client without a thread of its own: everything that the client waits for makes one
/// descriptor readable, and `run` then does what is due. A forked process may use it in its parent's place,
/// or end it.
class ResponderLoop {
 public:
  ResponderLoop();
  ResponderLoop(const ResponderLoop&) = delete;
  ~ResponderLoop();

  const AvahiPoll* poll() const { return &poll_; }
  int fd() noexcept;

  /// Calls back for all that is due, and for what becomes due meanwhile, without waiting. What never ends is
  /// left for the next time.
  void run();

  /// Whether somebody has closed what the client waits for, as daemons do with all descriptors on their way
  /// into the background. Then the loop begins anew, and the client must be left alone for ever: it would use
  /// the daemon's own files.
  bool has_lost_client() noexcept;

  /// Makes the descriptor readable until `lower` is called.
  void raise() noexcept;
  void lower() noexcept;

 private:
  friend struct Hooks;
  struct Hooks;

  bool open();
  void take_over() noexcept;
  bool run_once();
  void watch_descriptor(int fd);
  void watch_all();
  void set_timer();
  void give_back();

  AvahiPoll poll_;
  UniqueFd epoll_, timer_, flag_;
  // Those that Avahi frees inside callbacks stay until the pass is over. There are always some to spare, as
  // Avahi crashes when it gets none.
  std::list<AvahiWatch> watches_, spare_watches_;
  std::list<AvahiTimeout> timeouts_, spare_timeouts_;
  bool in_pass_ = false, is_raised_ = false;
  bool lacks_watches_ = false;  // the kernel had no room for one
  uint32_t process_;
};

}  // namespace qvx

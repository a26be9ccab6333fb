#pragma once

#include <utility>

namespace qvx::zelk {

/// Marks the current thread as one of the library's own as long as it lives. Other components that it calls
/// may start and end the library, which callers know nothing of: such starts and ends do nothing, since
/// whoever ends the library waits for this thread. Each must end in the thread that started it.
class OwnThread {
 public:
  OwnThread() : OwnThread(kWorks) {}
  OwnThread(const OwnThread&) = delete;
  ~OwnThread() { state_ = before_; }

  /// Whether the thread is marked, also in a callback: then it can't wait for the layer's threads.
  static bool is_current() { return state_ != kCallers; }

  /// Whether what the thread does is the library's own business.
  static bool is_at_work() { return state_ == kWorks; }

  /// For a process that was forked in a callback: it has none of the threads that this one would hold up.
  static void leave_callback_to_parent() {
    if (state_ == kCallsBack) state_ = kCallers;
  }

 protected:
  enum State { kCallers, kWorks, kCallsBack };

  explicit OwnThread(State state) : before_(std::exchange(state_, state)) {}

  static inline thread_local State state_ = kCallers;

 private:
  const State before_;
};

/// Stands around a callback: there the thread acts for the caller, whose starts and ends count.
class Callback : public OwnThread {
 public:
  Callback() : OwnThread(is_current() ? kCallsBack : kCallers) {}
};

}  // namespace qvx::zelk

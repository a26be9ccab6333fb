#pragma once

#include <atomic>
#include <memory>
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
  Callback() : OwnThread(is_current() ? kCallsBack : kCallers), outer_(outermost_) {
    if (!outer_) outermost_ = this;
  }
  ~Callback() {
    outermost_ = outer_;
    if (!is_over_) return;
    *is_over_ = true;
    is_over_->notify_all();
  }

  /// The outermost one of this thread, or null: what called that goes on only after it.
  static Callback* current() { return outermost_; }

  /// Becomes true when it is over, for other threads to wait for.
  std::shared_ptr<const std::atomic<bool>> end() {
    if (!is_over_) is_over_ = std::make_shared<std::atomic<bool>>(false);
    return is_over_;
  }

  /// For a process that was forked in a callback of the layer: it has none of the threads that are held up.
  static void leave_to_parent() {
    if (state_ != kCallsBack) return;
    state_ = kCallers;
    outermost_ = nullptr;
  }

 private:
  static inline thread_local Callback* outermost_ = nullptr;

  Callback* const outer_;
  std::shared_ptr<std::atomic<bool>> is_over_;
};

}  // namespace qvx::zelk

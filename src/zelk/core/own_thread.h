#pragma once

namespace qvx::zelk {

/// Marks the current thread as one of the library's own as long as it lives. Other components that it calls
/// may start and end the library, which callers know nothing of: such starts and ends do nothing, since
/// whoever ends the library waits for this thread.
class OwnThread {
 public:
  OwnThread() { ++marks_; }
  OwnThread(const OwnThread&) = delete;
  ~OwnThread() { --marks_; }

  static bool is_current() { return marks_ > 0; }

 private:
  static inline thread_local int marks_ = 0;
};

}  // namespace qvx::zelk

#pragma once

#include <sys/types.h>

#include <functional>
#include <string>

namespace qvx {

/// A forked process that runs `body` and ends with what it returns. Killed and waited for when it goes out of
/// scope.
class Child {
 public:
  /// With a `user`, the child first becomes that account (only root can do that).
  explicit Child(const std::function<int()>& body, const char* user = nullptr);
  Child(const Child&) = delete;
  ~Child();

  pid_t pid() const { return pid_; }
  void kill(int signal);

  /// Waits until all its threads wait for something.
  void let_sleep() const;

  /// Waits for the end: the exit code, or 128 + the signal that killed it.
  int wait();

 private:
  pid_t pid_;
  int result_ = -1;
};

}  // namespace qvx

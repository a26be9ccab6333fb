#pragma once

#include <utility>

namespace qvx {

/// What the calling thread is to the diagnostic service.
enum class ThreadRole {
  user,       ///< finds the service while it is started
  worker,     ///< finds it also while it is configured or stopped: the thread that does that, or writes its
              ///< lines
  locked_out  ///< never finds it: the thread is in a file function of the caller, under a file's lock
};

inline constinit thread_local ThreadRole thread_role = ThreadRole::user;

class ThreadRoleScope {
 public:
  explicit ThreadRoleScope(ThreadRole role) : before_(std::exchange(thread_role, role)) {}
  ThreadRoleScope(const ThreadRoleScope&) = delete;
  ~ThreadRoleScope() { thread_role = before_; }

 private:
  ThreadRole before_;
};

}  // namespace qvx

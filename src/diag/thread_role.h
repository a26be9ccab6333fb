#pragma once

#include <cstdint>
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

/// Outputs (CLSD_OUTPUT_...) that refuse the calling thread: it is in a function of the caller which serves
/// them, and would come back to it without end.
inline constinit thread_local uint32_t refusing_outputs = 0;

class ThreadRoleScope {
 public:
  explicit ThreadRoleScope(ThreadRole role) : before_(std::exchange(thread_role, role)) {}
  ThreadRoleScope(const ThreadRoleScope&) = delete;
  ~ThreadRoleScope() { thread_role = before_; }

 private:
  ThreadRole before_;
};

/// Around a call of such a function.
class RefusalScope {
 public:
  explicit RefusalScope(uint32_t outputs)
      : before_(std::exchange(refusing_outputs, refusing_outputs | outputs)) {}
  RefusalScope(const RefusalScope&) = delete;
  ~RefusalScope() { refusing_outputs = before_; }

 private:
  uint32_t before_;
};

}  // namespace qvx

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

/// Gives a variable another value for as long as this exists.
template <class Value>
class Meanwhile {
 public:
  Meanwhile(Value& variable, Value value) : variable_(variable), before_(std::exchange(variable, value)) {}
  Meanwhile(const Meanwhile&) = delete;
  ~Meanwhile() { variable_ = before_; }

 private:
  Value& variable_;
  const Value before_;
};

struct ThreadRoleScope : Meanwhile<ThreadRole> {
  explicit ThreadRoleScope(ThreadRole role) : Meanwhile(thread_role, role) {}
};

}  // namespace qvx

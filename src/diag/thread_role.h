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

/// Outputs (CLSD_OUTPUT_...) that a function of the caller serves just now in this thread, and those of them
/// that refuse it: it has come back to the function from inside already, and might do so without end.
inline constinit thread_local uint32_t serving_outputs = 0, refusing_outputs = 0;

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

/// Around a call of a function of the caller that serves an output.
class ServingScope {
 public:
  explicit ServingScope(uint32_t output)
      : refusing_(refusing_outputs, refusing_outputs | (serving_outputs & output)),
        serving_(serving_outputs, serving_outputs | output) {}

 private:
  const Meanwhile<uint32_t> refusing_, serving_;
};

}  // namespace qvx

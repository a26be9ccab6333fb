#pragma once

#include <utility>

namespace qvx {

/// For static variables that are never destroyed, since other threads may still use them while the process
/// exits. The object lies in the variable itself, so it needs no memory.
template <class T>
class Immortal {
 public:
  template <class... Arguments>
  explicit Immortal(Arguments&&... arguments) : value_(std::forward<Arguments>(arguments)...) {}
  Immortal(const Immortal&) = delete;
  ~Immortal() {}

  T& operator*() { return value_; }
  T* operator->() { return &value_; }

 private:
  union {
    T value_;
  };
};

}  // namespace qvx

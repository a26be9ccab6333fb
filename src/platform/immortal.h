#pragma once

#include <cstddef>
#include <new>
#include <utility>

namespace qvx {

/// For static variables that are never destroyed, since other threads may still use them while the process
/// exits. The object lies in the variable itself, so it needs no memory.
///
/// There is no destructor, not even an empty one: the C library would note it down at the variable's first
/// use, and a process that is forked at that moment would wait for ever when it does the same.
template <class T>
class Immortal {
 public:
  template <class... Arguments>
  explicit Immortal(Arguments&&... arguments) {
    new (place_) T(std::forward<Arguments>(arguments)...);
  }
  Immortal(const Immortal&) = delete;

  T& operator*() { return *std::launder(reinterpret_cast<T*>(place_)); }
  T* operator->() { return &**this; }

 private:
  alignas(T) std::byte place_[sizeof(T)];
};

}  // namespace qvx

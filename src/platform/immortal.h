#pragma once

#include <cstddef>
#include <new>
#include <type_traits>
#include <utility>

namespace qvx {

/// For static variables that are never destroyed, since other threads may still use them while the process
/// exits. The object lies in the variable itself, so it needs no memory.
template <class T>
class Immortal {
 public:
  template <class... Arguments>
  explicit Immortal(Arguments&&... arguments) {
    // Registering a destructor takes a lock of the C library, which a forked process may find taken for ever.
    static_assert(std::is_trivially_destructible_v<Immortal>);
    new (place_) T(std::forward<Arguments>(arguments)...);
  }
  Immortal(const Immortal&) = delete;

  T& operator*() { return *std::launder(reinterpret_cast<T*>(place_)); }
  T* operator->() { return &**this; }

 private:
  alignas(T) std::byte place_[sizeof(T)];
};

}  // namespace qvx

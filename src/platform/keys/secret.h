#pragma once

#include <openssl/crypto.h>

#include <memory>
#include <string_view>
#include <vector>

namespace qvx {

/// Overwrites what it releases.
template <class Item>
struct CleansingAllocator : std::allocator<Item> {
  template <class Other>
  struct rebind {
    using other = CleansingAllocator<Other>;
  };
  CleansingAllocator() = default;
  template <class Other>
  CleansingAllocator(const CleansingAllocator<Other>&) {}

  void deallocate(Item* items, size_t count) {
    OPENSSL_cleanse(items, count * sizeof(Item));
    std::allocator<Item>::deallocate(items, count);
  }
};

/// A private key's encoding, a password: bytes that leave no trace in memory.
using Secret = std::vector<char, CleansingAllocator<char>>;

inline std::string_view view(const Secret& secret) { return {secret.data(), secret.size()}; }

}  // namespace qvx

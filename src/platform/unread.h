#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>

#include "platform/stranger.h"

namespace qvx {

/// The bytes that a connection has brought and nobody has taken yet. Peers who are faster than their reader
/// would fill the memory with them, so each connection has a share. Those of root, of the own account and to
/// servers have the same, and never less than a burst takes; strangers have as much among them, each account
/// or host the same of it, and each of its connections the same of that. Only connections count on which more
/// than a little waits.
///
/// A share depends on how many they are, never on what they leave: else somebody might wait for a peer who
/// must rest until others are read. Any thread may use one.
class Unread {
 public:
  /// A connection on which no more than that waits is always read.
  static constexpr size_t kLittle = 1 << 20;

  /// Until somebody looks again whether a connection that has to rest may be read.
  static constexpr auto kPause = std::chrono::milliseconds(100);

  Unread() = default;
  Unread(const Unread&) = delete;
  ~Unread() { remove(bytes()); }

  /// Who sends it: called once, before anything is added. Without a call there is no limit.
  void count_for(const Stranger& sender);

  void add(size_t bytes) noexcept;
  void remove(size_t bytes) noexcept;
  size_t bytes() const noexcept { return bytes_.load(std::memory_order_relaxed); }

  /// Whether the connection has to rest.
  bool is_too_much() const noexcept { return bytes() > kLittle && bytes() > share(); }

  /// Whether so much was taken that a connection that rests should go on at once.
  bool has_room() const noexcept { return bytes() <= share() / 4 * 3; }

 private:
  size_t share() const noexcept;

  std::atomic<size_t> bytes_{0};
  std::atomic<int>* sender_ = nullptr;  ///< on how many of his connections more than a little waits
};

}  // namespace qvx

#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <string>
#include <utility>

#include "platform/stranger.h"

namespace qvx {

/// The bytes that a connection has brought and nobody has taken yet. Strangers could fill the memory with
/// them, so it's shared out: beside a little on each connection, none leaves unread more than half of what
/// all others leave of 400 MiB. Any thread may use one.
class Unread {
 public:
  /// A connection on which no more than that waits is always read.
  static constexpr size_t kLittle = 1 << 20;

  /// Until somebody looks again whether a connection that has to rest may be read.
  static constexpr auto kPause = std::chrono::milliseconds(100);

  Unread() = default;
  Unread(const Unread&) = delete;
  ~Unread();

  /// Who has sent it: called once, before anything is added. Without a call it counts for nobody.
  void count_for(const Stranger& sender);

  void add(size_t bytes) noexcept;
  void remove(size_t bytes) noexcept;
  size_t bytes() const { return bytes_.load(std::memory_order_relaxed); }

  /// Whether the connection has to rest, since its sender has too much. `is_awaited`: a thread waits for him.
  /// Then he gets half of the rest, too, or both might wait for each other.
  bool is_too_much(bool is_awaited = false) const noexcept;

  /// For the log: who has too much. Empty when it was told of him before.
  std::string take_news() noexcept;

 private:
  struct Count;
  struct Senders;
  static const bool is_held_over_forks;

  size_t steps() const;
  void report() noexcept;

  std::atomic<size_t> bytes_{0};
  std::atomic<size_t> steps_{0};  ///< what the sender's count knows of them
  std::pair<const Stranger, Count>* sender_ = nullptr;
};

}  // namespace qvx

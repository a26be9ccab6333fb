#pragma once

#include <optional>
#include <utility>

#include "platform/stranger.h"

namespace qvx {

/// The place among this process's descriptors that is taken for somebody else: by a connection of his that
/// was accepted, or by a challenge. No stranger holds more than half of those that the others leave, and all
/// together leave an eighth to root and the process's own account.
class Guest {
 public:
  Guest() = default;
  Guest(Guest&& other) noexcept
      : who_(std::exchange(other.who_, {})), is_one_of_many_(other.is_one_of_many_) {}
  Guest& operator=(Guest&& other) noexcept {
    std::swap(who_, other.who_);
    std::swap(is_one_of_many_, other.is_one_of_many_);
    return *this;
  }
  ~Guest();

  /// Takes a place; nothing when he holds too many.
  static std::optional<Guest> admit(const Stranger& who);

  /// The peer has introduced itself as it should. It doesn't count for its host any more, only for all of
  /// them together: one address may stand for many, and the caller sees the connection.
  void accept();

  /// One more place for the same peer, however many he holds.
  Guest another() const;

 private:
  struct Places;
  static const bool is_held_over_forks;

  Guest(const Stranger& who, bool is_one_of_many) : who_(who), is_one_of_many_(is_one_of_many) {}

  Stranger who_;                 ///< nobody: it is not counted
  bool is_one_of_many_ = false;  ///< behind the address of a host
};

}  // namespace qvx

#pragma once

#include <optional>
#include <utility>

#include "platform/stranger.h"

namespace qvx {

/// The place among this process's descriptors that is taken for somebody else: by a connection of his that
/// was accepted, or by a challenge. No stranger holds more than half of those that the others leave, and all
/// together leave an eighth.
class Guest {
 public:
  Guest() = default;
  Guest(Guest&& other) noexcept : who_(std::exchange(other.who_, {})) {}
  Guest& operator=(Guest&& other) noexcept {
    std::swap(who_, other.who_);
    return *this;
  }
  ~Guest() { leave(); }

  /// Takes a place; nothing when he holds too many.
  static std::optional<Guest> admit(const Stranger& who);

  /// The peer has introduced itself as it should. A host isn't counted for it any more: one address may stand
  /// for many, and the caller sees the connection.
  void accept();

 private:
  struct Places;
  static const bool is_held_over_forks;

  explicit Guest(const Stranger& who) : who_(who) {}
  void leave();

  Stranger who_;  ///< nobody: it is not counted
};

}  // namespace qvx

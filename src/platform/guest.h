#pragma once

#include <sys/types.h>

#include <optional>
#include <utility>

namespace qvx {

/// The place among this process's descriptors that is taken for another account: by a connection of it that
/// was accepted, or by a challenge. No such account holds more than half of those that the others leave: some
/// are always free.
class Guest {
 public:
  Guest() = default;
  Guest(Guest&& other) noexcept : user_(std::exchange(other.user_, std::nullopt)) {}
  Guest& operator=(Guest&& other) noexcept {
    std::swap(user_, other.user_);
    return *this;
  }
  ~Guest();

  /// Takes a place for this account; nothing when it holds too many. Root, the process's own
  /// account and peers on other hosts, whose account nobody knows, are not counted.
  static std::optional<Guest> admit(std::optional<uid_t> user);

 private:
  explicit Guest(std::optional<uid_t> user) : user_(user) {}

  std::optional<uid_t> user_;  ///< nothing when it is not counted
};

}  // namespace qvx

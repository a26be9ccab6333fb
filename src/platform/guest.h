#pragma once

#include <sys/types.h>

#include <optional>
#include <utility>

namespace qvx {

/// The place that an accepted connection of another account takes among this process's descriptors. No such
/// account holds more than half of those that the others leave: some are always free.
class Guest {
 public:
  Guest() = default;
  Guest(Guest&& other) noexcept : user_(std::exchange(other.user_, std::nullopt)) {}
  Guest& operator=(Guest&& other) noexcept {
    std::swap(user_, other.user_);
    return *this;
  }
  ~Guest();

  /// Takes a place for a connection of this account; nothing when it holds too many. Root, the process's own
  /// account and peers on other hosts, whose account nobody knows, are not counted.
  static std::optional<Guest> admit(std::optional<uid_t> user);

 private:
  explicit Guest(std::optional<uid_t> user) : user_(user) {}

  std::optional<uid_t> user_;  ///< nothing when it is not counted
};

}  // namespace qvx

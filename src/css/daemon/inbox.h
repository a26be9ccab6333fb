#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <optional>

#include "css/daemon/reply.h"

namespace qvx::css {

/// Messages that have come and that nobody has taken yet, found by their type however many there are.
class Inbox {
 public:
  /// Makes sure that the next `count` messages find room without further memory. Throws std::bad_alloc.
  void make_room(size_t count) {
    while (room_.size() < count) room_.emplace();
  }
  /// Needs room that was made before.
  void add(Reply message);

  /// The oldest message of that type, or nothing.
  std::optional<Reply> take(uint16_t type);
  /// The oldest message of any type but one, or of all.
  std::optional<Reply> take_any(std::optional<uint16_t> but);

 private:
  struct Place {
    uint16_t type = 0;
    uint64_t number = 0;  ///< in the order of their arrival

    auto operator<=>(const Place&) const = default;
  };
  using Messages = std::multimap<Place, std::optional<Reply>>;

  std::optional<Reply> take(Messages::iterator found);

  Messages messages_;
  Messages room_;  ///< empty entries for messages to come
  uint64_t count_ = 0;
};

}  // namespace qvx::css

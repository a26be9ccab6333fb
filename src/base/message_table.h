#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace qvx {

enum class Severity { error = 1, warning = 2, info = 3 };

/// A numbered text. Its placeholders are %s, %d and %u only.
struct MessageRow {
  int number;
  Severity severity;
  const char* text;
};

/// All texts of one facility, ascending by number.
struct MessageFacility {
  const char* product;
  const char* facility;
  std::span<const MessageRow> rows;

  /// Null when there is no such message.
  const MessageRow* find(int number) const;
};

/// The texts of a facility, found without regard to case; null when the product has no such facility.
const MessageFacility* find_messages(std::string_view product, std::string_view facility);

}  // namespace qvx

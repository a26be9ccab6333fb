#pragma once

#include <cstdint>
#include <string>
#include <string_view>

/// Takes the next change off the input and makes it in a record: the place (two bytes), the length and the
/// bytes. False at the end of the input.
inline bool change(std::string& record, std::string_view& input) {
  if (input.size() < 3) return false;
  const auto byte = [&](size_t at) { return uint8_t(input[at]); };
  const size_t place = (byte(0) | byte(1) << 8) % (record.size() + 1);
  const std::string_view bytes = input.substr(3, byte(2));
  record.replace(place, bytes.size(), bytes);
  input.remove_prefix(3 + bytes.size());
  return true;
}

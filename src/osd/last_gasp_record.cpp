/*
 * Builds a text record of comma-separated fields in a buffer of the caller. The constructor writes
 * the head with zeros in place of two lengths; `finish`, called once after it, appends time, text
 * and extra data and then fills in the lengths. `length_` is where the next piece goes.
 */
#include "osd/last_gasp_record.h"

#include <algorithm>
#include <cstring>

namespace qvx {
namespace {

// "QLG01," has 6 characters, so the first length is at 6; its four digits and a comma put the
// second at 11.
constexpr size_t kLengthPlace = 6, kExtraLengthPlace = 11;

void put_number(char* place, size_t number, size_t digits) {
  // Fills from the right: 42 in 4 digits becomes 0042.
  for (; digits > 0; number /= 10) place[--digits] = char('0' + number % 10);
}

}  // namespace

LastGaspRecord::LastGaspRecord(char* buffer, const LastGaspSource& source) : buffer_(buffer) {
  add("QLG01,0000,0000,");
  for (const auto& field : {source.cluster_name, source.cluster_guid, source.host, source.identifier}) {
    add(field);
    add(",");
  }
}

void LastGaspRecord::finish(const DateStamp& time, std::string_view text, std::string_view extra) {
  add("L-");
  add_number(time.year, 4, '-');
  add_number(time.month, 2, '-');
  add_number(time.day, 2, '-');
  add_number(time.hour, 2, ':');
  add_number(time.minute, 2, ':');
  add_number(time.second, 2, '.');
  add_number(time.millisecond, 3, ',');
  add(text);
  // Taken before the extra data is added, so the first length covers head, time and text, and the
  // second what fitted of the extra data.
  put_number(buffer_ + kLengthPlace, length_, 4);
  put_number(buffer_ + kExtraLengthPlace, add(extra), 4);
}

/// Returns how much of it fitted.
size_t LastGaspRecord::add(std::string_view text) {
  const size_t size = std::min(text.size(), kCapacity - length_);
  if (size > 0) std::memcpy(buffer_ + length_, text.data(), size);
  length_ += size;
  return size;
}

void LastGaspRecord::add_number(int number, size_t digits, char behind) {
  put_number(buffer_ + length_, size_t(number), digits);
  buffer_[length_ + digits] = behind;
  length_ += digits + 1;
}

}  // namespace qvx

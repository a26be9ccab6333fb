#pragma once

#include <cstddef>
#include <string_view>

#include "platform/clock.h"

namespace qvx {

/// The texts at the beginning of a record.
struct LastGaspSource {
  std::string_view cluster_name, cluster_guid, host, identifier;
};

/// A last-gasp record in a buffer of zero bytes that belongs to somebody else. Allocates nothing.
class LastGaspRecord {
 public:
  static constexpr size_t kCapacity = 4096;

  LastGaspRecord(char* buffer, const LastGaspSource& source);

  /// Adds the rest. Text and extra data are cut to what still fits.
  void finish(const DateStamp& time, std::string_view text, std::string_view extra);

  const char* data() const { return buffer_; }

 private:
  size_t add(std::string_view text);
  void add_number(int number, size_t digits, char behind);

  char* buffer_;
  size_t length_ = 0;
};

}  // namespace qvx

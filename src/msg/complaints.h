#pragma once

#include <sys/types.h>

#include <map>
#include <optional>
#include <string>

#include "platform/clock.h"
#include "qvx/clsd.h"

namespace qvx {

/// What a server has to say of its clients. Any user can give it reasons without end, and the log is shared:
/// each account gets one line in an interval, with its name and how often there was a reason.
class Complaints {
 public:
  explicit Complaints(clsdcid* log, std::chrono::milliseconds interval = std::chrono::minutes(1))
      : log_(log), interval_(interval) {}

  /// Writes the first one at once and counts what follows.
  void add(std::optional<uid_t> user, const std::string& text);

  /// Writes what was only counted, when its interval is over.
  void write_due();

  bool are_counted() const { return !accounts_.empty(); }

 private:
  struct Account {
    std::string name, text;
    uint32_t count;
    Deadline next_line;
  };
  void write(Account& account);

  clsdcid* const log_;
  const std::chrono::milliseconds interval_;
  std::map<std::optional<uid_t>, Account> accounts_;
};

}  // namespace qvx

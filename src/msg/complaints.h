#pragma once

#include <sys/types.h>

#include <functional>
#include <map>
#include <optional>
#include <string>

#include "platform/clock.h"
#include "qvx/clsd.h"

namespace qvx {

/// What a server has to say of its clients. Any user can give it reasons without end, and the log is shared:
/// each account gets one line in an interval, with its name, if that is known, and how often there was a
/// reason. Any thread may complain.
class Complaints {
 public:
  using Writer = std::function<void(const std::string& line)>;

  explicit Complaints(Writer write, std::chrono::milliseconds interval = std::chrono::minutes(1))
      : write_(std::move(write)), interval_(interval) {}
  explicit Complaints(clsdcid* log, std::chrono::milliseconds interval = std::chrono::minutes(1));

  /// Writes the first one at once and counts what follows. Says whether it was written.
  bool add(std::optional<uid_t> user, const std::string& text);

  /// Writes what was only counted, when its interval is over.
  void write_due();

  /// When that is worth a call; never as long as nobody has complained.
  Deadline due() const;

  bool are_counted() const;

 private:
  struct Account {
    Deadline next_line;
    std::string text = {};
    uint32_t count = 0;
  };
  using Accounts = std::map<std::optional<uid_t>, Account>;
  void write(std::optional<uid_t> user, const std::string& text, uint32_t count) const;

  const Writer write_;
  const std::chrono::milliseconds interval_;
  Accounts accounts_;
};

}  // namespace qvx

#pragma once

#include <sys/types.h>

#include <atomic>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <tuple>

#include "platform/clock.h"
#include "platform/fork.h"
#include "platform/stranger.h"
#include "qvx/clsd.h"

namespace qvx {

/// What a server has to say of its clients. Any user can give it reasons without end, and the log is shared:
/// each account gets one line of a kind in an interval. When there were more reasons, the next line ends in
/// the account's name, if that is known, and their number. Any thread may complain.
class Complaints {
 public:
  using Writer = std::function<void(const std::string& line)>;

  /// Who gives a reason; the default is somebody unknown.
  struct Who {
    Who() = default;
    Who(std::optional<uid_t> user) : user(user) {}
    Who(uid_t user) : user(user) {}
    Who(const Stranger& stranger) : stranger(stranger) {}
    auto operator<=>(const Who&) const = default;

    std::optional<uid_t> user;
    Stranger stranger;
  };

  /// The text and the place in the program that tell a kind of lines from others: what is usual must not hide
  /// what is not.
  using Kind = std::tuple<const char*, const char*, uint32_t>;

  explicit Complaints(Writer write, std::chrono::milliseconds interval = std::chrono::minutes(1))
      : write_(std::move(write)), interval_(interval) {}
  explicit Complaints(clsdcid* log, std::chrono::milliseconds interval = std::chrono::minutes(1));

  /// Writes the first one at once and counts what follows. Says whether it was written.
  bool add(Who who, const std::string& text, Kind kind = {});

  /// For who writes his lines himself: whether he may write this one. After the first `most` in an interval
  /// they are counted.
  bool leave_room(Who who, const std::string& text, Kind kind, uint32_t most) {
    return may_write(who, text, kind, most);
  }

  /// Writes what was only counted, when its interval is over. Takes no lock before that. What finds no memory
  /// is written a little later.
  void write_due() noexcept {
    if (due().passed()) write_counted(false);
  }

  /// The same for all, before the log ends.
  void write_rest() noexcept { write_counted(true); }

  /// When `write_due` is worth a call; never as long as nobody has complained.
  Deadline due() const { return due_; }

  bool are_counted() const { return !due().is_never(); }

 private:
  struct Account {
    Deadline next_line;
    uint32_t written = 0;
    std::string text = {};  ///< the last one that was only counted
    uint32_t count = 0;
  };
  /// What is written of an account in the end.
  struct Counted {
    Kind kind;
    Who who;
    std::string text;
    uint32_t count;
  };
  using Accounts = std::map<Who, Account>;
  using Kinds = std::map<Kind, Accounts>;
  Kinds& own_kinds();
  bool may_write(Who& who, const std::string& text, Kind kind, uint32_t most);
  void write_counted(bool are_all_due) noexcept;
  std::optional<Counted> take_due(bool are_all_due);
  void give_back(Counted& counted);
  void write_repeated(const Who& who, const std::string& text, uint32_t count) const;

  const Writer write_;
  const std::chrono::milliseconds interval_;
  Kinds kinds_;
  std::atomic<Deadline> due_ = Deadline::never();
  uint32_t counted_in_ = fork_depth();  ///< the process
};

}  // namespace qvx

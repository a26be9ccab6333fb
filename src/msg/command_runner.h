#pragma once

#include <atomic>
#include <optional>
#include <string>
#include <vector>

#include "msg/command_messages.h"
#include "qvx/clsd.h"

namespace qvx {

/// Carries out the commands of one request and gathers what the answer says of them.
class CommandRunner {
 public:
  /// When the server is stopping, by one of the callbacks perhaps, the rest is refused.
  CommandRunner(const clsdmcallbacks& callbacks, void* user, uint32_t daemon, clsdcid* log,
                const std::atomic<bool>& is_stopping)
      : callbacks_(callbacks), user_(user), tag_(daemon), log_(log), is_stopping_(is_stopping) {}

  void run(const std::vector<Command>& commands);

  const std::vector<int32_t>& statuses() const { return statuses_; }
  const std::string& text() const { return text_; }

  /// What the last check with data came back with, and which command that was.
  const std::string& data() const { return data_; }
  uint32_t data_index() const { return data_index_; }

  bool has_checked() const { return has_checked_; }

  /// The value of an accepted exit command.
  const std::optional<std::string>& exit_value() const { return exit_value_; }

 private:
  std::vector<Command> for_all(const Command& command) const;
  void run(const Command& command);
  int32_t carry_out(const Command& command, uint32_t level, std::string& shown);
  int32_t check_with_data(const Command& command, uint32_t level);

  const clsdmcallbacks& callbacks_;
  void* user_;
  uint32_t tag_;
  clsdcid* const log_;
  const std::atomic<bool>& is_stopping_;
  std::vector<int32_t> statuses_;
  std::string text_, data_;
  uint32_t data_index_ = 0;
  bool has_checked_ = false;
  std::optional<std::string> exit_value_;
};

}  // namespace qvx

#pragma once

#include <cstdint>
#include <vector>

#include "base/message_format.h"

namespace qvx {

/// Failures of diagnostic commands, as callers see them.
enum CommandError : int32_t {
  no_memory = -1,
  no_message_layer = -5,
  no_commands = -6,
  not_connected = -7,
  request_not_sent = -9,
  commands_not_sent = -10,
  no_results = -11,
  timed_out = -12,
  no_component = -13,
  no_such_command = -14,
  command_failed = -15,
  not_allowed = -16,
  no_reply = -17,
  no_such_result = -18,
  damaged_result = -19,
  wrong_form = -20,
};

/// Where a caller wants to be told of a failure: each may be null.
struct CommandReport {
  int32_t* error;
  char* text;
  uint32_t* length;  ///< of the buffer, and then of the text

  void clear() const;

  /// Answers nothing, so that a failing function can end with it.
  void tell(CommandError code, const std::vector<MessageArgument>& arguments = {}) const;
};

}  // namespace qvx

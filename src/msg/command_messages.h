#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "msg/frame.h"
#include "qvx/clsdm.h"

namespace qvx {

/// A daemon that takes diagnostic commands on a port of its own.
struct CommandDaemon {
  const char* name;
  int port_offset;           ///< from the stack's base port
  const char* process_file;  ///< whose process-id file it writes; null for none
};

/// Null for a key that there isn't.
const CommandDaemon* command_daemon(uint32_t key);
std::string command_address(const CommandDaemon& daemon);

struct Command {
  uint32_t type;
  std::string key, value;
};

/// Takes the part up to `end` off the front; nothing when there is no `end`.
std::optional<std::string_view> take_part(std::string_view& text, char end);

/// The type is shown with three digits at least.
std::string command_text(uint32_t type, std::string_view key, std::string_view value);

/// Nothing when a command lacks a part.
std::optional<std::vector<Command>> parse_commands(std::string_view text);

// The messages of one exchange. The client sends request and commands, the server answers with the reply and,
// unless its status refuses the request, with results and extra data. Readers throw WireError for what
// doesn't hold together.

constexpr uint16_t kRequest = 1, kCommands = 2, kReply = 3,
                   kResults = 4;  // types; extra data uses the last two again

/// Takes the text of a message apart and looks at its type and version.
std::string_view body_of(std::string_view message, uint16_t type);

std::string command_message(uint16_t type, std::string_view body);

struct RequestSizes {
  uint32_t user, text;
};
std::string request_message(const RequestSizes& sizes);
RequestSizes read_request(std::string_view message);

struct CommandBatch {
  std::string user, text;
};
std::string commands_message(uint32_t count, std::string_view user, std::string_view text);
CommandBatch read_commands(std::string_view message, const RequestSizes& announced);

struct Reply {
  int32_t status;
  uint32_t count, text;
};
std::string reply_message(const Reply& reply);
Reply read_reply(std::string_view message);

std::string results_message(std::span<const int32_t> statuses, std::string_view text);

/// The statuses and the text of an answer that a client keeps.
struct Results {
  std::vector<int32_t> statuses;
  std::string_view text;
};
Results read_results(std::string_view message);

std::string extra_size_message(uint64_t size);
/// Nothing when no data follows.
std::optional<uint32_t> read_extra_size(std::string_view message);
std::string extra_data_message(uint32_t index, std::string_view data);
std::string_view read_extra_data(std::string_view message);

}  // namespace qvx

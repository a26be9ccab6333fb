#include "msg/command_messages.h"

#include <algorithm>

#include "diag/base_port.h"
#include "platform/text.h"
#include "platform/wire.h"

namespace qvx {
namespace {

constexpr CommandDaemon kDaemons[] = {
    {"TEST", 10, nullptr},    {"VORELD", 7, "vorel"},   {"EVMD", 8, "evm"},       {"SARNG", 9, nullptr},
    {"CSSD", 6, nullptr},     {"MOND", 22, "qsysmond"}, {"LOGD", 23, "qloggerd"}, {"PROXY", 26, "qproxyd"},
    {"QRUVOD", 15, "qruvod"}, {"MDNSD", 16, "mdns"},    {"KIVEOD", 17, "kiveo"},  {"CTSSD", 18, "ctss"},
    {"HOVRAD", 19, "hovrad"}, {"ZELKD", 25, "zelk"},
};

constexpr std::string_view kVersion("\1\2\1\0", 4);
constexpr std::string_view kExtended = "EXTENDED";
constexpr uint32_t kExtraHeader = 16;  // mark, index and length before the data

}  // namespace

const CommandDaemon* command_daemon(uint32_t key) {
  return key < std::size(kDaemons) ? &kDaemons[key] : nullptr;
}

std::string command_address(const CommandDaemon& daemon) {
  return format("(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=%d))", local_port(daemon.port_offset));
}

std::optional<std::string_view> take_part(std::string_view& text, char end) {
  const size_t at = text.find(end);
  if (at == text.npos) return std::nullopt;
  const std::string_view part = text.substr(0, at);
  text.remove_prefix(at + 1);
  return part;
}

std::string command_text(uint32_t type, std::string_view key, std::string_view value) {
  return format("%03u/", type).append(key).append("/").append(value).append(";");
}

std::optional<std::vector<Command>> parse_commands(std::string_view text) {
  std::vector<Command> commands;
  while (const auto command = take_part(text, ';')) {
    std::string_view rest = *command;
    const auto type = take_part(rest, '/');
    const auto key = take_part(rest, '/');
    if (!type || !key) return std::nullopt;
    commands.push_back(
        {to_number<uint32_t>(*type).value_or(UINT32_MAX), std::string(*key), std::string(rest)});
  }
  return commands;
}

std::string command_message(uint16_t type, std::string_view body) {
  clscmsghdr header{};
  header.length = uint32_t(kHeaderSize + body.size());
  header.type = type;
  std::copy(kVersion.begin(), kVersion.end(), header.version);
  return std::string(reinterpret_cast<const char*>(&header), sizeof header).append(body);
}

std::string_view body_of(std::string_view message, uint16_t type) {
  WireReader reader(message);
  if (reader.number<uint32_t>() != message.size()) throw WireError("length");
  if (const auto found = reader.number<uint16_t>(); found != type) {
    throw WireError(format("Unexpected message [%d] during receiving %s message", int(found),
                           type == kCommands ? "command" : "meta"));
  }
  reader.skip(2);
  if (reader.bytes(kVersion.size()) != kVersion)
    throw WireError("Message of incompatible version is received");
  reader.skip(kHeaderSize - reader.position());
  return message.substr(kHeaderSize);
}

std::string request_message(const RequestSizes& sizes) {
  return command_message(kRequest,
                         WireWriter().number<uint32_t>(sizes.user).number<uint32_t>(sizes.text).bytes());
}

RequestSizes read_request(std::string_view message) {
  WireReader reader(body_of(message, kRequest));
  const auto user = reader.number<uint32_t>();
  return {user, reader.number<uint32_t>()};
}

std::string commands_message(uint32_t count, std::string_view user, std::string_view text) {
  return command_message(kCommands, WireWriter().number<uint32_t>(count).bytes(user).bytes(text).bytes());
}

CommandBatch read_commands(std::string_view message, const RequestSizes& announced) {
  WireReader reader(body_of(message, kCommands));
  reader.skip(sizeof(uint32_t));  // the number of commands: the text tells it
  CommandBatch batch;
  batch.user = reader.bytes(announced.user);
  batch.text = reader.bytes(announced.text);
  if (!reader.at_end()) {
    throw WireError(format("An error [%d] encountered during receiving command message", int(CLSC_TOO_LONG)));
  }
  if (batch.user.empty()) throw WireError("Usrnamelen is 0");
  return batch;
}

std::string reply_message(const Reply& reply) {
  WireWriter body;
  body.number<int32_t>(reply.status).number<uint32_t>(reply.count).number<uint32_t>(reply.text);
  return command_message(kReply, body.bytes());
}

Reply read_reply(std::string_view message) {
  WireReader reader(body_of(message, kReply));
  const auto status = reader.number<int32_t>();
  const auto count = reader.number<uint32_t>();
  return {status, count, reader.number<uint32_t>()};
}

std::string results_message(std::span<const int32_t> statuses, std::string_view text) {
  WireWriter body;
  body.number<uint32_t>(uint32_t(statuses.size())).number<uint32_t>(uint32_t(text.size()));
  for (const int32_t status : statuses) body.number<int32_t>(status);
  return command_message(kResults, body.bytes(text).bytes());
}

Results read_results(std::string_view message) {
  WireReader reader(body_of(message, kResults));
  const uint64_t count = reader.number<uint32_t>();
  const auto size = reader.number<uint32_t>();
  if (reader.left() != count * sizeof(int32_t) + size) throw WireError("sizes");
  Results results;
  for (uint64_t i = 0; i < count; ++i) results.statuses.push_back(reader.number<int32_t>());
  results.text = reader.bytes(size);
  return results;
}

std::string extra_size_message(uint64_t size) {
  return command_message(kReply, WireWriter().number<uint32_t>(uint32_t(size + kExtraHeader)).bytes());
}

std::optional<uint32_t> read_extra_size(std::string_view message) {
  const auto size = WireReader(body_of(message, kReply)).number<uint32_t>();
  return size > kExtraHeader ? std::optional(size - kExtraHeader) : std::nullopt;
}

std::string extra_data_message(uint32_t index, std::string_view data) {
  WireWriter body;
  body.bytes(kExtended).number<uint32_t>(index).number<uint32_t>(uint32_t(data.size()));
  return command_message(kResults, body.bytes(data).bytes());
}

std::string_view read_extra_data(std::string_view message) {
  WireReader reader(body_of(message, kResults));
  if (reader.bytes(kExtended.size()) != kExtended) throw WireError("mark");
  reader.skip(sizeof(uint32_t));
  const std::string_view data = reader.bytes(reader.number<uint32_t>());
  if (!reader.at_end()) throw WireError("sizes");
  return data;
}

}  // namespace qvx

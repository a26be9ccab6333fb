#include <unistd.h>

#include <cstdlib>
#include <mutex>
#include <new>

#include "base/message_format.h"
#include "base/message_table.h"
#include "msg/command_messages.h"
#include "msg/connect.h"
#include "msg/receive.h"
#include "msg/send.h"
#include "msg/trace.h"
#include "platform/accounts.h"
#include "platform/text.h"
#include "platform/wire.h"
#include "qvx/clsc_select.h"

using namespace qvx;

namespace {

constexpr uint32_t kNone = 0xFFFFFFFF;

enum Error : int32_t {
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

/// Where a caller wants to be told of a failure.
struct Report {
  int32_t* error;
  char* text;
  uint32_t* length;

  void clear() const {
    if (error) *error = 0;
    if (text && length && *length > 0) *text = '\0';
  }

  /// Answers nothing, so that a failing function can end with it.
  void tell(Error code, std::vector<MessageArgument> arguments = {}) const {
    if (error) *error = code;
    if (!text || !length) return;
    const MessageRow* const row = find_messages("VOREL", "VOREL")->find(message_of(code));
    std::string explanation;
    if (!row || append_message(explanation, row->text, arguments) < 0) {
      explanation = format("Unknown error %d encountered", int(code));
    }
    put(text, *length, explanation);
    *length = uint32_t(explanation.size());
  }

 private:
  static int message_of(Error code) {
    switch (code) {
      case no_memory:
      case no_commands:
        return 2001;
      case not_connected:
        return 2003;
      case request_not_sent:
      case commands_not_sent:
        return 2004;
      case timed_out:
        return 2005;
      case no_results:
      case no_reply:
        return 2006;
      case no_component:
        return 2007;
      case no_such_command:
        return 2008;
      case not_allowed:
        return 2009;
      case damaged_result:
        return 2010;
      case no_such_result:
        return 2011;
      case wrong_form:
        return 2012;
      default:
        return 0;
    }
  }
};

/// Commands that wait to be sent.
struct CommandList {
  std::vector<Command> commands;
};

HandleTable<clsdmlist, CommandList>& lists() {
  static auto& table = *new HandleTable<clsdmlist, CommandList>;
  return table;
}

/// A failure of the exchange, with the status of the message layer.
struct Failure {
  Error code;
  uint32_t status;
};

class CommandClient {
 public:
  explicit CommandClient(const CommandDaemon& daemon)
      : daemon_(daemon), address_(command_address(daemon)), user_(user_name(::getuid())) {}
  CommandClient(const CommandClient&) = delete;
  ~CommandClient() {
    if (block_) clscugblmterm(block_);
    if (context_) clscterm(context_);
  }

  bool open() {
    return clscinit(nullptr, nullptr, &context_, 2) == CLSC_DONE &&
           clscugblmini(context_, &block_, 0) == CLSC_DONE;
  }

  const CommandDaemon& daemon() const { return daemon_; }
  const std::string& user() const { return user_; }
  clscugblm* block() const { return block_; }
  const std::string& address() const { return address_; }

  /// The whole exchange. A refusal by the server is an answer too: the connection stays.
  std::string exchange(const CommandList& list, uint32_t limit, std::string& extra, Reply& reply) {
    const Deadline deadline = limit ? Deadline::after(std::chrono::milliseconds(limit)) : Deadline::never();
    try {
      connect_once(deadline);
      std::string text;
      for (const Command& command : list.commands)
        text += command_text(command.type, command.key, command.value);
      text += '\0';
      send(request_message({uint32_t(user_.size()), uint32_t(text.size())}), request_not_sent, deadline);
      send(commands_message(uint32_t(list.commands.size()), user_, text), commands_not_sent, deadline);
      reply = read_reply(receive(no_reply, deadline));
      if (reply.status != 0) return {};
      std::string results = receive(no_results, deadline);
      const Results checked = read_results(results);
      if (checked.statuses.size() != reply.count || checked.text.size() != reply.text)
        throw WireError("sizes");
      if (read_extra_size(receive(no_reply, deadline)))
        extra = read_extra_data(receive(no_results, deadline));
      return results;
    } catch (const WireError&) {
      disconnect();
      throw Failure{no_results, CLSC_FAILED};
    } catch (const Failure&) {
      // What is left of this exchange must not be read as the answer of the next one.
      disconnect();
      throw;
    }
  }

  clsccon* watched = nullptr;  ///< the connection of clsdmc_select

 private:
  void connect_once(Deadline deadline) {
    if (connection_) return;
    const auto block = blocks().find(block_);
    const uint32_t status = connect(block, address_.c_str(), this, 0, {}, deadline, connection_);
    if (status == CLSC_TIMEOUT) throw Failure{timed_out, status};
    if (status != CLSC_DONE) throw Failure{not_connected, status};
  }

  void send(std::string message, Error code, Deadline deadline) {
    Lock lock = connection_->connection->block->lock();
    const uint32_t status =
        send_message(lock, *connection_, message.data(), uint32_t(message.size()), deadline);
    if (status != CLSC_DONE) throw Failure{status == CLSC_TIMEOUT ? timed_out : code, status};
  }

  std::string receive(Error code, Deadline deadline) {
    Frame frame;
    Lock lock = connection_->connection->block->lock();
    const uint32_t status = receive_frame(lock, *connection_, frame, deadline);
    if (status != CLSC_DONE) throw Failure{status == CLSC_TIMEOUT ? timed_out : code, status};
    return {frame.data(), frame.size()};
  }

  void disconnect() {
    if (connection_) clscdisc(connection_->number);
    connection_.reset();
  }

  const CommandDaemon& daemon_;
  const std::string address_, user_;
  clscctx* context_ = nullptr;
  clscugblm* block_ = nullptr;
  std::shared_ptr<Handle> connection_;
};

HandleTable<clsdmctx, CommandClient>& clients() {
  static auto& table = *new HandleTable<clsdmctx, CommandClient>;
  return table;
}

void tell(const Report& report, const Failure& failure, const CommandClient& client) {
  const char* const daemon = client.daemon().name;
  if (failure.code == timed_out) {
    report.tell(timed_out, {daemon});
  } else {
    report.tell(failure.code, {int64_t(failure.status), daemon});
  }
}

/// The end of the result that begins the text; nothing when there is none.
std::optional<std::string_view> take_result(std::string_view& text) {
  const size_t end = text.find(';');
  if (end == text.npos) return std::nullopt;
  const std::string_view result = text.substr(0, end);
  text.remove_prefix(end + 1);
  return result;
}

}  // namespace

clsdmctx* clsdmc_init(void*, void*, uint32_t daemon, uint32_t, int32_t* error) try {
  *error = 0;
  const CommandDaemon* const known = command_daemon(daemon);
  const auto client = known ? std::make_shared<CommandClient>(*known) : nullptr;
  if (client && client->open()) return clients().add(client);
  *error = no_message_layer;
  return nullptr;
} catch (const std::bad_alloc&) {
  *error = no_memory;
  return nullptr;
}

int32_t clsdmc_term(clsdmctx* context) {
  clients().remove(context);
  return 0;
}

clsdmlist* clsdmc_msgfab(clsdmctx*, const char* key, size_t key_length, const char* value,
                         size_t value_length, uint32_t type, int32_t* error, char* text, uint32_t* length) {
  const Report report{error, text, length};
  report.clear();
  try {
    const auto list = std::make_shared<CommandList>();
    list->commands.push_back({type, std::string(key, key_length), std::string(value, value_length)});
    *error = 0;
    return lists().add(list);
  } catch (const std::bad_alloc&) {
    report.tell(no_memory);
    return nullptr;
  }
}

uint32_t clsdmc_msgadd(clsdmlist* number, const char* key, size_t key_length, const char* value,
                       size_t value_length, uint32_t type, int32_t* error) try {
  const auto list = lists().find(number);
  *error = list ? 0 : int32_t(no_commands);
  if (!list) return kNone;
  list->commands.push_back({type, std::string(key, key_length), std::string(value, value_length)});
  return 0;
} catch (const std::bad_alloc&) {
  *error = no_memory;
  return kNone;
}

void* clsdmc_send2(clsdmctx* context, clsdmlist* number, uint32_t limit, int32_t* error, char* text,
                   uint32_t* length, void** data, uint32_t* data_length) try {
  const Report report{error, text, length};
  report.clear();
  if (data) *data = nullptr;
  if (data_length) *data_length = 0;
  const auto client = clients().find(context);
  const auto list = lists().remove(number);
  if (!client || !list) return report.tell(no_commands), nullptr;
  std::string results, extra;
  Reply reply{};
  try {
    results = client->exchange(*list, limit, extra, reply);
  } catch (const Failure& failure) {
    MSG_TRACE(0, "Failed to exchange commands with [%s][%d]", client->address().c_str(), int(failure.status));
    return tell(report, failure, *client), nullptr;
  }
  if (reply.status != 0) {
    const auto code = Error(reply.status);
    if (code == not_allowed) {
      report.tell(code, {client->user()});
    } else {
      report.tell(code);
    }
    return nullptr;
  }
  *error = 0;
  if (data && !extra.empty()) {
    *data = std::malloc(extra.size());
    if (!*data) throw std::bad_alloc();
    std::memcpy(*data, extra.data(), extra.size());
    if (data_length) *data_length = uint32_t(extra.size());
  }
  void* const answer = std::malloc(results.size());
  if (!answer) throw std::bad_alloc();
  return std::memcpy(answer, results.data(), results.size());
} catch (const std::bad_alloc&) {
  Report{error, text, length}.tell(no_memory);
  return nullptr;
}

void* clsdmc_send(clsdmctx* context, clsdmlist* list, uint32_t limit, int32_t* error, char* text,
                  uint32_t* length) {
  return clsdmc_send2(context, list, limit, error, text, length, nullptr, nullptr);
}

uint32_t clsdmc_respget(clsdmctx* context, const void* answer, uint64_t index, clsdmresult* result,
                        int32_t* error, char* text, uint32_t* length) {
  const Report report{error, text, length};
  report.clear();
  const auto client = clients().find(context);
  if (!client || !answer) return report.tell(no_results, {int64_t(CLSC_BAD_ARGUMENT), ""}), kNone;
  const char* const daemon = client->daemon().name;
  // The answer was checked when it came.
  const auto* const message = static_cast<const char*>(answer);
  const Results results = read_results({message, static_cast<const clscmsghdr*>(answer)->length});
  if (index >= results.statuses.size()) return report.tell(no_such_result, {int64_t(index), daemon}), kNone;

  std::string_view rest = results.text;
  std::optional<std::string_view> found = take_result(rest);
  for (uint64_t i = 0; i < index && found; ++i) found = take_result(rest);
  const size_t key_at = found ? found->find('/') : std::string_view::npos;
  const size_t value_at = key_at == std::string_view::npos ? key_at : found->find('/', key_at + 1);
  if (value_at == std::string_view::npos) return report.tell(damaged_result, {daemon}), kNone;
  const std::string_view key = found->substr(key_at + 1, value_at - key_at - 1),
                         value = found->substr(value_at + 1);
  *result = {daemon,     key.data(),   value.data(),
             key.size(), value.size(), to_number<uint32_t>(found->substr(0, key_at)).value_or(0)};

  const int32_t status = results.statuses[index];
  *error = status;
  if (status >= 0) return 0;
  if (status == no_component) report.tell(no_component, {key});
  if (status == no_such_command) report.tell(no_such_command, {int64_t(result->type)});
  if (status == not_allowed) report.tell(not_allowed, {client->user()});
  if (status == wrong_form) report.tell(wrong_form);
  *error = command_failed;
  return 0;
}

uint32_t clsdmc_select(clsdmctx* context, int32_t* error, char* text, uint32_t* length) {
  const Report report{error, text, length};
  report.clear();
  const auto client = clients().find(context);
  if (!client) return CLSC_BAD_ARGUMENT;
  thread_local uint32_t end;
  end = 0;
  if (!client->watched) {
    const uint32_t status = clscconnect(client->block(), client->address().c_str(), &end, &client->watched,
                                        nullptr, nullptr, nullptr, 0, 0, 0);
    if (status != CLSC_DONE) return tell(report, {not_connected, status}, *client), status;
  }
  clscsetpctx(client->watched, &end);
  // The daemon sends nothing on this connection; what comes is its end, or of no interest.
  const auto note_end = [](clsccon* connection, uint32_t event, clscugblm*, void* user_pointer) {
    if (event != CLSC_EVENT_MESSAGE) return;
    std::vector<char> unread(kHeaderSize);
    uint32_t status = clscreceive(connection, unread.data(), uint32_t(unread.size()), 0, 0, 0);
    if (status == CLSC_TOO_LONG) {
      unread.resize(reinterpret_cast<const clscmsghdr*>(unread.data())->length);
      status = clscreceive(connection, unread.data(), uint32_t(unread.size()), 0, 0, 0);
    }
    if (status == CLSC_DISCONNECTED || status == CLSC_LOST) *static_cast<uint32_t*>(user_pointer) = status;
  };
  uint32_t status = 0;
  while (end == 0 && status != CLSC_NO_EVENT) {
    status = clscselect(client->block(), note_end, 0, 0, CLSC_SELECT_BLOCK);
  }
  if (end != 0) clscdisc(std::exchange(client->watched, nullptr));
  return status;
}

uint32_t clsdmc_post(clsdmctx* context) {
  const auto client = clients().find(context);
  return client ? clscpost(client->block()) : CLSC_BAD_ARGUMENT;
}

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

HandleTable<clsdmlist, CommandList>& lists() { return HandleTable<clsdmlist, CommandList>::only(); }

/// A failure of the exchange, with the status of the message layer.
struct Failure {
  Error code;
  uint32_t status;
};

/// A step of the exchange, by what its failure is called.
struct Step {
  Error code;
  const char* failed;
  const char* awaited = nullptr;  ///< what a time-out was waiting for
};

constexpr Step request_step{request_not_sent, "Failed to send meta message to connection"},
    commands_step{commands_not_sent, "Failed to send dynamic control message to connection"},
    reply_step{no_reply, "Failed to receive meta message from connection", "meta message"},
    results_step{no_results, "Failed to receive response message from connection", "ack"},
    extra_size_step{no_reply, "Failed to receive meta message for extra data from connection",
                    "meta message for extra data"},
    extra_data_step{no_results, "Failed to receive response message from connection", "ack"},
    damaged_results{no_results, "Received a wrong error rmsg"},
    damaged_extra_data{no_results, "Received extra data block format error"};

class CommandClient {
 public:
  CommandClient(const CommandDaemon& daemon, uint32_t trace_offset)
      : daemon_(daemon),
        address_(command_address(daemon)),
        user_(user_name(::getuid())),
        trace_offset_(trace_offset) {}
  CommandClient(const CommandClient&) = delete;
  ~CommandClient() {
    lists().remove(pending);
    if (block_) clscugblmterm(block_);
    if (context_) clscterm(context_);
  }

  bool open() {
    const bool is_open = clscinit(nullptr, nullptr, &context_, 2) == CLSC_DONE &&
                         clscugblmini(context_, &block_, 0) == CLSC_DONE;
    log_ = clsdcompreg("VOREL dynamic client messaging", "clsdmc", 1024, 0, 0, 0);
    return is_open;
  }

  const CommandDaemon& daemon() const { return daemon_; }
  const std::string& user() const { return user_; }
  clscugblm* block() const { return block_; }
  const std::string& address() const { return address_; }
  clsdcid* log() const { return log_; }
  uint32_t trace_offset() const { return trace_offset_; }

  /// Sends the commands and takes their results, unless the server refuses: that is an answer too, and the
  /// connection stays.
  std::string exchange(const CommandList& list, Deadline deadline, Reply& reply) try {
    connect_once(deadline);
    std::string text;
    int index = 0;
    for (const auto& [type, key, value] : list.commands) {
      QVX_TRACE(log_, trace_offset_ + 4, "Command %d:[type=%d][%s][%s]", index++, int(type), key.c_str(),
                value.c_str());
      text += command_text(type, key, value);
    }
    text += '\0';
    send(request_message({uint32_t(user_.size()), uint32_t(text.size())}), request_step, deadline);
    send(commands_message(uint32_t(list.commands.size()), user_, text), commands_step, deadline);
    reply = read_reply(receive(reply_step, deadline));
    if (reply.status != 0) return {};
    std::string message = receive(results_step, deadline);
    const Results results = read_results(message);
    if (results.statuses.size() != reply.count || results.text.size() != reply.text) throw WireError("sizes");
    return message;
  } catch (const WireError&) {
    fail(damaged_results, CLSC_FAILED);
  }

  /// What a check came back with; it follows the results.
  std::string take_extra_data(Deadline deadline) try {
    if (!read_extra_size(receive(extra_size_step, deadline))) return {};
    return std::string(read_extra_data(receive(extra_data_step, deadline)));
  } catch (const WireError&) {
    fail(damaged_extra_data, CLSC_FAILED);
  }

  clsdmlist* pending = nullptr;  ///< the list made last, if it was not sent
  clsccon* watched = nullptr;    ///< the connection of clsdmc_select
  uint32_t end = CLSC_DONE;      ///< how the daemon went away, once select has seen it

 private:
  void connect_once(Deadline deadline) {
    const auto block = blocks().find(block_);
    if (connection_ && !is_usable()) disconnect();
    if (connection_) return;
    QVX_TRACE(log_, trace_offset_ + 10, "Connecting to %s", address_.c_str());
    const uint32_t status = connect(block, address_.c_str(), this, 0, {}, deadline, connection_);
    if (status == CLSC_DONE) return;
    QVX_TRACE(log_, 0, "Fail to connect %s with status %d", address_.c_str(), int(status));
    throw Failure{status == CLSC_TIMEOUT ? timed_out : not_connected, status};
  }

  bool is_usable() const {
    const Lock lock = connection_->connection->block->lock();
    return connection_->connection->is_usable;
  }

  void send(std::string message, const Step& step, Deadline deadline) {
    uint32_t status;
    {
      Lock lock = connection_->connection->block->lock();
      status = send_message(lock, *connection_, message.data(), uint32_t(message.size()), deadline);
    }
    if (status != CLSC_DONE) fail(step, status);
  }

  std::string receive(const Step& step, Deadline deadline) {
    Frame frame;
    uint32_t status;
    {
      Lock lock = connection_->connection->block->lock();
      status = receive_frame(lock, *connection_, frame, deadline);
    }
    if (status != CLSC_DONE) fail(step, status);
    return {frame.data(), frame.size()};
  }

  /// What is left of this exchange must not be read as the answer of the next one.
  [[noreturn]] void fail(const Step& step, uint32_t status) {
    disconnect();
    const bool is_late = status == CLSC_TIMEOUT;
    if (is_late && step.awaited) {
      QVX_TRACE(log_, 0, "Timeout [30sec] to receive %s from connection [%s]", step.awaited,
                address_.c_str());
    } else {
      QVX_TRACE(log_, 0, "%s [%s][%d]", step.failed, address_.c_str(), int(status));
    }
    throw Failure{is_late ? timed_out : step.code, status};
  }

  void disconnect() {
    clscdisc(connection_->number);
    connection_.reset();
  }

  const CommandDaemon& daemon_;
  const std::string address_, user_;
  const uint32_t trace_offset_;
  clsdcid* log_ = nullptr;
  clscctx* context_ = nullptr;
  clscugblm* block_ = nullptr;
  std::shared_ptr<Handle> connection_;
};

HandleTable<clsdmctx, CommandClient>& clients() { return HandleTable<clsdmctx, CommandClient>::only(); }

void tell(const Report& report, const Failure& failure, const CommandClient& client) {
  const char* const daemon = client.daemon().name;
  if (failure.code == timed_out) {
    report.tell(timed_out, {daemon});
  } else {
    report.tell(failure.code, {int64_t(failure.status), daemon});
  }
}

/// The server answered that it does not carry the commands out.
void tell_refusal(const Report& report, Error code, const CommandClient& client) {
  code == not_allowed ? report.tell(code, {client.user()}) : report.tell(code);
}

/// Memory of the C library, for callers who free it.
using Memory = std::unique_ptr<void, decltype(&std::free)>;

Memory copy_of(const std::string& bytes) {
  Memory copy(std::malloc(bytes.size()), std::free);
  if (!copy) throw std::bad_alloc();
  std::memcpy(copy.get(), bytes.data(), bytes.size());
  return copy;
}

/// A command from its parts, which end at a zero byte or at their length. Separators inside would make other
/// commands of it.
std::optional<Command> make_command(uint32_t type, const char* key, size_t key_length, const char* value,
                                    size_t value_length) {
  if (!key || !value) return std::nullopt;
  Command command{type, std::string(key, ::strnlen(key, key_length)),
                  std::string(value, ::strnlen(value, value_length))};
  const bool is_sound =
      command.key.find_first_of("/;") == std::string::npos && command.value.find(';') == std::string::npos;
  return is_sound ? std::optional(std::move(command)) : std::nullopt;
}

/// The result that begins the text; nothing when there is none.
std::optional<std::string_view> take_result(std::string_view& text) {
  const size_t end = text.find(';');
  if (end == text.npos) return std::nullopt;
  const std::string_view result = text.substr(0, end);
  text.remove_prefix(end + 1);
  return result;
}

}  // namespace

clsdmctx* clsdmc_init(void*, void*, uint32_t daemon, uint32_t flags, int32_t* error) try {
  *error = 0;
  const CommandDaemon* const known = command_daemon(daemon);
  const auto client = known ? std::make_shared<CommandClient>(*known, flags & 0xF) : nullptr;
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

clsdmlist* clsdmc_msgfab(clsdmctx* context, const char* key, size_t key_length, const char* value,
                         size_t value_length, uint32_t type, int32_t* error, char* text, uint32_t* length) {
  const Report report{error, text, length};
  report.clear();
  try {
    auto command = make_command(type, key, key_length, value, value_length);
    if (!command) return report.tell(wrong_form), nullptr;
    const auto list = std::make_shared<CommandList>();
    list->commands.push_back(std::move(*command));
    clsdmlist* const number = lists().add(list);
    if (const auto client = clients().find(context)) client->pending = number;
    return number;
  } catch (const std::bad_alloc&) {
    report.tell(no_memory);
    return nullptr;
  }
}

uint32_t clsdmc_msgadd(clsdmlist* number, const char* key, size_t key_length, const char* value,
                       size_t value_length, uint32_t type, int32_t* error) try {
  const auto list = lists().find(number);
  auto command = make_command(type, key, key_length, value, value_length);
  *error = !list ? no_commands : !command ? wrong_form : 0;
  if (*error != 0) return kNone;
  list->commands.push_back(std::move(*command));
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
  const Deadline deadline = limit ? Deadline::after(std::chrono::milliseconds(limit)) : Deadline::never();
  Reply reply{};
  std::string results, extra;
  try {
    results = client->exchange(*list, deadline, reply);
    if (reply.status != 0) return tell_refusal(report, Error(reply.status), *client), nullptr;
  } catch (const Failure& failure) {
    return tell(report, failure, *client), nullptr;
  }
  try {
    extra = client->take_extra_data(deadline);
  } catch (const Failure& failure) {
    tell(report, failure, *client);  // the results are good all the same
  }
  Memory answer = copy_of(results);
  if (data && !extra.empty()) {
    *data = copy_of(extra).release();
    if (data_length) *data_length = uint32_t(extra.size());
  }
  return answer.release();
} catch (const std::bad_alloc&) {
  Report{error, text, length}.tell(no_memory);
  return nullptr;
}

void* clsdmc_send(clsdmctx* context, clsdmlist* list, uint32_t limit, int32_t* error, char* text,
                  uint32_t* length) {
  return clsdmc_send2(context, list, limit, error, text, length, nullptr, nullptr);
}

uint32_t clsdmc_respget(clsdmctx* context, const void* answer, uint64_t index, clsdmresult* result,
                        int32_t* error, char* text, uint32_t* length) try {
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
  if (status == 0) {
    QVX_TRACE(client->log(), client->trace_offset() + 4, "command %d completed successfully.", int(index));
  } else {
    QVX_TRACE(client->log(), 4, "command %d failed with status %d", int(index), int(status));
  }
  *error = status;
  if (status >= 0) return 0;
  if (status == no_component) report.tell(no_component, {key});
  if (status == no_such_command) report.tell(no_such_command, {int64_t(result->type)});
  if (status == not_allowed || status == wrong_form) tell_refusal(report, Error(status), *client);
  *error = command_failed;
  return 0;
} catch (const std::bad_alloc&) {
  Report{error, text, length}.tell(no_memory);
  return kNone;
}

uint32_t clsdmc_select(clsdmctx* context, int32_t* error, char* text, uint32_t* length) try {
  const Report report{error, text, length};
  report.clear();
  const auto client = clients().find(context);
  if (!client) return CLSC_BAD_ARGUMENT;
  client->end = CLSC_DONE;
  if (!client->watched) {
    QVX_TRACE(client->log(), client->trace_offset() + 10, "Connecting to %s", client->address().c_str());
    const uint32_t status = clscconnect(client->block(), client->address().c_str(), client.get(),
                                        &client->watched, nullptr, nullptr, nullptr, 0, 0, 0);
    if (status != CLSC_DONE) {
      QVX_TRACE(client->log(), 0, "Fail to connect to %s with status %d", client->address().c_str(),
                int(status));
      return tell(report, {not_connected, status}, *client), status;
    }
  }
  // The daemon sends nothing unasked; what comes is its end, on either connection, or of no interest.
  const auto note_end = [](clsccon* connection, uint32_t event, clscugblm*, void* pointer) {
    if (event != CLSC_EVENT_MESSAGE) return;
    std::vector<char> unread(kHeaderSize);
    uint32_t status = clscreceive(connection, unread.data(), uint32_t(unread.size()), 0, 0, 0);
    if (status == CLSC_TOO_LONG) {
      unread.resize(reinterpret_cast<const clscmsghdr*>(unread.data())->length);
      status = clscreceive(connection, unread.data(), uint32_t(unread.size()), 0, 0, 0);
    }
    if (status == CLSC_DISCONNECTED || status == CLSC_LOST)
      static_cast<CommandClient*>(pointer)->end = status;
  };
  uint32_t status = CLSC_DONE;
  while (client->end == CLSC_DONE && status != CLSC_NO_EVENT) {
    status = clscselect(client->block(), note_end, 0, 0, CLSC_SELECT_BLOCK);
  }
  if (client->end != CLSC_DONE) clscdisc(std::exchange(client->watched, nullptr));
  return status;
} catch (const std::bad_alloc&) {
  return CLSC_MEMORY;
}

uint32_t clsdmc_post(clsdmctx* context) {
  const auto client = clients().find(context);
  return client ? clscpost(client->block()) : CLSC_BAD_ARGUMENT;
}

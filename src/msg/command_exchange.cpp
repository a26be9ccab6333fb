#include "msg/command_exchange.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "diag/tracer.h"
#include "msg/authenticate.h"
#include "msg/connect.h"
#include "msg/receive.h"
#include "msg/send.h"
#include "platform/accounts.h"
#include "platform/wire.h"

namespace qvx {
namespace {

/// A server that doesn't know the handshake may be silent.
constexpr auto kLongestProof = std::chrono::seconds(2);

/// Whom a server answers no question, it won't believe with a proof either.
bool is_question(const Command& command) {
  switch (command.type) {
    case CLSDM_COMMAND_CHECK:
    case CLSDM_COMMAND_GET_LOG:
    case CLSDM_COMMAND_GET_TRACE:
    case CLSDM_COMMAND_CHECK_DATA:
      return true;
    default:
      return false;
  }
}

}  // namespace

/// What the failure of a step is called.
struct CommandExchange::Step {
  CommandError code;
  const char* failed;
  const char* awaited = nullptr;  ///< what a time-out was waiting for

  static const Step request, commands, reply, results, extra_size, extra_data, damaged_results,
      damaged_extra_data;
};

using Step = CommandExchange::Step;

constexpr Step Step::request{request_not_sent, "Failed to send meta message to connection"};
constexpr Step Step::commands{commands_not_sent, "Failed to send dynamic control message to connection"};
constexpr Step Step::reply{no_reply, "Failed to receive meta message from connection", "meta message"};
constexpr Step Step::results{no_results, "Failed to receive response message from connection", "ack"};
constexpr Step Step::extra_size{no_reply, "Failed to receive meta message for extra data from connection",
                                "meta message for extra data"};
constexpr Step Step::extra_data{no_results, "Failed to receive response message from connection", "ack"};
constexpr Step Step::damaged_results{no_results, "Received a wrong error rmsg"};
constexpr Step Step::damaged_extra_data{no_results, "Received extra data block format error"};

CommandExchange::CommandExchange(const CommandDaemon& daemon, uint32_t trace_offset)
    : daemon_(daemon),
      address_(command_address(daemon)),
      user_(user_name(::getuid())),
      trace_offset_(trace_offset) {}

CommandExchange::~CommandExchange() {
  if (block_) clscugblmterm(block_);
  if (context_) clscterm(context_);
}

bool CommandExchange::open() {
  const bool is_open = clscinit(nullptr, nullptr, &context_, 2) == CLSC_DONE &&
                       clscugblmini(context_, &block_, 0) == CLSC_DONE;
  log_ = clsdcompreg("VOREL dynamic client messaging", "clsdmc", 1024, 0, 0, 0);
  return is_open;
}

std::string CommandExchange::run(const std::vector<Command>& commands, Deadline deadline, Reply& reply) try {
  connect_once(deadline);
  std::string text;
  int index = 0;
  for (const auto& [type, key, value] : commands) {
    QVX_TRACE(log_, trace_offset_ + 4, "Command %d:[type=%d][%s][%s]", index++, int(type), key.c_str(),
              value.c_str());
    text += command_text(type, key, value);
  }
  text += '\0';
  const std::string request = request_message({uint32_t(user_.size()), uint32_t(text.size())});
  const std::string message = commands_message(uint32_t(commands.size()), user_, text);
  std::string results = exchange(request, message, deadline, reply);
  if (reply.status == not_allowed && !std::ranges::all_of(commands, is_question) && prove_user(deadline))
    results = exchange(request, message, deadline, reply);
  return results;
} catch (const WireError&) {
  fail(Step::damaged_results, CLSC_FAILED);
} catch (const std::bad_alloc&) {
  disconnect();
  throw;
}

std::string CommandExchange::exchange(const std::string& request, const std::string& commands,
                                      Deadline deadline, Reply& reply) {
  send(request, Step::request, deadline);
  send(commands, Step::commands, deadline);
  reply = read_reply(receive(Step::reply, deadline));
  if (reply.status != 0) return {};
  std::string message = receive(Step::results, deadline);
  const Results results = read_results(message);
  if (results.statuses.size() != reply.count || results.text.size() != reply.text) throw WireError("sizes");
  return message;
}

/// A server may believe only who proves his account. Not all know that handshake, so none is asked for it
/// before it has refused, which it does before it has carried out anything.
bool CommandExchange::prove_user(Deadline deadline) {
  if (std::exchange(has_proved_, true)) return false;
  uint32_t status;
  {
    Connection& connection = *connection_->connection;
    const auto server = user_at_the_other_end(connection.stream);
    Lock lock = connection.block->lock();
    connection.peer_user = server;
    status =
        authenticate(lock, *connection_, {.deadline = std::min(deadline, Deadline::after(kLongestProof))});
  }
  if (status == CLSC_DONE) return true;
  disconnect();
  if (status == CLSC_MEMORY) throw std::bad_alloc();
  QVX_TRACE(log_, 0, "Fail to prove the account to %s with status %d", address_.c_str(), int(status));
  return false;
}

std::string CommandExchange::take_extra_data(Deadline deadline) try {
  if (!read_extra_size(receive(Step::extra_size, deadline))) return {};
  return std::string(read_extra_data(receive(Step::extra_data, deadline)));
} catch (const WireError&) {
  fail(Step::damaged_extra_data, CLSC_FAILED);
} catch (const std::bad_alloc&) {
  disconnect();
  throw;
}

void CommandExchange::connect_once(Deadline deadline) {
  if (connection_ && !is_usable()) disconnect();
  if (connection_) return;
  QVX_TRACE(log_, trace_offset_ + 10, "Connecting to %s", address_.c_str());
  const uint32_t status =
      connect(blocks().find(block_), address_.c_str(), this, kOnlyTrusted, {}, deadline, connection_);
  if (status == CLSC_DONE) return;
  QVX_TRACE(log_, 0, "Fail to connect %s with status %d", address_.c_str(), int(status));
  throw Failure{status == CLSC_TIMEOUT ? timed_out : not_connected, status};
}

bool CommandExchange::is_usable() const {
  Connection& connection = *connection_->connection;
  const Lock lock = connection.block->lock();
  connection.use();
  return connection.is_usable();
}

void CommandExchange::send(std::string message, const Step& step, Deadline deadline) {
  uint32_t status;
  {
    Lock lock = connection_->connection->block->lock();
    status = send_message(lock, *connection_, message.data(), uint32_t(message.size()), deadline);
  }
  if (status != CLSC_DONE) fail(step, status);
}

std::string CommandExchange::receive(const Step& step, Deadline deadline) {
  Frame frame;
  uint32_t status;
  {
    Lock lock = connection_->connection->block->lock();
    status = receive_frame(lock, *connection_, frame, deadline);
  }
  if (status != CLSC_DONE) fail(step, status);
  return {frame.data(), frame.size()};
}

void CommandExchange::fail(const Step& step, uint32_t status) {
  disconnect();
  const bool is_late = status == CLSC_TIMEOUT;
  if (is_late && step.awaited) {
    QVX_TRACE(log_, 0, "Timeout [30sec] to receive %s from connection [%s]", step.awaited, address_.c_str());
  } else {
    QVX_TRACE(log_, 0, "%s [%s][%d]", step.failed, address_.c_str(), int(status));
  }
  throw Failure{is_late ? timed_out : step.code, status};
}

/// What is left of an exchange must not be read as the answer of the next one.
void CommandExchange::disconnect() {
  if (connection_) clscdisc(connection_->number);
  connection_.reset();
  has_proved_ = false;
}

}  // namespace qvx

#include "msg/command_clients.h"

#include <algorithm>

#include "diag/tracer.h"
#include "msg/agent_action.h"
#include "msg/command_error.h"
#include "msg/command_runner.h"
#include "msg/receive.h"
#include "platform/text.h"
#include "platform/wire.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_send.h"
#include "qvx/clsc_server.h"

namespace qvx {
namespace {

/// For each step of a client.
constexpr auto kPatience = std::chrono::seconds(30);

/// Messages that may wait behind one: clients send two and wait for the answer.
constexpr size_t kMostAhead = 16;

bool is_called(const Account& account, const std::string& claimed) {
  return claimed == (account.name.empty() ? std::to_string(account.number) : account.name);
}

}  // namespace

void CommandClients::on_event(clsccon* connection, uint32_t event, clscugblm*, void* clients) {
  static_cast<CommandClients*>(clients)->take_part(connection, event);
}

void CommandClients::take_part(clsccon* connection, uint32_t event) {
  if (service_.is_stopping) return;
  // A client may open further handles on its connection; one that nobody takes would be told for ever.
  if (event == CLSC_EVENT_CONNECTION || event == CLSC_EVENT_SHARED) return welcome(connection);
  go_on(connection, [&] {
    if (event == CLSC_EVENT_MESSAGE) take_message(connection);
    if (event == CLSC_EVENT_SENT) note_sent(connection);
  });
}

void CommandClients::look_after() {
  for (auto next = exchanges_.begin(); next != exchanges_.end();) {
    clsccon* const connection = next->first;  // clang 14 has no structured bindings in lambdas
    const auto& exchange = next++->second;
    if (!exchange.deadline.passed()) continue;
    go_on(connection, [&] {
      if (exchange.announced) return drop(connection);
      give_up(connection, exchange, CLSC_TIMEOUT);
    });
  }
  for (auto next = proofs_.begin(); next != proofs_.end();) {
    const auto& [connection, proof] = *next++;
    if (proof.deadline().passed()) drop(connection);
  }
  complaints_.write_due();
}

/// A client for whom there is no memory, or whose account cannot be read, is given up.
template <class Step>
void CommandClients::go_on(clsccon* connection, Step step) try {
  step();
} catch (const std::bad_alloc&) {
  drop(connection);
} catch (const std::system_error&) {
  drop(connection);
}

void CommandClients::welcome(clsccon* listener) {
  clsccon* client = nullptr;
  const uint32_t status =
      clscanswer(listener, this, &client, nullptr, nullptr, nullptr, 0, 0, CLSC_CON_ASYNC_SEND);
  if (status != CLSC_DONE) {
    QVX_TRACE(service_.log, 0, "Failed [%d] to answer a connection requestion 0x%x", int(status),
              uint32_t(uintptr_t(listener)));
  }
}

/// A client sends the sizes first, then the commands. Whoever sends something else is disconnected.
void CommandClients::take_message(clsccon* connection) {
  const auto handle = handles().find(connection);
  if (!handle) return;
  Frame frame;
  uint32_t status;
  size_t ahead;
  std::optional<uid_t> user;
  Sender sender;
  {
    Lock lock = handle->connection->block->lock();
    status = receive_frame(lock, *handle, frame, Deadline::after(std::chrono::milliseconds(0)));
    ahead = handle->messages.size();
    user = handle->connection->peer_user;
    if (const auto& known = handle->connection->peer) sender.account = known->account();
    const auto& proved = handle->connection->authentication;
    sender.is_proved = proved && proved->status == CLSC_DONE;
  }
  if (status == CLSC_DISCONNECTED || status == CLSC_LOST) {
    QVX_TRACE(service_.log, 4, "Remote client has been disconnected.");
    return drop(connection);
  }
  if (status != CLSC_DONE) {
    complaints_.add(user, format("An error [%d] encountered during receiving %s message", int(status),
                                 exchanges_.contains(connection) ? "command" : "meta"));
    return drop(connection);
  }
  try {
    const std::string_view message(frame.data(), frame.size());
    const auto exchange = exchanges_.find(connection);
    if (frame.header().flags & kHandshake) {
      take_proof(handle, sender, message);
    } else if (exchange == exchanges_.end()) {
      exchanges_.emplace(connection, Exchange{user, Deadline::after(kPatience), read_request(message)});
    } else if (exchange->second.announced && ahead <= kMostAhead) {
      const CommandBatch batch = read_commands(message, *exchange->second.announced);
      answer(connection, exchange->second, carry_out(sender, batch, exchange->second.exit_value));
    } else {
      throw WireError("Client sends without waiting for answers");
    }
  } catch (const WireError& error) {
    complaints_.add(user, error.what());
    drop(connection);
  }
}

/// Clients that connect with authentication send the messages of the handshake first.
void CommandClients::take_proof(const std::shared_ptr<Handle>& handle, const Sender& sender,
                                std::string_view message) {
  if (!sender.is_allowed()) throw WireError("Unauthenticated incoming message");
  const auto [place, is_first] = proofs_.try_emplace(handle->number, handle, nullptr, 0);
  Proof& proof = place->second;
  if (is_first) {
    const Lock lock = handle->connection->block->lock();
    proof.look_up_peer();
  }
  if ((!is_first || proof.start("clsdm", Deadline::after(kPatience))) && proof.take(message)) return;
  if (proof.status() != CLSC_DONE) return drop(handle->number);
  {
    const Lock lock = handle->connection->block->lock();
    handle->connection->authentication = {proof.status(), proof.verdict(), proof.user(), true};
  }
  proofs_.erase(place);
}

/// Returns the messages of the answer.
std::vector<std::string> CommandClients::carry_out(const Sender& sender, const CommandBatch& batch,
                                                   std::optional<std::string>& exit_value) {
  if (!sender.is_allowed() || !is_called(*sender.account, batch.user)) {
    complaints_.add(sender.user(), "Unauthenticated incoming message");
    return {reply_message({not_allowed, 0, 0})};
  }
  const auto commands = parse_commands(batch.text);
  if (!commands) {
    complaints_.add(sender.user(), "Invalid syntax in the incoming message");
    return {reply_message({wrong_form, 0, 0})};
  }
  const auto ends_daemon = [](const Command& command) { return command.type == CLSDM_COMMAND_EXIT; };
  if (!sender.is_proved && std::ranges::any_of(*commands, ends_daemon)) {
    QVX_TRACE(service_.log, 4, "A command that ends the daemon needs an authenticated connection.");
    return {reply_message({not_allowed, 0, 0})};
  }
  CommandRunner runner(service_.callbacks, service_.user, service_.daemon, service_.log,
                       service_.is_stopping);
  runner.run(*commands);
  if (runner.has_checked()) tell_first_check();
  const auto count = uint32_t(runner.statuses().size()), size = uint32_t(runner.text().size());
  const std::string& data = runner.data();
  std::vector<std::string> messages{reply_message({0, count, size}),
                                    results_message(runner.statuses(), runner.text()),
                                    extra_size_message(data.size())};
  if (!data.empty()) messages.push_back(extra_data_message(runner.data_index(), data));
  exit_value = runner.exit_value();
  return messages;
}

/// What the network doesn't take at once waits beside the other clients.
void CommandClients::answer(clsccon* connection, Exchange& exchange, std::vector<std::string> messages) {
  exchange.announced.reset();
  exchange.deadline = Deadline::after(kPatience);
  exchange.answer = std::move(messages);
  for (std::string& message : exchange.answer) {
    clscsendrqh* request;
    const uint32_t status = clscsendx(connection, message.data(), uint32_t(message.size()), &request, 0, 0);
    if (status != CLSC_DONE) return give_up(connection, exchange, status);
  }
  note_sent(connection);
}

/// Collects what the network has taken of an answer, also of a client that was given up.
void CommandClients::note_sent(clsccon* connection) {
  clscsendrqh* request;
  while (clscsendcompl(connection, &request, 0) == CLSC_DONE && request) {
    uint32_t state;
    void* message;
    const uint32_t status = clscsendstatus(request, &state, &message, nullptr);
    clscsendrqhdest(request, 0);
    const auto exchange = exchanges_.find(connection);
    if (exchange == exchanges_.end()) continue;
    if (status != CLSC_DONE) {
      give_up(connection, exchange->second, status);
    } else if (++exchange->second.sent == exchange->second.answer.size()) {
      const auto exit_value = std::move(exchange->second.exit_value);
      exchanges_.erase(exchange);
      if (exit_value) service_.callbacks.exit(exit_value->c_str(), uint32_t(exit_value->size()));
    }
  }
}

/// The client does not take its answer.
void CommandClients::give_up(clsccon* connection, const Exchange& exchange, uint32_t status) {
  constexpr const char* kMessages[] = {"meta message", "ack message", "meta message for extra check",
                                       "ack message"};
  complaints_.add(exchange.user,
                  format("Failed to send %s back to user [%d]", kMessages[exchange.sent], int(status)));
  drop(connection);
}

void CommandClients::drop(clsccon* connection) {
  clscdisc(connection);
  exchanges_.erase(connection);
  proofs_.erase(connection);
}

}  // namespace qvx

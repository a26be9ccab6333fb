#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <cstdlib>
#include <future>
#include <map>
#include <mutex>
#include <new>
#include <system_error>
#include <thread>

#include "diag/tracer.h"
#include "msg/command_error.h"
#include "msg/command_messages.h"
#include "msg/command_runner.h"
#include "msg/connection.h"
#include "msg/process_file.h"
#include "msg/receive.h"
#include "msg/send.h"
#include "platform/accounts.h"
#include "platform/environment.h"
#include "platform/text.h"
#include "platform/wire.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_server.h"
#include "qvx/scls_identity.h"

using namespace qvx;

namespace {

/// For the second message of a client that sent the first, and for a client that doesn't read its answer.
constexpr auto kPatience = std::chrono::seconds(30);

/// Any user of the host may connect, so what the server keeps of a client is limited.
constexpr uint32_t kLongestCommands = 16 << 20;

/// Messages that may wait behind one: clients send two and wait for the answer.
constexpr size_t kMostAhead = 16;

/// A program that is started to carry out one action of an agent: it goes on when it got its first check, and
/// ends with its server.
struct AgentAction {
  std::mutex mutex;
  std::condition_variable changed;
  bool has_begun = false;
};

AgentAction& agent_action() {
  static auto& action = *new AgentAction;
  return action;
}

bool is_agent_action(uint32_t daemon) {
  const bool excluded = daemon == CLSDM_LOGD || daemon == CLSDM_PROXY || daemon == CLSDM_HOVRAD;
  return !excluded && env("_QVX_AGENT_ACTION", 255) == "TRUE";
}

class CommandServer {
 public:
  CommandServer(uint32_t key, const clsdmcallbacks* callbacks, void* user)
      : key_(key), callbacks_(callbacks ? *callbacks : clsdmcallbacks{}), user_(user) {}
  CommandServer(const CommandServer&) = delete;
  ~CommandServer() {
    is_stopping_ = true;
    if (clscugblm* const block = block_) clscpost(block);
    if (thread_.joinable()) thread_.join();
  }

  /// Returns when clients can connect, or never will. Throws std::bad_alloc when there is no memory for it.
  void start() {
    thread_ = std::thread([this] {
      try {
        run();
      } catch (const std::exception&) {
        ready_.set_exception(std::current_exception());
      }
    });
    ready_.get_future().get();
  }

  /// Serves until it is stopped, or cannot.
  void run();

 private:
  void serve(clsccon* connection);
  void take_commands(Handle& handle, std::string_view message, const RequestSizes& sizes);
  bool is_allowed(const Connection& connection, const std::string& claimed_user) const;
  void drop_silent_clients();
  static void on_event(clsccon* connection, uint32_t event, clscugblm* block, void* server);

  struct Waiting {
    RequestSizes sizes;
    Deadline deadline;
  };

  const uint32_t key_;
  const clsdmcallbacks callbacks_;
  void* const user_;
  std::atomic<clscugblm*> block_{nullptr};
  std::atomic<bool> is_stopping_{false};
  clsdcid* log_ = nullptr;
  std::map<clsccon*, Waiting> waiting_;  // clients who sent their first message
  std::promise<void> ready_;
  std::thread thread_;
};

HandleTable<clsdmctx, CommandServer>& servers() { return HandleTable<clsdmctx, CommandServer>::only(); }

/// Throws WireError when the client cannot have it: whatever it asked for is over then.
void send(Handle& handle, std::string message, const char* what, std::chrono::seconds patience = kPatience) {
  Lock lock = handle.connection->block->lock();
  const uint32_t status =
      send_message(lock, handle, message.data(), uint32_t(message.size()), Deadline::after(patience));
  if (status != CLSC_DONE) throw WireError(format("Failed to send %s back to user [%d]", what, int(status)));
}

void CommandServer::run() {
  const CommandDaemon& daemon = *command_daemon(key_);
  const std::string address = command_address(daemon);
  clscctx* context = nullptr;
  clscugblm* block = nullptr;
  clsccon* listener = nullptr;
  uint32_t status = clscinit(nullptr, nullptr, &context, 2);
  // Without a thread of its own the block reads nothing while a callback runs: clients wait in the kernel.
  constexpr uint32_t kNoThread = 0x4;
  if (status == CLSC_DONE) status = clscugblmini(context, &block, kNoThread);
  const bool has_layer = status == CLSC_DONE;
  block_ = block;
  log_ = clsdcompreg("VOREL dynamic server thread  messaging", "clsdmt", 1024, 0, 0, 0);
  if (has_layer) status = clsclisten(block, address.c_str(), this, &listener, 0);
  if (status == CLSC_MEMORY) {
    if (context) clscterm(context);
    throw std::bad_alloc();
  }
  bool serves = status == CLSC_DONE;
  if (serves) {
    const auto listening = handles().find(listener)->connection;
    const Lock lock = listening->block->lock();
    listening->inbound.longest_message = kLongestCommands;
  }
  if (!has_layer) {
    QVX_TRACE(log_, 0, "Failed to initialize communication layer");
  } else if (!serves) {
    QVX_TRACE(log_, 0, "Fail to listen to %s", address.c_str());
  }
  const bool is_action = is_agent_action(key_);
  if (serves && daemon.process_file && !write_process_file(daemon.process_file) && is_action) {
    QVX_TRACE(log_, 0, "Failed to record pid for %s", daemon.name);
    serves = false;
  }
  ready_.set_value();
  while (serves && !is_stopping_) {
    constexpr uint32_t kLookAgain = 1000;  // for clients that fell silent
    status = waiting_.empty() ? clscselect(block, on_event, 0, 0, CLSC_SELECT_BLOCK)
                              : clscselect(block, on_event, kLookAgain, 0, 0);
    if (status != CLSC_DONE && status != CLSC_NO_EVENT && status != CLSC_TIMEOUT) {
      QVX_TRACE(log_, 0, "connection error [%d] by dynamic control message thread", int(status));
      std::this_thread::sleep_for(std::chrono::milliseconds(100));  // it may be for want of memory
    }
    drop_silent_clients();
  }
  if (is_action && !is_stopping_) {
    if (callbacks_.exit) callbacks_.exit("clsdms_thdmai", 13);
    std::_Exit(1);
  }
  block_ = nullptr;
  if (block) clscugblmterm(block);
  if (context) clscterm(context);
}

void CommandServer::drop_silent_clients() {
  for (auto next = waiting_.begin(); next != waiting_.end();) {
    const auto client = next++;
    if (!client->second.deadline.passed()) continue;
    clscdisc(client->first);
    waiting_.erase(client);
  }
}

void CommandServer::on_event(clsccon* connection, uint32_t event, clscugblm*, void* pointer) {
  auto* const server = static_cast<CommandServer*>(pointer);
  // A client may open further handles on its connection; one that nobody takes would be told for ever.
  if (event == CLSC_EVENT_CONNECTION || event == CLSC_EVENT_SHARED) {
    clsccon* client = nullptr;
    const uint32_t status = clscanswer(connection, server, &client, nullptr, nullptr, nullptr, 0, 0, 0);
    if (status != CLSC_DONE) {
      QVX_TRACE(server->log_, 0, "Failed [%d] to answer a connection requestion 0x%x", int(status),
                uint32_t(uintptr_t(connection)));
    }
  } else if (event == CLSC_EVENT_MESSAGE) {
    try {
      server->serve(connection);
    } catch (const std::exception&) {  // no memory, or the accounts cannot be read
      server->waiting_.erase(connection);
      clscdisc(connection);
    }
  }
}

/// One message of a client: sizes first, then the commands. Whoever sends something else is disconnected.
void CommandServer::serve(clsccon* connection) {
  const auto handle = handles().find(connection);
  if (!handle) return;
  Frame frame;
  uint32_t status;
  size_t ahead;
  {
    Lock lock = handle->connection->block->lock();
    status = receive_frame(lock, *handle, frame, Deadline::after(std::chrono::milliseconds(0)));
    ahead = handle->messages.size();
  }
  const auto known = waiting_.find(connection);
  const auto sizes = known == waiting_.end() ? std::nullopt : std::optional(known->second.sizes);
  if (sizes) waiting_.erase(known);
  try {
    if (status != CLSC_DONE) throw WireError("Remote client has been disconnected.");
    if (ahead > kMostAhead) throw WireError("Client sends without waiting for answers");
    const std::string_view message(frame.data(), frame.size());
    if (sizes) return take_commands(*handle, message, *sizes);
    waiting_.insert_or_assign(connection, Waiting{read_request(message), Deadline::after(kPatience)});
  } catch (const WireError& error) {
    QVX_TRACE(log_, status == CLSC_DONE ? 0 : 4, "%s", error.what());
    clscdisc(connection);
  }
}

/// The name that a request claims must be that of the account at the other end.
bool CommandServer::is_allowed(const Connection& connection, const std::string& claimed_user) const {
  if (!connection.peer_user || user_name(*connection.peer_user) != claimed_user) return false;
  if (*connection.peer_user == ::getuid()) return true;
  scls_meta_ctx context;
  slosError error;
  scls_user_id id;
  uint32_t answer = 0;
  scls_meta_ctx_init(&context, &error, 0);
  return scls_iddb_get_user_id_by_name(&context, &error, 0, claimed_user.c_str(), &id) == SCLS_SUCCESS &&
         scls_iddb_has_ha_privs(&context, &error, 0, &id, &answer) == SCLS_SUCCESS && answer != 0;
}

void CommandServer::take_commands(Handle& handle, std::string_view message, const RequestSizes& sizes) {
  constexpr const char *kMeta = "meta message", *kAck = "ack message";
  const CommandBatch batch = read_commands(message, sizes);
  if (!is_allowed(*handle.connection, batch.user)) {
    QVX_TRACE(log_, 0, "Unauthenticated incoming message");
    // Strangers must not keep the server waiting.
    return send(handle, reply_message({not_allowed, 0, 0}), kMeta, std::chrono::seconds(0));
  }
  const auto commands = parse_commands(batch.text);
  if (!commands) {
    QVX_TRACE(log_, 0, "Invalid syntax in the incoming message");
    return send(handle, reply_message({wrong_form, 0, 0}), kMeta);
  }
  CommandRunner runner(callbacks_, user_, key_, log_);
  runner.run(*commands);
  if (runner.has_checked()) {
    AgentAction& action = agent_action();
    const std::lock_guard lock(action.mutex);
    action.has_begun = true;
    action.changed.notify_all();
  }
  const auto count = uint32_t(runner.statuses().size()), size = uint32_t(runner.text().size());
  const std::string& data = runner.data();
  send(handle, reply_message({0, count, size}), kMeta);
  send(handle, results_message(runner.statuses(), runner.text()), kAck);
  send(handle, extra_size_message(data.size()), "meta message for extra check");
  if (!data.empty()) send(handle, extra_data_message(runner.data_index(), data), kAck);
  if (const auto& exit = runner.exit_value()) callbacks_.exit(exit->c_str(), uint32_t(exit->size()));
}

}  // namespace

clsdmctx* clsdms_init(void*, void*, void*, uint32_t daemon, uint32_t options, const clsdmcallbacks* callbacks,
                      void* user, int32_t* error) try {
  constexpr int32_t kCannotStart = -4;
  *error = 0;
  if (!command_daemon(daemon)) {
    *error = kCannotStart;
    return nullptr;
  }
  const auto server = std::make_shared<CommandServer>(daemon, callbacks, user);
  if (options & CLSDMS_IN_CALLER) {
    server->run();
    return servers().add(server);
  }
  if (is_agent_action(daemon)) {
    AgentAction& action = agent_action();
    const std::lock_guard lock(action.mutex);
    action.has_begun = false;
  }
  try {
    server->start();
  } catch (const std::system_error&) {
    *error = kCannotStart;
    return nullptr;
  }
  clsdcompreg("VOREL Dynamic server messaging", "clsdms", 1024, 0, 0, 0);
  if (is_agent_action(daemon)) {
    AgentAction& action = agent_action();
    std::unique_lock lock(action.mutex);
    action.changed.wait(lock, [&] { return action.has_begun; });
  }
  return servers().add(server);
} catch (const std::bad_alloc&) {
  *error = -1;
  return nullptr;
}

int32_t clsdms_term(clsdmctx* context) {
  servers().remove(context);
  return 0;
}

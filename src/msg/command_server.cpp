#include <atomic>
#include <cstdlib>
#include <memory>
#include <new>
#include <system_error>
#include <thread>

#include "diag/tracer.h"
#include "msg/agent_action.h"
#include "msg/command_clients.h"
#include "msg/listener.h"
#include "msg/process_file.h"
#include "platform/thread.h"
#include "platform/thread_id.h"
#include "qvx/clsc_select.h"
#include "qvx/clsc_server.h"

using namespace qvx;

namespace {

constexpr uint32_t kLongestCommands = 16 << 20;

/// Any user of the host may connect. This is enough for a request and to be told that it is refused.
constexpr uint32_t kLongestOfStrangers = 4096;
constexpr uint32_t kMostHandles = 16;
constexpr uint32_t kIntroductionSeconds = 10;
constexpr std::chrono::seconds kMessageLimit{30};

clsdcid* log_component() {
  return clsdcompreg("VOREL dynamic server thread  messaging", "clsdmt", 1024, 0, 0, 0);
}

/// A server's use of the message layer, and its log.
struct Layer {
  Layer() : log(log_component()), status(clscinit(nullptr, nullptr, &context, 2)) {
    if (!log) log = log_component();  // only the message layer has started the diagnostic service
  }
  Layer(const Layer&) = delete;
  ~Layer() {
    if (context) clscterm(context);
  }

  clsdcid* log;
  clscctx* context = nullptr;
  uint32_t status;
};

/// Its connections end with it.
struct Connections {
  Connections() = default;
  Connections(const Connections&) = delete;
  ~Connections() {
    if (block) clscugblmterm(block);
  }

  clscugblm* block = nullptr;
};

class CommandServer {
 public:
  CommandServer(uint32_t daemon, const clsdmcallbacks* callbacks, void* user)
      : daemon_(*command_daemon(daemon)),
        is_action_(is_agent_action(daemon)),
        callbacks_(callbacks ? *callbacks : clsdmcallbacks{}),
        log_(layer_.log),
        clients_({daemon, callbacks_, user, log_, is_stopping_}) {}
  CommandServer(const CommandServer&) = delete;
  ~CommandServer();

  /// Takes the daemon's port, from when on clients can connect. Says no when that fails.
  bool listen();

  /// Writes the daemon's process file. Says no when that fails and an agent needs it.
  bool record_process(uint32_t daemon) const;

  void serve();
  void serve_in_thread();

  /// Ends the server; when one of its callbacks asks for it, after that callback.
  static void stop(std::shared_ptr<CommandServer> server);

  bool is_action() const { return is_action_; }

  /// An agent's action cannot go on without its server.
  [[noreturn]] void end_action() const;

 private:
  const CommandDaemon& daemon_;
  const bool is_action_;
  const clsdmcallbacks callbacks_;
  const Layer layer_;
  clsdcid* const log_;
  std::atomic<bool> is_stopping_{false};
  CommandClients clients_;  // holds messages that the layer sends, so it outlives the connections
  Connections connections_;
  OwnedThread thread_;
  std::shared_ptr<CommandServer> itself_;  // when nobody else has it any more
};

HandleTable<clsdmctx, CommandServer>& servers() { return HandleTable<clsdmctx, CommandServer>::only(); }

CommandServer::~CommandServer() {
  is_stopping_ = true;
  if (!thread_.is_running()) return;
  clscpost(connections_.block);
  thread_.join();
}

bool CommandServer::listen() {
  // Without a thread of its own the block reads nothing while a callback runs: clients wait in the kernel.
  constexpr uint32_t kNoThread = 0x4;
  uint32_t status = layer_.status;
  if (status == CLSC_DONE) status = clscugblmini(layer_.context, &connections_.block, kNoThread);
  if (status == CLSC_MEMORY) throw std::bad_alloc();
  if (status != CLSC_DONE) {
    QVX_TRACE(log_, 0, "Failed to initialize communication layer");
    return false;
  }
  const std::string address = command_address(daemon_);
  clsccon* listener = nullptr;
  status =
      clsclistentimed(connections_.block, address.c_str(), &clients_, kIntroductionSeconds, &listener, 0);
  if (status == CLSC_MEMORY) throw std::bad_alloc();
  if (status != CLSC_DONE) {
    QVX_TRACE(log_, 0, "Fail to listen to %s", address.c_str());
    return false;
  }
  QVX_TRACE(log_, 0, "Listening to %s", address.c_str());
  const auto listening = listener_of(listener);
  const Lock lock = listening->block->lock();
  PeerTerms& terms = listening->terms;
  terms.message_limit = kMessageLimit;
  terms.longest_message = kLongestCommands;
  terms.longest_of_strangers = kLongestOfStrangers;
  terms.knows_accounts = true;
  terms.most_handles = kMostHandles;
  return true;
}

bool CommandServer::record_process(uint32_t daemon) const {
  if (!daemon_.process_file) return true;
  QVX_TRACE(log_, 0, "PID for the Process [%d], connkey %d ", int(process_id()), int(daemon));
  if (write_process_file(daemon_.process_file) || !is_action_) return true;
  QVX_TRACE(log_, 0, "Failed to record pid for %s", daemon_.name);
  return false;
}

void CommandServer::serve() {
  while (!is_stopping_) {
    constexpr uint32_t kLookAgain = 1000;
    const uint32_t status =
        clients_.need_looking_after()
            ? clscselect(connections_.block, CommandClients::on_event, kLookAgain, 0, 0)
            : clscselect(connections_.block, CommandClients::on_event, 0, 0, CLSC_SELECT_BLOCK);
    if (status != CLSC_DONE && status != CLSC_NO_EVENT && status != CLSC_TIMEOUT) {
      QVX_TRACE(log_, 0, "connection error [%d] by dynamic control message thread", int(status));
      std::this_thread::sleep_for(std::chrono::milliseconds(100));  // it may be for want of memory
    }
    clients_.look_after();
  }
  QVX_TRACE(log_, 0, "Terminating clsdm listening thread");
}

void CommandServer::serve_in_thread() {
  thread_.start([this] {
    serve();
    const auto last_owner = std::move(itself_);
  });
}

void CommandServer::stop(std::shared_ptr<CommandServer> server) {
  if (!server->thread_.is_current()) return;  // the destructor does it
  server->is_stopping_ = true;
  server->thread_.detach();
  CommandServer& self = *server;
  self.itself_ = std::move(server);
}

void CommandServer::end_action() const {
  QVX_TRACE(log_, 0, "Terminating process");
  if (callbacks_.exit) callbacks_.exit("clsdms_thdmai", 13);
  std::_Exit(1);
}

}  // namespace

clsdmctx* clsdms_init(void*, void*, void*, uint32_t daemon, uint32_t options, const clsdmcallbacks* callbacks,
                      void* user, int32_t* error) {
  constexpr int32_t kNoMemory = -1, kCannotStart = -4;
  *error = kCannotStart;
  if (!command_daemon(daemon)) return nullptr;
  try {
    const auto server = std::make_shared<CommandServer>(daemon, callbacks, user);
    if (server->is_action()) forget_first_check();
    if (!server->listen() || !server->record_process(daemon)) {
      if (server->is_action()) server->end_action();
      return nullptr;
    }
    if (options & CLSDMS_IN_CALLER) {
      server->serve();
    } else {
      server->serve_in_thread();
      clsdcompreg("VOREL Dynamic server messaging", "clsdms", 1024, 0, 0, 0);
      if (server->is_action()) wait_for_first_check();
    }
    clsdmctx* const number = servers().add(server);
    *error = 0;
    return number;
  } catch (const std::bad_alloc&) {
    *error = kNoMemory;
  } catch (const std::system_error&) {
  }
  return nullptr;
}

int32_t clsdms_term(clsdmctx* context) {
  if (auto server = servers().remove(context)) CommandServer::stop(std::move(server));
  return 0;
}

#pragma once

#include <memory>
#include <string>
#include <vector>

#include "msg/command_error.h"
#include "msg/command_messages.h"
#include "msg/connection.h"
#include "qvx/clsd.h"

namespace qvx {

/// A client of one daemon's command server. It connects for the first exchange and keeps the connection.
class CommandExchange {
 public:
  /// A failure, with the status of the message layer. The next exchange begins on a new connection.
  struct Failure {
    CommandError code;
    uint32_t status;
  };

  struct Step;

  /// `trace_offset` is added to the levels of routine traces.
  CommandExchange(const CommandDaemon& daemon, uint32_t trace_offset);
  CommandExchange(const CommandExchange&) = delete;
  ~CommandExchange();

  /// Starts the message layer; says whether that worked.
  bool open();

  /// Sends the commands and takes the message with their results, unless the server refuses: that is an
  /// answer too.
  std::string run(const std::vector<Command>& commands, Deadline deadline, Reply& reply);

  /// What a check came back with; it follows the results.
  std::string take_extra_data(Deadline deadline);

  const CommandDaemon& daemon() const { return daemon_; }
  const std::string& user() const { return user_; }
  clscugblm* block() const { return block_; }
  const std::string& address() const { return address_; }
  clsdcid* log() const { return log_; }
  uint32_t trace_offset() const { return trace_offset_; }

  /// How the daemon went away, once a select has seen it. Select callbacks get the exchange as user pointer.
  uint32_t end = CLSC_DONE;

 private:
  void connect_once(Deadline deadline);
  bool prove_user(Deadline deadline);
  std::string exchange(const std::string& request, const std::string& commands, Deadline deadline,
                       Reply& reply);
  bool is_usable() const;
  void send(std::string message, const Step& step, Deadline deadline);
  std::string receive(const Step& step, Deadline deadline);
  [[noreturn]] void fail(const Step& step, uint32_t status);
  void disconnect();

  const CommandDaemon& daemon_;
  const std::string address_, user_;
  const uint32_t trace_offset_;
  clsdcid* log_ = nullptr;
  clscctx* context_ = nullptr;
  clscugblm* block_ = nullptr;
  std::shared_ptr<Handle> connection_;
  bool has_proved_ = false;  ///< or tried to, on this connection
};

}  // namespace qvx

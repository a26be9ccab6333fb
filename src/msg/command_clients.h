#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "msg/command_messages.h"
#include "msg/complaints.h"
#include "msg/connection.h"
#include "msg/proof.h"

namespace qvx {

/// The clients of a command server, each at its own step of an exchange: none of them keeps the others
/// waiting. Used by the server's thread only.
class CommandClients {
 public:
  /// What the server is told of them.
  struct Service {
    uint32_t daemon;
    const clsdmcallbacks& callbacks;
    void* user;
    clsdcid* log;
    const std::atomic<bool>& is_stopping;  ///< from then on nothing is called back
  };

  explicit CommandClients(const Service& service) : service_(service), complaints_(service.log) {}

  /// For clscselect. The clients are the user pointer of the listener.
  static void on_event(clsccon* connection, uint32_t event, clscugblm* block, void* clients);

  /// Gives up clients who don't go on, and writes what was only counted of them.
  void look_after();
  bool need_looking_after() const {
    return !exchanges_.empty() || !proofs_.empty() || complaints_.are_counted();
  }

 private:
  /// What a client has to do next: to send the commands that it announced, or to read its answer.
  struct Exchange {
    std::optional<uid_t> user;
    Deadline deadline;
    std::optional<RequestSizes> announced;
    std::vector<std::string> answer = {};        ///< belongs to the message layer until it is sent
    size_t sent = 0;                             ///< so many of its messages
    std::optional<std::string> exit_value = {};  ///< of an exit command: carried out when the answer is sent
  };

  /// Whose commands these are.
  struct Sender {
    std::optional<uid_t> user() const { return account ? std::optional(account->number) : std::nullopt; }
    bool is_allowed() const { return account && account->is_privileged; }

    std::optional<Account> account;  ///< that made the socket, as the kernel says
    bool is_proved;                  ///< and it's also the one that uses it
  };

  template <class Step>
  void go_on(clsccon* connection, Step step);
  void take_part(clsccon* connection, uint32_t event);
  void welcome(clsccon* listener);
  void take_message(clsccon* connection);
  void take_proof(const std::shared_ptr<Handle>& handle, const Sender& sender, std::string_view message);
  std::vector<std::string> carry_out(const Sender& sender, const CommandBatch& batch,
                                     std::optional<std::string>& exit_value);
  void answer(clsccon* connection, Exchange& exchange, std::vector<std::string> messages);
  void note_sent(clsccon* connection);
  void give_up(clsccon* connection, const Exchange& exchange, uint32_t status);
  void drop(clsccon* connection);

  const Service service_;
  Complaints complaints_;
  std::map<clsccon*, Exchange> exchanges_;
  std::map<clsccon*, Proof> proofs_;  ///< under way
};

}  // namespace qvx

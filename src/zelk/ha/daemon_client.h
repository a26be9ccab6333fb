#pragma once

#include <mutex>
#include <string>
#include <thread>

#include "zelk/ha/daemon_dialogue.h"
#include "zelk/ha/daemon_link.h"
#include "zelk/ha/own_interfaces.h"

namespace qvx::zelk::ha {

/// The name service that asks the daemon of this host, with a thread for that. Bootstrap mode needs no
/// daemon: each name is this process's own, interfaces come from the machine, and the daemon is looked for
/// again and again.
class DaemonClient final : public NameService {
 public:
  DaemonClient(const Work& work, std::string host, User& user);
  ~DaemonClient() override;

  void publish(const std::string& port, Published answer) override;
  void resolve(const std::string& host, const std::string& port, Resolved answer) override;
  void carry_out(Errand errand) override;
  void close_copies() noexcept override { link_.close_copy(); }

 private:
  using Answer = std::function<void(const DaemonRecord& reply)>;

  /// How far the connection to the daemon has come.
  enum class Stage {
    kNone,
    kConnecting,
    kConnected,
    kIntroducing,
    kKnown,  ///< the daemon has heard who this is, and takes what needs no answer
    kLost,   ///< for ever
  };

  bool is_bootstrap() const noexcept { return user_.is_bootstrap(); }
  DaemonRecord own_record(DaemonRecord::Type type) const;
  void ask(const DaemonRecord& question, Answer answer);
  void tell(const DaemonRecord& record);
  void report(const Errand& errand);

  // The thread's
  void run() noexcept;
  void live();
  bool is_stopping();
  void work();
  void find_daemon();
  void introduce();
  void find_interfaces();
  void send_waiting();
  void send_news(std::list<DaemonRecord>& news);
  void handle(const DaemonLink::Event& event);
  void sent(const DaemonRecord& record, uint32_t code);
  void begin_anew();

  const Work work_;
  const std::string host_;
  User& user_;
  DaemonLink link_{work_};
  DaemonDialogue dialogue_{work_, user_};
  std::string cluster_;  ///< its id, in bootstrap mode
  InterfaceFinder finder_;
  DaemonDialogue::Questions unasked_;  ///< each until it is asked or answered, whatever fails
  Stage stage_ = Stage::kNone;
  bool was_introduced_ = false;  ///< once in the life of a process: later connections begin silently
  Deadline next_try_ = Deadline::after({}), next_look_ = Deadline::after({});

  std::mutex mutex_;
  DaemonDialogue::Questions questions_;  ///< new ones
  std::list<DaemonRecord> news_;         ///< for which no answer comes
  bool is_stopping_ = false, has_ended_ = false;

  const char* state_ = "zelkhaThreadStateDead";  ///< that the thread ends in
  std::thread thread_;                           ///< the last member: it uses all others
};

}  // namespace qvx::zelk::ha

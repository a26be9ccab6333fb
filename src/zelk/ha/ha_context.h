#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "platform/fork.h"
#include "zelk/ha/ha_endpoint.h"
#include "zelk/ha/name_service.h"
#include "zelk/ha/open_requests.h"

namespace qvx::zelk::ha {

/// The layer of a process: owns its threads, and stands between them and the callers' objects.
///
/// Its threads start with the first call that needs them ("registration"). Nobody waits for that with one of
/// the layer's locks, and the threads themselves never register.
class HaContext final : public Object, private WorkerOwner, private NameService::User {
 public:
  static constexpr const char* kName = "zelkhaContext";

  HaContext(std::shared_ptr<Context> context, const Site& site, Configuration configuration,
            uint32_t user_flags);

  const ObjectKind& kind() const override;
  std::string text() const override;
  void dump(Work& work, uint32_t dump_flags) override;
  std::shared_ptr<HaContext> shared() { return std::static_pointer_cast<HaContext>(shared_from_this()); }

  /// Starts the threads unless they run. An empty name: that of the configuration, or else a new one.
  void enroll(const Work& work, const std::string& name = {});

  /// Ends everything that belongs to the layer, orderly, and waits for that.
  void shut_down(Work& work);

  /// Whether its threads have ended, or never started, so that it can only be shut down.
  bool has_failed();

  /// For a layer that takes the place of this one.
  Configuration configuration_for_next() const;

  /// The names as packets and the daemon have room for them. Hosts and processes whose name is too long are
  /// refused.
  Destination fitted(const Work& work, Destination whose) const;

  // What stands behind the public calls.
  std::shared_ptr<HaEndpoint> make_endpoint(Work& work, const Site& site, HaOwner owner, uint32_t flags);
  std::string resolve(const Work& work, const std::string& peer_host, const std::string& port);
  void monitor(const Work& work, const std::string& peer_host, const std::string& name);
  Configuration configuration() const override;
  bool is_bootstrap() const noexcept override;
  void set_attribute(const Work& work, const std::string& name, const std::string& value);

  // For the endpoints. What the threads can't do any more is refused.

  /// Hands a request to the worker. `asker` is told its end.
  void submit(const Work& work, Request request, const OpenRequests::Asker& asker);
  void submit(const Work& work, Request request);

  /// The same, and waits for the end. Answers its code.
  uint32_t submit_and_wait(const Work& work, Request request);

  /// Asks the name service something, and waits. `name`: where a name in the answer goes.
  using Question = std::function<void(NameService& names, const NameService::Resolved& answer)>;
  uint32_t ask(const Work& work, const Question& question, std::string* name = nullptr);

  /// Has the worker close what nobody knows any more.
  void abandon(EndpointId endpoint) noexcept;

  const std::string host;
  Members members;

 private:
  enum Stage { kNew, kStarting, kRunning, kFailed, kLeftToParent, kEnding, kEnded };

  bool end(Work& work, uint32_t destroy_flags) override;
  void start(const Work& work, const std::string& name);
  void set_stage(Stage stage);
  void settle_after_fork();
  NameService* leave_threads_to_parent();
  bool is_running();
  Worker* worker();  ///< once it has run; null in a forked process
  void pass_on_configuration();
  const Worker* started_worker() const { return stage_ >= kRunning ? worker_.get() : nullptr; }
  uint32_t flags_word() const;

  [[noreturn]] void refuse_as_ended(const Work& work, RequestId request = 0, uint32_t type = 0) const;
  // `thread`: how traces call the one that works on a request.
  template <class Start>
  void start_request(const Work& work, const char* thread, const OpenRequests::Asker& asker,
                     const Start& start);
  template <class Start>
  uint32_t wait(const Work& work, const char* thread, const Start& start, std::string* name = nullptr);
  void finish(const char* thread, RequestId request, const OpenRequests::Asker& asker, uint32_t code,
              const std::string& name = {});

  // The worker's
  void take(const Event& event) override;
  void carry_out(const Errand& errand) override;
  EndpointId accept(EndpointId listener) override;
  void worker_ended() override;
  void offer(Work& work, HaEndpoint* listener, const Event& event);
  void run_errands();

  // The name service's
  bool post(Worker::Job job) override { return worker_->post(std::move(job)); }
  void daemon_lost() noexcept override;

  const uint32_t user_flags_;
  std::atomic<bool> is_daemon_lost_ = false;

  // Guarded by the layer's lock.
  Configuration configuration_;
  bool has_made_name_ = false;  ///< since the configuration had none
  Gathering gathering_;

  std::atomic<uint32_t> process_ = fork_depth();  ///< that the threads belong to
  std::mutex stage_mutex_;
  std::condition_variable stage_changed_;
  std::atomic<Stage> stage_ = kNew;

  OpenRequests open_;
  std::unique_ptr<Worker> worker_;  ///< once started, as long as this lives

  // The worker thread's, but for the start and the end.
  std::unique_ptr<NameService> names_;
  std::deque<Errand> errands_;  ///< for a name service that is being made
  std::atomic<bool> has_names_ = false;
};

}  // namespace qvx::zelk::ha

#pragma once

#include <atomic>
#include <deque>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "diag/components.h"
#include "diag/outputs.h"
#include "diag/trace_buffers.h"
#include "platform/fork.h"
#include "qvx/clsd_service.h"

namespace qvx {

/// The diagnostic service of the process. It is made once and never destroyed, so that any thread may log at
/// any time. Starts and stops take its lock; log calls never do.
class Service {
 public:
  struct Start {
    clsdconfigfn configure = nullptr;
    void* context = nullptr;
    const clsdusrcbk* callbacks = nullptr;
    uint32_t flags = 0;
    uint32_t value = 0;
  };

  Service();
  /// The service of the process, or of the calling thread where each has its own.
  static Service& current();
  /// The same if it was made already, else null.
  static Service* made();

  /// Makes this the service of the calling thread, which works for it.
  void adopt_thread();

  /// The service when the calling thread may use it: null while it is stopped and, for other threads, while
  /// it is being configured or stopped.
  static Service* running();

  /// The same for a thread that is in a file function of the caller, which must not log.
  static Service* existing();

  /// The service, if it has components: it is running, or was started and found no output. Then others go by
  /// the levels of their components all the same.
  static Service* with_components();

  /// Whether the calling thread makes the settings of a first start now.
  static bool in_settings();

  /// As clsdinitx and clsdtermx.
  int32_t start(const Start& start, std::string_view user, uint32_t& status);
  void stop(std::string_view user);

  /// Calls a function of the caller. In its first call it may make static objects: forks wait for that, and
  /// exit() has what waits written before it destroys them.
  template <class Function, class... Arguments>
  static auto call(Function* function, Arguments... arguments) {
    const auto address = reinterpret_cast<const void*>(function);
    if (was_called(address)) return function(arguments...);
    const NoFork no_fork(ForeignCode::caller);
    const auto result = function(arguments...);
    note_first_call(address);
    return result;
  }

  // For exit(). A thread that hangs is waited for once, in the first of these calls.

  /// Has the thread write what waits, and go on.
  void write_rest();
  /// Ends the thread that writes, and settles what is unfinished. Lines are written directly from now on.
  void prepare_exit();

  /// As clsdfinalize.
  void stop_for_all(bool name_all);

  void set_process_name(std::string_view name);
  std::string process_name() const;
  void read_settings(const std::string& path);

  /// A setting could not be made for want of memory: the start fails.
  void lose_setting() { lost_setting_ = true; }

  Outputs& outputs() { return *outputs_.load(std::memory_order_acquire); }

  Components components;
  TraceBuffers traces;

 private:
  enum State { stopped, settings, stopping, started };

  static bool was_called(const void* function);
  static void note_first_call(const void* function);

  int32_t start_run(const Start& start, uint32_t& status);
  int32_t configure(const Start& start);
  std::vector<std::string> last_words(bool name_all);
  void end_run(std::chrono::milliseconds limit, const std::vector<std::string>& last_words = {});

  std::recursive_mutex life_;
  uint32_t uses_ = 0;
  std::deque<std::string> users_;  // newest first; a use may be ended under another name
  std::atomic<State> state_{stopped};
  std::atomic<bool> found_no_output_{false};  // when it was started, so it is stopped
  uint32_t waiting_lines_ = 0;                // how many may wait for the writer
  bool lost_setting_ = false;

  mutable std::mutex name_mutex_;
  std::string process_name_;

  std::deque<Outputs> all_outputs_;  // more than one only after a writer thread hung
  std::atomic<Outputs*> outputs_;
};

}  // namespace qvx

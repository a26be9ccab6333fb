#pragma once

#include <atomic>
#include <deque>
#include <mutex>
#include <string>
#include <string_view>

#include "diag/components.h"
#include "diag/outputs.h"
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

  /// The service when the calling thread may use it: null while it is stopped and, for other threads, while
  /// it is being configured.
  static Service* running();

  static Service& current();

  int32_t start(const Start& start, std::string_view user, uint32_t& status);
  void stop(std::string_view user);

  /// The name that the process gave itself, or an empty text.
  std::string process_name() const;

  Components components;
  Outputs outputs;

 private:
  enum State { stopped, settings, started };

  int32_t configure(const Start& start);

  mutable std::mutex name_mutex_;
  std::string process_name_;
  std::recursive_mutex life_;
  std::deque<std::string> users_;  // newest first
  std::atomic<State> state_{stopped};
};

}  // namespace qvx

#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <string_view>

#include "qvx/clsd_service.h"

namespace qvx {

/// Where log lines, trace texts and alerts go: functions of the caller or files.
class Outputs {
 public:
  Outputs();

  /// Forgets the last run.
  void reset(const clsdusrcbk* callbacks, uint32_t flags);

  bool shows_threads() const { return !(flags_.load(std::memory_order_relaxed) & CLSD_INIT_NO_THREAD_ID); }

  /// 0 when log lines have somewhere to go, else the result of the log call.
  int32_t refuses_log();

  /// Takes one line of `length` bytes; the byte after it may be changed.
  void write_log(char* line, size_t length);

  /// As the function of the same name in diag/alerts.h, for a running service.
  int32_t alerts_have_place();
  void write_alert(std::string_view alert);

  /// CLSD_STATUS_... of the outputs that the caller asked for and that have no place.
  uint32_t missing() const;

 private:
  void set_callbacks(const clsdusrcbk& callbacks);

  std::atomic<uint32_t> flags_{0};
  std::atomic<const clsdusrcbk*> callbacks_;  // never null
  std::deque<clsdusrcbk> kept_callbacks_;     // of all runs: a late log call may still look at its own
};

}  // namespace qvx

#pragma once

#include "qvx/clscb.h"
#include "qvx/clsd_component.h"

namespace qvx {

/// Where a monitor's trace lines go: to its caller's trace writer, or to the log of this program.
class MonitorTrace {
 public:
  explicit MonitorTrace(const clscb* callbacks);
  MonitorTrace(const MonitorTrace&) = delete;
  ~MonitorTrace();

  void write(uint32_t level, const char* format, ...) const QVX_PRINTF(3, 4);

 private:
  clscb callbacks_{};
  bool has_log_ = false;
  clsdcid* component_ = nullptr;
};

}  // namespace qvx

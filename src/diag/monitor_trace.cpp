#include "diag/monitor_trace.h"

#include <cerrno>
#include <cstdarg>
#include <cstdio>

#include "diag/line_prefix.h"
#include "qvx/clscfp.h"
#include "qvx/clsd.h"

namespace qvx {

MonitorTrace::MonitorTrace(const clscb* callbacks) {
  if (callbacks && callbacks->tracef) callbacks_ = *callbacks;
  const char* const program = program_invocation_short_name;
  const int32_t result = clscfpinit(program ? program : "clslg", nullptr, nullptr, nullptr, 0, 1, nullptr);
  has_log_ = result >= 0 && result <= 2;
  if (!has_log_) {
    write(2, "clscfpinit failed with %d", int(result));
    return;
  }
  component_ = clsdcompreg("Last Gasp", "CLSLG", 1024, 0, 0, 0);
  if (!component_) write(2, "failed to initialize CLSLG CLSD component");
}

MonitorTrace::~MonitorTrace() {
  if (component_) clsdcompunreg(component_);
  if (has_log_) clscfpterm(nullptr);
}

void MonitorTrace::write(uint32_t level, const char* format, ...) const {
  char text[1024];  // memory may be what is missing
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  if (callbacks_.tracef) {
    callbacks_.tracef(callbacks_.tracectx, component_, level, "%s", text);
  } else if (component_) {
    clsdprintft(component_, 0, " %s", text);
  } else {
    print_stamped(text);
  }
}

}  // namespace qvx

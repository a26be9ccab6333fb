#include "diag/monitor_trace.h"

#include <cerrno>
#include <cstdarg>

#include "diag/line_prefix.h"
#include "platform/text.h"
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
  va_list arguments;
  va_start(arguments, format);
  const std::string text = vformat(format, arguments).substr(0, 1023);
  va_end(arguments);
  if (callbacks_.tracef) {
    callbacks_.tracef(callbacks_.tracectx, component_, level, "%s", text.c_str());
  } else if (component_) {
    clsdprintft(component_, 0, " %s", text.c_str());
  } else {
    print_stamped(text);
  }
}

}  // namespace qvx

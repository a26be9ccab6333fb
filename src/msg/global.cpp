#include "msg/global.h"

#include <mutex>

#include "msg/trace.h"
#include "platform/environment.h"
#include "platform/text.h"
#include "qvx/clsd_service.h"
#include "qvx/clsg.h"

namespace qvx {

Tracer& message_tracer() {
  static auto& tracer = *new Tracer;
  return tracer;
}

namespace {

constinit std::mutex life;
uint32_t users = 0;

/// A caller's writer, kept for as long as the process: another thread may still trace while the last context
/// ends.
struct CallersWriter {
  clsctracefn write;
  void* argument;

  bool operator==(const CallersWriter&) const = default;
};

void write_to_caller(void* context, uint32_t, const char* text) {
  const auto& writer = *static_cast<const CallersWriter*>(context);
  writer.write(writer.argument, "%s", text);
}

}  // namespace

uint32_t open_message_global(clsctracefn trace, void* argument) {
  const std::lock_guard lock(life);
  if (users++ > 0) return CLSC_DONE;
  clsgInit();
  Tracer& tracer = message_tracer();
  const CallersWriter writer = {trace, argument};
  const bool is_known = tracer.writer && *static_cast<CallersWriter*>(tracer.context) == writer;
  if (trace && !is_known) {
    tracer.context = new CallersWriter(writer);
    tracer.writer = write_to_caller;
  }
  const auto level = env("CLSC_TRACE_LVL", 9);
  tracer.level = level ? to_number<uint16_t>(*level).value_or(0) : 0;
  return CLSC_DONE;
}

void close_message_global() {
  const std::lock_guard lock(life);
  if (--users == 0) clsgTerm();
}

}  // namespace qvx

/*
 * Formats printf-style texts in buffers on the stack and passes them to the callback of a context,
 * or to a process-wide channel when there is no context. A context is looked up with find() for
 * each text, and the text is dropped if the lookup or the callback is missing. The shared state is
 * one level for the whole process and one traced context per thread, which MessageLayerTraces sets
 * and puts back.
 */
#include "resapi/trace.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <utility>

#include "qvx/clsd.h"
#include "qvx/clsu_debug.h"
#include "resapi/context.h"

namespace qvx::resapi {
namespace {

std::atomic<int32_t> process_level = -1;

// Traces need no memory: texts are formatted in place and cut where they must be. The results are lengths.

QVX_PRINTF(3, 0) size_t print(char* out, size_t size, const char* format, va_list arguments) {
  // vsnprintf returns the length the uncut text would have had, or a negative number on failure.
  // With a size of 512, a result of 700 becomes 511 and -1 becomes 0. The size must be at least 1.
  return size_t(std::clamp<int>(std::vsnprintf(out, size, format, arguments), 0, int(size) - 1));
}

QVX_PRINTF(3, 4) size_t print(char* out, size_t size, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const size_t length = print(out, size, format, arguments);
  va_end(arguments);
  return length;
}

QVX_PRINTF(2, 0) int hand_over(const clsvorel_ctx* context, const char* format, va_list arguments) {
  const Context* inside = find(context);
  if (!inside || !inside->callback) return 0;
  char text[512];
  const size_t length = print(text, sizeof text, format, arguments);
  return inside->callback(inside->argument, text, length);
}

thread_local const clsvorel_ctx* traced_context = nullptr;

}  // namespace

void set_process_debug_level(int32_t level) { process_level = level; }

bool wants_trace(const clsvorel_ctx* context, int32_t level) {
  if (!context) return level <= process_level.load(std::memory_order_relaxed);
  const Context* inside = find(context);
  return inside && inside->callback && level <= inside->debug_level;
}

void clsvorelTrace(const clsvorel_ctx* context, const char* unit, int line, int32_t level, const char* format,
                   ...) {
  if (!wants_trace(context, level)) return;
  va_list arguments;
  va_start(arguments, format);
  // Both buffers have the same size, so the prefix added below can push the end of a long message
  // out of the final text.
  char message[1024];
  print(message, sizeof message, format, arguments);
  va_end(arguments);

  char text[1024];
  const size_t length = print(text, sizeof text, "%s [File:%s] [Line:%d] [Level:%d] %s", "CLSVOREL DEBUG",
                              unit, line, int(level), message);
  if (context) {
    const Context* inside = find(context);
    // The pointer and the callback need no test here: wants_trace() has checked both for this
    // context.
    inside->callback(inside->argument, text, length);
  } else {
    int always = 1;
    clsuslztrace(&always, "%s", text);
  }
}

void clsvorelDebugMsg(const clsvorel_ctx* context, const char* format, ...) {
  const Context* inside = find(context);
  // Level 0 silences this function, while clsvorelMsgPrintf calls the callback at whatever level
  // is set.
  if (!inside || inside->debug_level == 0) return;
  va_list arguments;
  va_start(arguments, format);
  hand_over(context, format, arguments);
  va_end(arguments);
}

int clsvorelMsgPrintf(const clsvorel_ctx* context, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = hand_over(context, format, arguments);
  va_end(arguments);
  return result;
}

// Scopes can nest, as each one remembers the context it replaced. They must end in reverse order
// and on the thread that began them, or a wrong context is put back.
MessageLayerTraces::MessageLayerTraces(const clsvorel_ctx* context)
    : outer_(std::exchange(traced_context, context)) {}
MessageLayerTraces::~MessageLayerTraces() { traced_context = outer_; }

void MessageLayerTraces::write(void*, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  if (traced_context) {
    hand_over(traced_context, format, arguments);
  } else {
    char text[512];
    print(text, sizeof text, format, arguments);
    clsdprintf(nullptr, 0, "%s", text);
  }
  va_end(arguments);
}

}  // namespace qvx::resapi

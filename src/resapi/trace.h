#pragma once

#include <cstdint>

#include "qvx/clsvorel.h"

namespace qvx::resapi {

/// Whether lines of that level are printed: through the context's callback or, without a context, to standard
/// output.
bool wants_trace(const clsvorel_ctx* context, int32_t level);

void clsvorelTrace(const clsvorel_ctx* context, const char* unit, int line, int32_t level, const char* format,
                   ...) QVX_PRINTF(5, 6);

/// Hands a text to the context's callback, if there is a debug level.
void clsvorelDebugMsg(const clsvorel_ctx* context, const char* format, ...) QVX_PRINTF(2, 3);

/// Hands a text to the context's callback and returns what that returns; 0 without one.
int clsvorelMsgPrintf(const clsvorel_ctx* context, const char* format, ...) QVX_PRINTF(2, 3);

/// While it lives, this thread's traces of the message layer go to the context's callback. The layer has one
/// trace function for the whole process, which may outlive every context.
class MessageLayerTraces {
 public:
  explicit MessageLayerTraces(const clsvorel_ctx* context);
  MessageLayerTraces(const MessageLayerTraces&) = delete;
  ~MessageLayerTraces();

  /// For clscinit. Lines that belong to no context go to the diagnostic service.
  static void write(void* unused, const char* format, ...) QVX_PRINTF(2, 3);

 private:
  const clsvorel_ctx* outer_;
};

/// The level of traces that are made without a context; -1 prints none.
void set_process_debug_level(int32_t level);

}  // namespace qvx::resapi

/// Traces a line of the including file, which names its source unit in `kUnit`. Levels: 1 failures, 2 notable
/// decisions, 3 calls.
#define VOREL_TRACE(context, level, ...)                                         \
  do {                                                                           \
    const clsvorel_ctx* const traced = (context);                                \
    if (::qvx::resapi::wants_trace(traced, level))                               \
      ::qvx::resapi::clsvorelTrace(traced, kUnit, __LINE__, level, __VA_ARGS__); \
  } while (0)

/// Stands at the start of an exported function.
#define VOREL_TRACE_CALL(context) VOREL_TRACE(context, 3, "In %s", __func__)

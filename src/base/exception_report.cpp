/*
 * Carries the layer's trace and log lines to the caller's writers and ends the process on a panic.
 * Lines are formatted here and handed over as finished text. report_unhandled adds the thread's
 * error stack to its reason and ends in clskGoPanic, which tells the panic callback, logs the text
 * with a stack dump and aborts.
 */
#include "base/exception_report.h"

#include <execinfo.h>

#include <array>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <utility>

#include "platform/last_lines.h"
#include "platform/text.h"

namespace qvx {
namespace {

constexpr size_t kMostStackDump = 32768;

QVX_PRINTF(1, 0) std::string prefixed(const char* format, va_list arguments) noexcept {
  std::string text = "CLSK: " + vformat(format, arguments);
  // Leaves room for a terminating zero within kMostText.
  if (text.size() >= kMostText) text.resize(kMostText - 1);
  return text;
}

// The context keeps callbacks as plain pointers, so they get their type back here. Null means that
// nobody asked.
void tell(void* callback, void* argument, const char* text, const char* where, const char* location) {
  if (callback) reinterpret_cast<clskReport>(callback)(argument, text, where, location);
}

}  // namespace

void clskTrace(const clskCtx& context, uint32_t level, const char* format, ...) {
  // Tested before formatting, so a line that nobody wants costs little.
  if (level > context.trace_level) return;
  va_list arguments;
  va_start(arguments, format);
  const std::string text = prefixed(format, arguments);
  va_end(arguments);
  clskTraceLine(context, level, text);
}

void clskTraceLine(const clskCtx& context, uint32_t level, const std::string& text) {
  const clscb& callbacks = context.callbacks;
  if (level > context.trace_level || !callbacks.tracef) return;
  // The text goes in as an argument, because a percent sign in it would otherwise be read as a
  // format.
  callbacks.tracef(callbacks.tracectx, context.user_pointer, level, "%s", text.c_str());
}

void clskLog(const clskCtx& context, const char* format, ...) {
  if (!context.callbacks.logf) return;
  va_list arguments;
  va_start(arguments, format);
  const std::string text = prefixed(format, arguments);
  va_end(arguments);
  context.callbacks.logf(context.callbacks.logctx, "%s", text.c_str());
}

void report_unhandled(const char* reason, const char* module, const char* location) noexcept {
  const clskCtx& context = clskGetCtx();
  // The callback cannot save the process: when it returns, the panic follows.
  tell(context.unhandled_callback, context.unhandled_argument, reason, module, location);
  const clskThr& thread = current_thread();
  std::array<char, kMostText> errors;
  clskbem(thread.errors, 0, errors.data(), errors.size());
  const std::string text =
      format("UNHANDLED exception, %s (thread-usrp %p):\n%s", reason, thread.user_pointer, errors.data());
  clskGoPanic(text.c_str(), module, location);
}

std::string clskStackDump() noexcept {
  std::array<void*, 128> calls;
  const int count = ::backtrace(calls.data(), int(calls.size()));
  // backtrace_symbols gives one block for all lines, so a single free releases them. Without
  // memory it gives null and the dump is empty.
  const std::unique_ptr<char*, decltype(&std::free)> lines(::backtrace_symbols(calls.data(), count),
                                                           std::free);
  std::string text;
  for (int i = 0; lines && i < count; ++i) text.append(lines.get()[i]).append("\n");
  if (text.size() >= kMostStackDump) text.resize(kMostStackDump - 1);
  return text;
}

}  // namespace qvx

using namespace qvx;

void clskGoPanic(const char* text, const char* function, const char* location) {
  static thread_local bool panicking = false;
  // The flag belongs to the thread and is never reset. A panic raised by a callback or log writer
  // below aborts at once instead of going round for ever.
  if (std::exchange(panicking, true)) abort_process();  // what reports the panic has panicked itself

  // clskGetCtx would itself panic without a context. Then the text goes to stderr.
  if (const clskCtx* context = find_context()) {
    tell(context->panic_callback, context->panic_argument, text, function, location);
    clskLog(*context, "PANIC: %s at %s loc %s\n", text, function, location);
    clskLog(*context, "Thread Stack:\n%s\n", clskStackDump().c_str());
  } else {
    std::fprintf(stderr, "CLSK PANIC: %s at %s loc %s\n", text, function, location);
  }
  std::fflush(nullptr);
  abort_process();
}

/*
 * Writes plain or formatted text to the standard streams and formatted text to a system log. The
 * functions for the streams all end in write_stream, which flushes after each write, so a text
 * doesn't linger in the buffer of the C library. The one for the log opens and closes it on each
 * call.
 */
#include "diag/standard_streams.h"

#include <algorithm>
#include <csignal>
#include <optional>

#include "platform/thread.h"
#include "qvx/clsd.h"
#include "qvx/sclsemlog.h"

namespace qvx {
namespace {

int32_t write_stream(std::FILE* stream, std::string_view text) {
  std::optional<NoSignalOfFailure> no_signal;
  if (stream == stderr) no_signal.emplace(SIGPIPE);  // nobody may read the complaints any more
  // A short write and a failed flush count alike, so -2 may also mean that a part of the text went
  // out.
  const bool written =
      std::fwrite(text.data(), 1, text.size(), stream) == text.size() && std::fflush(stream) == 0;
  return written ? int32_t(text.size()) : -2;
}

}  // namespace

int32_t write_standard_output(std::string_view text) { return write_stream(stdout, text); }
int32_t write_standard_error(std::string_view text) { return write_stream(stderr, text); }

int32_t write_formatted(std::FILE* stream, const char* format, va_list arguments) {
  char text[1024];
  const int length = std::vsnprintf(text, sizeof text, format, arguments);
  // vsnprintf returns the length of the uncut text: for 2000 bytes the minimum is 1023, which is
  // what the array holds without its terminator.
  return length < 0 ? -2 : write_stream(stream, {text, std::min(size_t(length), sizeof text - 1)});
}

}  // namespace qvx

int32_t clsdsout(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int32_t result = qvx::write_formatted(stdout, format, arguments);
  va_end(arguments);
  return result;
}

int32_t clsdserr(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int32_t result = qvx::write_formatted(stderr, format, arguments);
  va_end(arguments);
  return result;
}

int32_t clsdslog(const char* format, ...) {
  slosError error;
  sclsemlog* const log = sclsemlog_open(&error, "CLSD", 4, 2);
  if (!log) return -1;
  va_list arguments;
  va_start(arguments, format);
  const int32_t result = sclsemlog_logVA(log, &error, 0, format, arguments);
  va_end(arguments);
  sclsemlog_close(log, &error);
  return result;
}

/*
 * Small services for tools: a line for the diagnostic service's own output, thread ID, date stamp,
 * sleep, raw writes and file modes. They keep no state between calls; only clsdcwe needs a running
 * service and does nothing without one.
 */
#include <algorithm>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <thread>

#include "base/assertion.h"
#include "diag/line_prefix.h"
#include "diag/service.h"
#include "diag/standard_streams.h"
#include "platform/thread_id.h"
#include "qvx/clsd_tools.h"

using namespace qvx;

void clsdcwe(const char* format, ...) {
  Service* const service = Service::running();
  if (!service) return;
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  // A text of 1023 bytes still fits; from 1024 on, a fixed message replaces it instead of a cut
  // line.
  const bool fits = length >= 0 && size_t(length) < sizeof text;
  service->outputs().write_own_line(fits ? text : "Error: clsdcwe buffer overflown");
}

uint32_t sclsdGetThreadId(void) { return uint32_t(thread_id()); }

void sclsdGetDateStamp(char* buffer, size_t size) {
  if (size < kStampLength + 2) {
    assertion_failed("date_buffer_size >= sizeof(\"0000-00-00 00:00:00.000: \") + 1", "clsdc", 311);
  }
  *put_stamp(buffer) = '\0';
}

void sclsdSleepMs(uint32_t milliseconds) {
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

int32_t sclsdStdWrite(uint32_t stream, const char* text, uint32_t length) {
  if (stream == 1) return write_standard_output({text, length});
  // Another stream number writes nothing and returns 0, the same as an empty text.
  return stream == 2 ? write_standard_error({text, length}) : 0;
}

// Only the lowest three bits of each part count: 7, 5 and 0 give 448 + 40 + 0 = 488, which is 0750
// in octal. The path and the error are not used.
int32_t sclsdFilePerm(const char*, uint16_t owner, uint16_t group, uint16_t others, uint32_t* mode,
                      uint32_t* flags, slosError*) {
  *mode = uint32_t((owner & 7) << 6 | (group & 7) << 3 | (others & 7));
  if (flags) *flags = 0;
  return 0;
}

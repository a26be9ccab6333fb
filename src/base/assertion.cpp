/*
 * Prints the reason to standard error, flushes all output streams because an abort would lose what
 * they still hold, and ends the process; want of memory takes the same path.
 */
#include "base/assertion.h"

#include <cstdio>

#include "platform/last_lines.h"

namespace qvx {

void assertion_failed(const char* expression, const char* source, int line) {
  std::fprintf(stderr, "%s:%d: Assertion `%s' failed.\n", source, line, expression);
  std::fflush(nullptr);
  abort_process();
}

void out_of_memory(const char* function) {
  std::fprintf(stderr, "%s: failed to allocate memory.\n", function);
  assertion_failed("0", "clsu", __LINE__);
}

}  // namespace qvx

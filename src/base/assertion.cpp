#include "base/assertion.h"

#include <cstdio>
#include <cstdlib>

namespace qvx {

void assertion_failed(const char* expression, const char* source, int line) {
  std::fprintf(stderr, "%s:%d: Assertion `%s' failed.\n", source, line, expression);
  std::fflush(nullptr);
  std::abort();
}

void out_of_memory(const char* function) {
  std::fprintf(stderr, "%s: failed to allocate memory.\n", function);
  assertion_failed("0", "clsu", __LINE__);
}

}  // namespace qvx

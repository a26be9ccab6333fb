#include "base/assertion.h"

#include <cstdio>
#include <cstdlib>

namespace qvx {

void assertion_failed(const char* expression, const char* source, int line) {
  std::fprintf(stderr, "%s:%d: Assertion `%s' failed.\n", source, line, expression);
  std::fflush(nullptr);
  std::abort();
}

}  // namespace qvx

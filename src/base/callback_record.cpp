#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "qvx/clscb.h"

namespace {

void* clskgcbDefaultAlloc(void*, size_t size) { return std::malloc(size); }

void clskgcbDefaultFree(void*, void* memory) { std::free(memory); }

QVX_PRINTF(2, 3) void clskgcbDefaultLog(void*, const char* format, ...) {
  std::fputs("LOG> ", stdout);
  va_list arguments;
  va_start(arguments, format);
  std::vprintf(format, arguments);
  va_end(arguments);
}

QVX_PRINTF(4, 5) void clskgcbDefaultTrace(void*, void*, uint32_t, const char* format, ...) {
  std::fputs("TRACE> ", stdout);
  va_list arguments;
  va_start(arguments, format);
  std::vprintf(format, arguments);
  va_end(arguments);
}

constexpr clscb kDefaultRecord{.magic1 = 0xfa3b8654,
                               .magic2 = 0xc3def950,
                               .version = 0,
                               .memctx = nullptr,
                               .allocf = clskgcbDefaultAlloc,
                               .freef = clskgcbDefaultFree,
                               .logf = clskgcbDefaultLog,
                               .logctx = nullptr,
                               .tracef = clskgcbDefaultTrace,
                               .tracectx = nullptr,
                               .reserved = {}};

}  // namespace

static_assert(sizeof(clscb) == 15 * 8);

uint32_t clscbinit(clscb* record, const uint32_t tags[2]) {
  *record = {};
  record->magic1 = tags[0];
  record->magic2 = tags[1];
  return record->magic1;
}

const clscb* clskgcbGetDefaultCallbacks() { return &kDefaultRecord; }

/*
 * Supplies the callback record that stands in when a caller brings none: memory from malloc and
 * free, log and trace lines to standard output through one shared print helper. The record is a
 * constant with static lifetime, so the pointer handed out stays valid.
 */
#include <cstdarg>
#include <cstdlib>
#include <new>

#include "base/console.h"
#include "platform/text.h"
#include "qvx/clscb.h"

namespace {

// Formatting allocates, and the callers run behind plain function pointers, so a failed allocation
// stops here and their va_end still runs.
QVX_PRINTF(2, 0) void print(const char* mark, const char* format, va_list arguments) try {
  qvx::print_line(mark, qvx::vformat(format, arguments));
} catch (const std::bad_alloc&) {  // only the line is lost
}

void* clskgcbDefaultAlloc(void*, size_t size) { return std::malloc(size); }

void clskgcbDefaultFree(void*, void* memory) { std::free(memory); }

QVX_PRINTF(2, 3) void clskgcbDefaultLog(void*, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  print("LOG> ", format, arguments);
  va_end(arguments);
}

QVX_PRINTF(4, 5) void clskgcbDefaultTrace(void*, void*, uint32_t, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  print("TRACE> ", format, arguments);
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

// Holds the record at 120 bytes, so a change of its size stops the build.
static_assert(sizeof(clscb) == 15 * 8);

// The reset has to come before the tags, or it would wipe them.
uint32_t clscbinit(clscb* record, const uint32_t tags[2]) {
  *record = {};
  record->magic1 = tags[0];
  record->magic2 = tags[1];
  return record->magic1;
}

const clscb* clskgcbGetDefaultCallbacks() { return &kDefaultRecord; }

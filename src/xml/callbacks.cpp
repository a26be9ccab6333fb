/*
 * Routes memory, log and trace requests to the callbacks that the caller supplies in clscb.
 * Messages are formatted here in a stack buffer and handed over as one finished text; the error
 * dumps build on the trace call. A missing log or trace callback drops the message, while allocf
 * and freef must be set.
 */
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "qvx/clsxutil.h"
#include "xml/check.h"
#include "xml/security_error_text.h"

namespace {

// Longer messages are cut: 4095 characters and the zero byte fit.
constexpr size_t kTextSize = 4096;

}  // namespace

// A size of 0 gives null without asking the callback, so null need not mean that memory ran out.
void* clsxutil_Alloc(const clscb* cb, uint64_t size) { return size ? cb->allocf(cb->memctx, size) : nullptr; }

void* clsxutil_CAlloc(const clscb* cb, uint64_t count, uint64_t size) {
  uint64_t bytes;
  // A wrapped product would yield a block that is too small for `count` items.
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* const block = clsxutil_Alloc(cb, bytes);
  return block ? std::memset(block, 0, bytes) : nullptr;
}

void clsxutil_Free(const clscb* cb, void* block) { cb->freef(cb->memctx, block); }

uint64_t clsxutil_Eprintf(const clscb* cb, const char* format, ...) {
  if (!cb->logf) return 0;
  char text[kTextSize];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  // Passed as an argument of "%s", since a percent sign in the text would otherwise be read as a
  // format again.
  cb->logf(cb->logctx, "%s", text);
  return 0;
}

uint64_t clsxutil_Tprintf(const clscb* cb, const char* function, void* component, uint32_t level,
                          const char* format, ...) {
  if (!cb->tracef) return 0;
  char text[kTextSize];
  size_t used = 0;
  // snprintf returns the length it wanted, which can exceed the buffer, so the cap of 4095 keeps
  // `text + used` inside.
  if (function) used = std::min(size_t(std::snprintf(text, sizeof text, "%s: ", function)), sizeof text - 1);
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text + used, sizeof text - used, format, arguments);
  va_end(arguments);
  cb->tracef(cb->tracectx, component, level, "%s", text);
  return 0;
}

uint64_t clsxutil_dumpdrovaerr(const clscb* cb, void* component, uint32_t level, const void* security_context,
                               const char* api, uint32_t code) {
  if (api)
    clsxutil_Tprintf(cb, api, component, level, "DROVA security api %s failed\n", api);
  else
    clsxutil_Tprintf(cb, api, component, level, "DROVA security failed\n");
  // The cast shows codes above 2147483647 as negative: 4294967295 prints as -1.
  clsxutil_Tprintf(cb, api, component, level, "DROVA error code : %d\n", int(code));
  const char* const text = security_context ? qvx::security_error_text(code) : "";
  if (*text) clsxutil_Tprintf(cb, api, component, level, "DROVA error message : %s\n", text);
  return 0;
}

uint64_t clsxutil_dumpxmlerr(const clscb* cb, void* component, uint32_t level, const void*, const char* api,
                             uint32_t code) {
  if (api)
    clsxutil_Tprintf(cb, api, component, level, "Presk api %s failed\n", api);
  else
    clsxutil_Tprintf(cb, api, component, level, "Presk error\n");
  return clsxutil_Tprintf(cb, api, component, level, "Presk error code : %d\n", int(code));
}

void qvx::report_failed_check(const char* expression, const char* source, int line) {
  std::fprintf(stderr, "%s:%d: Assertion `%s' failed.\n", source, line, expression);
}

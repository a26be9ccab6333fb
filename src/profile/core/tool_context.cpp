#include <algorithm>
#include <cstdarg>
#include <cstdlib>
#include <new>

#include "base/console.h"
#include "platform/text.h"
#include "qvx/clscfp.h"
#include "qvx/clsd.h"
#include "qvx/clsd_alert.h"
#include "qvx/clskvx.h"
#include "qvx/clsu_debug.h"

using namespace qvx;

static_assert(sizeof(clskvxctx) == 432, "callers may supply the record");

namespace {

constexpr uint32_t kAlive = 0xc0debeef, kDead = 0xdeadface, kContext = 0xf00d2222, kCallbacks = 0xf00d1111;
constexpr uint64_t kVersion = 0x0B100000;
constexpr size_t kLongestLine = 1023;

void* allocate(void*, size_t size) { return std::malloc(size); }
void release(void*, void* memory) { std::free(memory); }

QVX_PRINTF(1, 0) std::string line(const char* format, va_list arguments) try {
  return vformat(format, arguments).substr(0, kLongestLine);
} catch (const std::bad_alloc&) {
  return {};
}

/// Another component may still write when the record is gone, so the writers never look at it: the component
/// is found by its name.
void write_trace(clsdcid* component, const std::string& text) {
  clsdprintft(component, 0, "%s", text.c_str());
}

clsdcid* own_component() { return clsdgetcompid("KIVEO"); }

QVX_PRINTF(2, 3) void print_to_console(void*, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  print_line("", line(format, arguments));
  va_end(arguments);
}

QVX_PRINTF(4, 5) void trace_to_console(void*, void*, uint32_t, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  print_line("[trace] ", line(format, arguments));
  va_end(arguments);
}

QVX_PRINTF(2, 3) void print_to_standard_error(void*, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string text = line(format, arguments);
  va_end(arguments);
  const size_t length = text.size() - text.ends_with('\n');
  clsdserr("%.*s\n", int(std::min(length, kLongestLine - 1)), text.c_str());
  write_trace(own_component(), text);
}

QVX_PRINTF(2, 3) void print_as_alert(void*, const char* format, ...) {
  constexpr int kAnyText = 2301;
  va_list arguments;
  va_start(arguments, format);
  const std::string text = line(format, arguments);
  va_end(arguments);
  write_trace(own_component(), text);
  clsd_alertprintft(kAnyText, text.c_str());
}

QVX_PRINTF(4, 5) void trace_to_log(void*, void* component, uint32_t, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  write_trace(static_cast<clsdcid*>(component), line(format, arguments));
  va_end(arguments);
}

clscb default_callbacks(uint32_t flags, clskvxctx* context) {
  clscb callbacks{};
  callbacks.magic1 = kAlive;
  callbacks.magic2 = kCallbacks;
  callbacks.version = kVersion;
  callbacks.memctx = callbacks.logctx = callbacks.tracectx = context;
  callbacks.allocf = allocate;
  callbacks.freef = release;
  callbacks.logf = flags & CLSKVX_CONSOLE  ? print_to_console
                   : flags & CLSKVX_STDERR ? print_to_standard_error
                                           : print_as_alert;
  callbacks.tracef = flags & CLSKVX_CONSOLE ? trace_to_console : trace_to_log;
  return callbacks;
}

void end_log(const clskvxctx& context) {
  if (context.has_log) clscfpterm(context.flags & CLSKVX_OWN_NAME ? context.log_name : nullptr);
}

uint32_t start_log(const char* name, const char* extra, clskvxctx& context) {
  constexpr char kFunction[] = "clskvxinit";
  const uint32_t options =
      (context.flags & CLSKVX_NO_PID ? 0 : CLSCFP_PID) | (context.flags & CLSKVX_BANNER ? CLSCFP_BANNER : 0);
  const int32_t result =
      clscfpinit(context.log_name, context.flags & CLSKVX_OWN_NAME ? name : nullptr, extra, nullptr,
                 context.flags & CLSKVX_THREADED ? CLSD_INIT_THREAD : 0, options, nullptr);
  context.has_log = result >= 0 && result <= 2;
  if (!context.has_log) clsdserr("%s: clscfpinit() failed with err=%d.\n", kFunction, int(result));
  context.component = clsdcompreg("Kiveo", "KIVEO", 1024, 0, 0, 0);
  if (context.component) return CLSKIVEO_OK;
  clsdsout("%s: kiveo component registration failed.\n", kFunction);
  end_log(context);
  return CLSKIVEO_INIT_FAILED;
}

}  // namespace

uint32_t clskvxInitialize(uint32_t flags, const char* name, const char* extra, const clscb* callbacks,
                          clskvxctx** context) {
  clskvxctx* const given = *context;
  clskvxctx* const record = given ? given : static_cast<clskvxctx*>(std::malloc(sizeof(clskvxctx)));
  if (!record) return CLSKIVEO_MEMORY;
  *record = {};
  record->magic1 = kAlive;
  record->magic2 = kContext;
  record->size = sizeof *record;
  record->flags = flags;
  record->allocated = !given;
  record->callbacks = callbacks ? *callbacks : default_callbacks(flags, record);
  put(record->log_name, sizeof record->log_name, name ? name : "kiveo");
  for (char& c : record->log_name) c = lower(c);

  const uint32_t status = start_log(name, extra, *record);
  if (status == CLSKIVEO_OK) {
    *context = record;
    return status;
  }
  *record = {};
  if (!given) std::free(record);
  return status;
}

uint32_t clskvxTerminate(clskvxctx* context) {
  if (!context || context->magic1 != kAlive || context->magic2 != kContext) return CLSKIVEO_OK;
  end_log(*context);
  const bool allocated = context->allocated;
  *context = {};
  context->magic1 = kDead;
  context->magic2 = kContext;
  context->size = sizeof *context;
  if (allocated) std::free(context);
  return CLSKIVEO_OK;
}

clskvxctx* clskvx_ctx_check(clskvxctx* context) {
  clsuassertmsg(context && context->magic1 == kAlive && context->magic2 == kContext,
                "invalid clskvxctx context tag");
  return context;
}

clscb* clskvx_clscb_check(clscb* callbacks) {
  clsuassertmsg(callbacks && callbacks->magic1 == kAlive && callbacks->magic2 == kCallbacks,
                "invalid clskvx clscb context tag");
  return callbacks;
}

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <new>

#include "platform/handle_table.h"
#include "platform/text.h"
#include "qvx/clscfp.h"
#include "qvx/clsd.h"
#include "qvx/clsd_alert.h"
#include "qvx/clsrd.h"

using namespace qvx;

namespace {

struct Startup {
  clsdcid* component = nullptr;
};
using Startups = HandleTable<clsrdctx, Startup>;

constexpr int32_t kAnyText = 10001;  // the alert that consists of its argument
constexpr size_t kLongestLine = 1023;

void* allocate(void*, size_t size) { return std::malloc(size); }
void release(void*, void* memory) { std::free(memory); }

QVX_PRINTF(2, 3) void write_alert(void*, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string line = vformat(format, arguments).substr(0, kLongestLine);
  va_end(arguments);
  clsd_alertprintf(kAnyText, line.c_str());
}

/// The log ends each line itself.
QVX_PRINTF(4, 5) void write_trace(void* context, void*, uint32_t, const char* format, ...) {
  const auto startup = Startups::only().find(static_cast<clsrdctx*>(context));
  if (!startup) return;
  va_list arguments;
  va_start(arguments, format);
  std::string line = vformat(format, arguments);
  va_end(arguments);
  if (line.ends_with('\n')) line.pop_back();
  clsdprintft(startup->component, 0, "%s", line.c_str());
}

}  // namespace

uint32_t clsrdInitialize(uint32_t flags, rdcb* callbacks, clsrdctx** context) {
  constexpr uint32_t kThreaded = 2;
  *context = nullptr;
  clsrdctx* handle;
  std::shared_ptr<Startup> startup;
  try {
    startup = std::make_shared<Startup>();
    handle = Startups::only().add(startup);
  } catch (const std::bad_alloc&) {
    return RDRET_NO_MEMORY;
  }
  const int32_t result = clscfpinit("rd", nullptr, nullptr, nullptr, flags & kThreaded, 1, nullptr);
  const bool is_open = result >= 0 && result <= 2;
  if (is_open) startup->component = clsdcompreg("Resource Discovery", "RD", 1024, 1, 1, 0);
  if (!startup->component) {
    Startups::only().remove(handle);
    is_open ? std::puts("clsrdinit: component registration failed.")
            : std::printf("clsrdinit: clscfpinit() failed with %d.\n", result);
    return RDRET_INITIALIZATION_FAILED;
  }
  *context = handle;
  *callbacks = {};
  callbacks->magic1 = 0xfeed;
  callbacks->magic2 = 0x1234;
  callbacks->allocf = allocate;
  callbacks->freef = release;
  callbacks->logf = write_alert;
  callbacks->tracef = write_trace;
  callbacks->tracectx = *context;
  return RDRET_OK;
}

uint32_t clsrdTerminate(clsrdctx* context) {
  if (Startups::only().remove(context)) clscfpterm(nullptr);
  return RDRET_OK;
}

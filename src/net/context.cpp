/*
 * Manages the contexts behind clsinetctx handles, with the memory and trace callbacks that a
 * caller brings. clsinet_init puts a shared Context into the handle table, and find hands out
 * further shares. Trace lines pass through Context::write, which chooses the caller's writer, the
 * log component or standard output. A failed allocation throws Failure, which record turns into a
 * return code.
 */
#include "net/context.h"

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <memory>

#include "base/exception_layer.h"
#include "diag/line_prefix.h"
#include "net/failure.h"
#include "net/profile_networks.h"
#include "platform/handle_table.h"
#include "platform/text.h"
#include "qvx/clscfp.h"
#include "qvx/clsd_component.h"
#include "qvx/clsk_err.h"

namespace qvx::net {
namespace {

constexpr uint32_t kHighestLevel = 6;
constexpr size_t kLongestLine = 1023;

using Contexts = HandleTable<clsinetctx, Context>;

QVX_PRINTF(1, 0) std::string line(const char* format, va_list arguments) {
  std::string text = vformat(format, arguments);
  text.resize(std::min(text.size(), kLongestLine));
  return text;
}

}  // namespace

// `networks` is built before `callbacks_`, in the order of declaration, so the constructor of
// ProfileNetworks must not trace or allocate through this context.
Context::Context(const clscb* callbacks, uint32_t flags)
    : flags(flags),
      networks(std::make_unique<ProfileNetworks>(*this)),
      callbacks_(callbacks ? *callbacks : clscb{}) {
  const clscb& standard = *clskgcbGetDefaultCallbacks();
  // The three are replaced together even when only one function is missing: memory must go back to
  // the allocator it came from, with that allocator's own context. The caller's trace writer
  // stays.
  if (!callbacks_.allocf || !callbacks_.freef) {
    callbacks_.memctx = standard.memctx;
    callbacks_.allocf = standard.allocf;
    callbacks_.freef = standard.freef;
  }
  const char* const program = *program_invocation_short_name ? program_invocation_short_name : "clsinet";
  const int32_t result = clscfpinit(program, nullptr, nullptr, nullptr, 0, 1, nullptr);
  has_log_ = result >= 0 && result <= 2;
  if (!has_log_) {
    // `callbacks_` is complete by now, so tracing works. Without a component the line goes to
    // standard output unless the caller has a writer.
    trace(this, 2, "clscfpinit failed with %d", int(result));
    return;
  }
  component_ = clsdcompreg("Cluster Network Info", "CLSINET", 1024, 0, 0, 0);
  if (!component_) trace(this, 2, "failed to initialize CLSINET CLSD component");
}

Context::~Context() {
  // Ended by hand while the log is still open; as a plain member it would outlive clscfpterm.
  networks.reset();
  // Only a clscfpinit that succeeded is matched by a clscfpterm.
  if (has_log_) clscfpterm(nullptr);
}

void* Context::allocate(size_t size, const char* function) const {
  void* const memory = callbacks_.allocf(callbacks_.memctx, size);
  if (!memory) {
    trace(this, 1, "failed to allocate %u bytes at [%s : %s : %u]", unsigned(size), function, __FILE_NAME__,
          unsigned(__LINE__));
    throw Failure{clsretFail, function};
  }
  // The caller's allocator need not clear its memory, but the header promises zeros.
  return std::memset(memory, 0, size);
}

void Context::write(uint32_t level, const std::string& text) const {
  // The caller's writer gets lines of every level and filters for itself; `trace_level` counts
  // only for the other outputs. The "%s" keeps percent signs in the text from being read as a
  // format.
  if (callbacks_.tracef) return callbacks_.tracef(callbacks_.tracectx, component_, level, "%s", text.c_str());
  if (level > trace_level) return;
  if (component_) {
    clsdprintf(component_, 0, " %s", text.c_str());
  } else {
    print_stamped(text);
  }
}

std::shared_ptr<Context> find(const clsinetctx* context) { return Contexts::only().find(context); }

void trace(const Context* context, uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string text = line(format, arguments);
  va_end(arguments);
  context ? context->write(level, text) : print_stamped(text);
}

void clsinet_TraceSlos(const Context* context, uint32_t level, const slosError* error, const char* format,
                       ...) {
  va_list arguments;
  va_start(arguments, format);
  trace(context, level, "%s", line(format, arguments).c_str());
  va_end(arguments);
  // Category 0 means that the record holds no error.
  if (!error || error->category == 0) return;
  // Null for a number without a known name, hence the empty text below.
  const char* const name = ::strerrorname_np(int(error->oserr));
  trace(context, level, "slos op  :  %s", error->operation);
  trace(context, level, "slos dep :  %s (%s)", system_message(error->oserr), name ? name : "");
  trace(context, level, "slos loc :  %s", error->location);
  trace(context, level, "slos info:  %s", error->other);
}

void* allocate(const Context* context, size_t size, const char* function) {
  if (context) return context->allocate(size, function);
  // calloc, so that memory is zeroed here too.
  void* const memory = std::calloc(1, size);
  if (!memory) throw Failure{clsretFail, function};
  return memory;
}

// Takes the same context, or the same null, as the allocation: it decides which allocator gets the
// memory back.
void release(const Context* context, void* memory) { context ? context->release(memory) : std::free(memory); }

uint32_t record(const Failure& failure) noexcept {
  // The code is returned whether or not the layer takes the record.
  if (const StartedLayer layer; layer)
    clskThrRecordCode("ruvo", "clsinet", failure.step, "", failure.code, 0);
  return failure.code;
}

}  // namespace qvx::net

using namespace qvx::net;

uint32_t clsinet_init(clsinetctx** context, const clscb* callbacks, uint32_t flags) {
  return answer(__func__, [&]() -> uint32_t {
    if (!context) {
      trace(nullptr, 1, "cannot initialize NULL ctx");
      return clsretFail;
    }
    *context = Contexts::only().add(std::make_shared<Context>(callbacks, flags));
    return clsretSuccess;
  });
}

uint32_t clsinet_term(clsinetctx* context) {
  // Gives up the table's share only. A call that got the context from find keeps it alive until it
  // is done.
  Contexts::only().remove(context);
  return clsretSuccess;
}

uint32_t clsinet_SetTraceLevel(clsinetctx* context, uint32_t level) {
  return answer(__func__, [&]() -> uint32_t {
    const auto found = find(context);
    if (!found) {
      trace(nullptr, 1, "Invalid ctx %p", static_cast<void*>(context));
      return clsretInvalidContext;
    }
    // A level of 9 is stored as 6, while the line below still shows 9. That line is itself of
    // level 4, so after a change to a lower level only the caller's own writer gets it.
    found->trace_level = std::min(level, kHighestLevel);
    trace(found.get(), 4, "trace level modified ctx %p, level %u", static_cast<void*>(context), level);
    return clsretSuccess;
  });
}

/*
 * Exports contexts as C functions that work on handles. clskiveo_Init makes a context, registers
 * its handle and starts it; the other functions turn the handle back into the object with look_up,
 * whose shared pointer keeps it alive during the call; clskiveo_Term takes the handle out of the
 * table and stops the context. In between, callers get memory, traces, mutex operations and the
 * pointers to what the context stands on, which stay the context's own.
 */
#include <algorithm>
#include <cstdarg>
#include <cstring>

#include "platform/text.h"
#include "profile/core/calls.h"
#include "qvx/clsd.h"
#include "qvx/clskiveo_tools.h"
#include "qvx/clsxutil_text.h"

using namespace qvx;
using namespace qvx::profile;

// Callers fill this structure and pass its address, so its size is part of the interface: 11
// pointers, which is 88 bytes where a pointer has 8. A change of that size ends the build here.
static_assert(sizeof(clskiveoinitparams) == 11 * sizeof(void*));

namespace {

using Contexts = HandleTable<clskiveocx, Context>;

constexpr uint32_t kHighestLevel = 6;

// A tool that the caller supplied gets a deleter that does nothing, so it outlives the context;
// one made here is terminated with its last reference. Callbacks given along with a supplied tool
// replace those it had.
std::shared_ptr<clskvxctx> tool_for(uint32_t flags, const clskiveoinitparams& given) {
  if (clskvxctx* const tool = given.tool) {
    if (given.callbacks) tool->callbacks = *given.callbacks;
    return {tool, [](clskvxctx*) {}};
  }
  clskvxctx* made = nullptr;
  // The mask keeps the low seven flags, which mean the same to the tool. The flag for stderr is
  // translated separately into the tool's own.
  must(clskvxInitialize((flags & Context::kHandedOn) | (flags & CLSKIVEO_STDERR ? CLSKVX_STDERR : 0),
                        given.log_name, nullptr, given.callbacks, &made));
  return {made, clskvxTerminate};
}

/// Gives out a pointer that the context holds.
template <class T>
uint32_t hand_out(T value, T* out) {
  *out = value;
  // A null pointer or a 0 is still written to `out`, and the result tells the caller that there is
  // nothing to use.
  return value ? CLSKIVEO_OK : CLSKIVEO_ERR;
}

}  // namespace

// Start runs inside traced(), which turns an exception into a status, so that a failure can still
// be traced and raised as an alert while the context exists. The outer result_of catches what is
// thrown before that, for instance when the tool can't be made. On failure `*out` stays null.
uint32_t clskiveo_Init(clskiveocx** out, uint32_t flags, uint32_t identity, int32_t trace_level,
                       const clskiveoinitparams* parameters) {
  constexpr int kNotStarted = 2316;
  *out = nullptr;
  const clskiveoinitparams given = parameters ? *parameters : clskiveoinitparams{};
  return result_of([&] {
    const auto tool = tool_for(flags, given);
    // A supplied tool may already write to stderr; the context then follows it, which also sends
    // its alerts there.
    if (tool->flags & CLSKVX_STDERR) flags |= CLSKIVEO_STDERR;
    const auto context = std::make_shared<Context>(tool, flags, identity);
    // The handle has to be set before start(), which relies on it.
    context->handle = Contexts::only().add(context);
    const uint32_t status = traced(*context, "clskiveo_Init", [&] { context->start(trace_level, given); });
    if (status == CLSKIVEO_OK) {
      *out = context->handle;
      return status;
    }
    const char* const name = clskiveo_getErrStr(status);
    context->trace(nullptr, 0, "clskiveo_Init init failed. Error: %s (%d) .", name, int(status));
    context->alert(kNotStarted, {name, status_text(status)});
    // Ends the failed context in the usual way, handle included. The local shared pointer keeps
    // the object itself until this function returns.
    clskiveo_Term(context->handle);
    return status;
  });
}

void clskiveo_Term(clskiveocx* handle) {
  constexpr uint32_t kLog = 1, kAlerts = 3, kLongest = 50;
  auto context = look_up<Context>(handle);
  // From here on no new call can find the context. Calls that looked it up earlier hold their own
  // reference, and stop() ends their waits.
  Contexts::only().remove(handle);
  KIVEO_TRACE(*context, 5, "ENTRY");
  context->stop();
  // Keeps the tool beyond the reset below, so that it's still there while the logs are flushed.
  // Whether this is a daemon must also be read before the reset; a daemon returns without
  // flushing.
  const auto tool = context->tool;
  const bool is_daemon = context->is_daemon;
  context.reset();
  if (is_daemon) return;
  for (const uint32_t stream : {kLog, kAlerts}) clsdfflush_to(stream, kLongest);
}

void* clskiveoAlloc(uint64_t size, clskiveocx* context) { return look_up<Context>(context)->allocate(size); }

void clskiveoFree(void* memory, clskiveocx* context) { look_up<Context>(context)->release(memory); }

// Levels above 6 are cut, so 9 becomes 6. The component gets the same level because wants() lets a
// line through only when both the context and the component allow it.
uint32_t clskiveo_setTraceLevel(clskiveocx* handle, uint32_t level) {
  const auto context = look_up<Context>(handle);
  context->trace_level = std::min(level, kHighestLevel);
  clsdset_loglvl(context->component, context->trace_level);
  KIVEO_TRACE(*context, 1, "kiveo init tracelevel %d, comp tracelevel %d", int(context->trace_level),
              int(context->dependent_trace_level));
  return CLSKIVEO_OK;
}

uint32_t clskiveo_getTraceLevel(clskiveocx* context) { return look_up<Context>(context)->trace_level; }

uint32_t clskiveo_Tprintf(clskiveocx* handle, const char* function, uint32_t level, const char* text, ...) {
  const auto context = look_up<Context>(handle);
  // Only the context's own level counts here, not the component's: at level 3 a line of level 4 is
  // dropped, and that is a success too.
  if (level > context->trace_level) return CLSKIVEO_OK;
  va_list arguments;
  va_start(arguments, text);
  context->vtrace(function, level, text, arguments);
  va_end(arguments);
  return CLSKIVEO_OK;
}

uint32_t clskiveo_Eprintf(clskiveocx* handle, const char* text, ...) {
  constexpr size_t kLongestLine = 10240;
  const clscb& callbacks = look_up<Context>(handle)->callbacks;
  va_list arguments;
  va_start(arguments, text);
  // Used for its catch clauses: running out of memory loses the line, va_end is still reached, and
  // the caller gets CLSKIVEO_OK either way.
  result_of([&] {
    const std::string line = vformat(text, arguments).substr(0, kLongestLine);
    if (callbacks.logf) callbacks.logf(callbacks.logctx, "%s", line.c_str());
  });
  va_end(arguments);
  return CLSKIVEO_OK;
}

void clskiveo_Tslos(clskiveocx* handle, const char* function, uint32_t level, const slosError* error,
                    uint32_t flags, const char* title) {
  constexpr uint32_t kWithName = 1;
  const auto context = look_up<Context>(handle);
  if (!error || level > context->trace_level) return;
  context->trace(function, level,
                 "%s%sInternal Error Information: \n  Category: %s(%d)\n  Operation: %s\n  Location: %s\n  "
                 "Other: %s\n  Dep: %s\n  Dep Message: %s\n",
                 title ? title : "", title ? "\n" : "",
                 flags & kWithName ? clskiveou_slfcat2text(error->category) : "", int(error->category),
                 error->operation, error->location, error->other, std::to_string(error->oserr).c_str(),
                 std::strerror(int(error->oserr)));
}

// The XML context that the caller passes is ignored in favour of the one that this context holds.
void clskiveo_Txml(clskiveocx* handle, const char* function, uint32_t level, qvx_xml*, const char* label,
                   const qvx_xml_node* node, uint32_t flags) {
  const auto context = look_up<Context>(handle);
  if (level > context->trace_level) return;
  clsxutil_Txml(&context->callbacks, function, context->component, level, context->xml.get(), label, node,
                flags, 1);
}

uint32_t clskiveo_getXMLcx(clskiveocx* context, qvx_xml** xml) {
  return hand_out(look_up<Context>(context)->xml.get(), xml);
}

uint32_t clskiveo_getZELKcx(clskiveocx* context, uint64_t* zelk) {
  return hand_out(look_up<Context>(context)->zelk, zelk);
}

uint32_t clskiveo_getRDcx(clskiveocx* context, rd_cx** discovery) {
  return hand_out(look_up<Context>(context)->discovery.get(), discovery);
}

uint32_t clskiveo_getXMLSOAPcx(clskiveocx* context, void** soap) {
  return hand_out<void*>(look_up<Context>(context)->xml.get(), soap);
}

uint32_t clskiveo_getXMLURLcx(clskiveocx* context, void** url) {
  return hand_out<void*>(look_up<Context>(context)->xml.get(), url);
}

uint32_t clskiveo_getInDaemon(clskiveocx* context) { return look_up<Context>(context)->is_daemon; }

// In a context without threads the mutex isn't touched, and the other lock functions refuse it
// with the same result. Callers must therefore not take that result for a held lock.
uint32_t clskiveoLockCreate(clskiveocx* handle, pthread_mutex_t* lock) {
  const auto context = look_up<Context>(handle);
  if (context->is_threaded() && pthread_mutex_init(lock, nullptr) == 0) return CLSKIVEO_OK;
  KIVEO_TRACE_RESULT(*context, 0, CLSKIVEO_INIT_FAILED, "failed to create mutex %p",
                     static_cast<void*>(lock));
  return CLSKIVEO_INIT_FAILED;
}

uint32_t clskiveoLockDestroy(clskiveocx* handle, pthread_mutex_t* lock) {
  const auto context = look_up<Context>(handle);
  if (!context->is_threaded()) return CLSKIVEO_INIT_FAILED;
  if (pthread_mutex_destroy(lock) == 0) return CLSKIVEO_OK;
  KIVEO_TRACE_RESULT(*context, 0, CLSKIVEO_ERR, "failed to destroy mutex %p", static_cast<void*>(lock));
  return CLSKIVEO_ERR;
}

uint32_t clskiveoLock(clskiveocx* handle, pthread_mutex_t* lock) {
  const auto context = look_up<Context>(handle);
  if (!context->is_threaded()) return CLSKIVEO_INIT_FAILED;
  KIVEO_TRACE(*context, 6, "_lock_ waiting to aquire mutex %p", static_cast<void*>(lock));
  pthread_mutex_lock(lock);
  KIVEO_TRACE(*context, 6, "_lock_ aquired mutex %p", static_cast<void*>(lock));
  return CLSKIVEO_OK;
}

uint32_t clskiveoUnlock(clskiveocx* handle, pthread_mutex_t* lock) {
  const auto context = look_up<Context>(handle);
  if (!context->is_threaded()) return CLSKIVEO_INIT_FAILED;
  KIVEO_TRACE(*context, 6, "_lock_ unlocking mutex %p", static_cast<void*>(lock));
  pthread_mutex_unlock(lock);
  return CLSKIVEO_OK;
}

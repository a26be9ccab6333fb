/*
 * Keeps the context behind an rd_cx handle and the exported functions that work on it. rd_cxInit
 * builds the object, enters it in the handle table and then opens it; the other calls find it
 * there again by its handle. Errors gather in errors_ or in a provider's own record under mutex_,
 * and are later joined into one clskErr that is turned into text or thrown. mutex_ can't be locked
 * twice by one thread, so the caller's trace, log and notify functions run after it is released.
 * rd_cxTermInternal takes the handle out of the table first, and the destructor then ends the
 * providers before the lists go.
 */
#include "rd/context.h"

#include <algorithm>
#include <cstdarg>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "platform/environment.h"
#include "platform/text.h"
#include "qvx/clscb.h"
#include "qvx/clsu_level.h"
#include "rd/formatters.h"
#include "rd/identifier.h"
#include "rd/instance.h"
#include "rd/lists.h"
#include "rd/provider.h"
#include "rd/words.h"

// The constructor hands the address of its rdcb to the exception layer as a clscb, so size and
// place of the members have to agree.
static_assert(sizeof(rdcb) == sizeof(clscb) && offsetof(rdcb, tracectx) == offsetof(clscb, tracectx),
              "an rdcb is a clscb whose last words are used too");

namespace qvx::rd {
namespace {

using Contexts = HandleTable<rd_cx, Context>;

// The limit holds before the line end is added: a text of 2000 characters is cut to 1016 and
// becomes a line of 1017.
constexpr size_t kLongestLine = 1016;

/// "function: message" and a line end.
std::string line(const char* function, const char* format, va_list arguments) QVX_PRINTF(2, 0);
std::string line(const char* function, const char* format, va_list arguments) {
  std::string text = function + (": " + vformat(format, arguments));
  text.resize(std::min(text.size(), kLongestLine));
  // Comes after the cut, which may have taken away the line end that the message brought along.
  if (!text.ends_with('\n')) text += '\n';
  return text;
}

/// The messages for people, a line each.
std::string extended_text(const Errors& errors) {
  // The text is clsk's memory and goes back through clskFree, so it is copied first.
  char* const text = clskErrGetExt(errors.get(), 1);
  const std::string copy = text;
  clskFree(text);
  return copy;
}

void* allocate(void*, size_t size) { return std::malloc(size); }
void release_memory(void*, void* memory) { std::free(memory); }
void write_nothing(void*, const char*, ...) {}
void trace_nothing(void*, void*, uint32_t, const char*, ...) {}

void rd_def_wait(void*, uint32_t milliseconds) {
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

// Works on a copy, so the caller's table needn't outlive the call. A null table gives the defaults
// throughout. notifyf has no default and stays null, which recorded() tests for.
rdcb complete(const rdcb* given) {
  rdcb callbacks = given ? *given : rdcb{};
  // The two are replaced as a pair: memory from one allocator must not reach the release function
  // of another. A table with allocf but without freef gets both defaults.
  if (!callbacks.allocf || !callbacks.freef) {
    callbacks.allocf = allocate;
    callbacks.freef = release_memory;
  }
  if (!callbacks.logf) callbacks.logf = write_nothing;
  if (!callbacks.tracef) callbacks.tracef = trace_nothing;
  if (!callbacks.waitf) callbacks.waitf = rd_def_wait;
  return callbacks;
}

/// A level from the environment goes before the given one.
std::optional<uint32_t> level_in_environment() {
  uint32_t level = 0;
  // RD_TRACELEVEL is read when the first lookup gives no level. Without either, the level given to
  // the constructor stays.
  if (clsu_get_ENV_level("QVX_DAEMON_LOGGING_LEVELS", "RD", &level) != 0) {
    const auto text = env("RD_TRACELEVEL", 7);
    if (!text) return std::nullopt;
    // Text without a number gives 0, which still counts as a level and replaces the given one.
    level = static_cast<uint32_t>(std::strtol(text->c_str(), nullptr, 10));
  }
  // "-1" becomes 4294967295 in the cast, which isn't below INT32_MAX, and so ends as 0.
  return level < INT32_MAX ? level : 0;  // negative ones too
}

}  // namespace

// Writes to standard error itself, because look_up calls it when there is no context whose logf
// could be used.
void stop_process(const std::string& text) {
  std::fprintf(stderr, "%s\n", text.c_str());
  assertion_failed("0", "rd0", __LINE__);
}

// Members are initialised in the order of their declaration, so callbacks is complete before
// exception_layer gets its address. That address stays right because a context can't be copied.
Context::Context(void* user, uint32_t flags, uint32_t trace_level, const rdcb* given)
    : user(user),
      flags(flags),
      callbacks(complete(given)),
      component(clsdcompreg("Resource Discovery", "RD", 1024, trace_level, trace_level, 0)),
      exception_layer(reinterpret_cast<const clscb*>(&callbacks), user, flags & RD_THREADED) {}

uint32_t Context::open() {
  // Set before the lists are made, so that whatever is traced from here on follows the level of
  // the environment.
  if (const auto level = level_in_environment()) clsdset_loglvl(component, *level);
  // These two are made apart from the others and don't appear in the list of lists, which is one
  // of them. The destructor therefore has to take their handles back separately.
  elements = make_unlisted(*this, "rd list elements", rdle_Format, nullptr);
  lists = make_unlisted(*this, "rd lists", rdle_FmtListElem, nullptr);
  identifiers = make_list(*this, "rd SIs", rdFmtSI, nullptr);
  instances = make_list(*this, "rd OIs", rdoi_Format, nullptr);
  universes = make_list(*this, "rd Universes", rdFmtUniv, nullptr);
  protocols = make_list(*this, "rd Protocols", rdFmtProto, nullptr);
  provider_elements = make_list(*this, "rd Providers", rdp_Format, nullptr);

  const auto debug = env("RD_DEBUG", 128);
  // The variable can switch the checks on but not off: text that is false or no boolean leaves the
  // caller's flag as it is.
  if (debug && to_boolean(*debug).value_or(false)) flags |= RD_CHECK;
  rdp_addSpecialUniverses(*this);
  for (List* list : unlisted) show(*list);
  // The result of starting the providers is the result of open; for anything but RDRET_OK
  // rd_cxInit ends the context again.
  return rdp_Initialize(*this);
}

// Expects that open has made the lists, since they are used here without a test for null.
Context::~Context() {
  clear_errors();
  rdp_Terminate(*this);
  flags &= ~uint32_t{RD_CHECK};  // from here on the lists hold what is gone
  while (!instances->items.empty()) forget_instance(*instances->items.front());
  // Each round takes the front entry afresh, because destroying it changes the list. The loop
  // relies on the entry leaving the list.
  while (!identifiers->items.empty()) {
    destroy(*look_up<Identifier>(static_cast<rdsi*>(identifiers->items.front()->pointer)));
  }
  while (!lists->items.empty()) destroy(*look_up<List>(static_cast<rdl*>(lists->items.front()->pointer)));
  while (!elements->items.empty()) destroy(*elements->items.front());
  // No loop above reaches these, so their handles are taken out of the table here.
  for (const List* list : unlisted) HandleTable<rdl, List>::only().remove(list->handle);
}

// The memory comes from the caller's allocf, so it has to go back through release, as rd_cxStrFree
// does. "abc" takes 7 bytes, of which put may fill 4. Without memory the process ends, so the
// result isn't null.
char* Context::copy(std::string_view text) const {
  auto* memory = static_cast<char*>(callbacks.allocf(callbacks.memctx, text.size() + 4));
  if (!memory) stop("rdAlloc", "failed to allocate %u bytes.\n", unsigned(text.size() + 4));
  put(memory, text.size() + 1, text);
  return memory;
}

void Context::trace(const char* function, uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  vtrace(function, level, format, arguments);
  va_end(arguments);
}

// Answers the length of the line that was written, or 0 when nothing was.
uint32_t Context::vtrace(const char* function, uint32_t level, const char* format, va_list arguments) {
  // A trace made while the lists are being checked is dropped; otherwise the check would start
  // itself again.
  if (checking_ || caller_has_left) return 0;
  // Stands before the test of the level, so the lists are checked even by traces that aren't
  // written.
  if (flags & RD_CHECK) {
    checking_ = true;
    check_lists();
    checking_ = false;
  }
  // With a trace level of 3, a message of level 6 is dropped; one of level 0 passes at any
  // setting.
  if (trace_level() < level) return 0;
  const std::string text = line(function, format, arguments);
  // The finished line goes in as an argument, since percent signs in it would otherwise be read as
  // a format again.
  callbacks.tracef(callbacks.tracectx, component, level, "%s", text.c_str());
  return static_cast<uint32_t>(text.size());
}

void Context::error_line(const char* function, const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  verror_line(function, format, arguments);
  va_end(arguments);
}

// Error lines pass no test of the level; they stop once the caller has left.
uint32_t Context::verror_line(const char* function, const char* format, va_list arguments) const {
  if (caller_has_left) return 0;
  const std::string text = line(function, format, arguments);
  callbacks.logf(callbacks.logctx, "%s", text.c_str());
  return static_cast<uint32_t>(text.size());
}

void Context::stop(const char* function, const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  // Writes nothing after the caller has left, but the process ends all the same.
  verror_line(function, format, arguments);
  va_end(arguments);
  assertion_failed("0", "rd0", __LINE__);
}

/// Every element must know the list that holds it.
void Context::check_lists() const {
  // A caller may pass RD_CHECK himself, and then traces can come before open has made the lists.
  if (!lists) return;
  for (const Element* registered : lists->items) {
    const auto list = HandleTable<rdl, List>::only().find(static_cast<rdl*>(registered->pointer));
    // An entry whose handle leads to no list can't be named, so the process ends with the general
    // text.
    if (!list) stop_process(List::kInvalid);
    for (const Element* element : list->items) {
      if (element->list != list.get()) stop("rdl_Show", "  ** Bad list - %s **\n", list->name.c_str());
    }
  }
}

// record and record_for call this before they take the lock, since tracing runs the caller's code.
// Number 2001 of facility RDE shows as RDE-02001.
void Context::trace_recording(const char* facility, const char* location, uint32_t number,
                              size_t parameters) {
  trace("rd_cxRecordErrorInternal", 6,
        "recording: Module: %s Location: %s Facility \"%s\" %s-%05d # of args %d\n", location, location,
        "ruvo", facility, int(number), int(parameters));
}

// Takes over the held lock. Whatever needs the record is built first, then the lock is released
// and the caller's functions are called with copies.
void Context::recorded(const Errors& errors, std::unique_lock<std::mutex> lock) {
  if (caller_has_left) return;
  const bool is_traced = trace_level() >= 6;
  const std::string text = callbacks.notifyf ? extended_text(errors) : "";
  // Gathered before the unlocking, because the notify function or another thread may clear the
  // record afterwards.
  const Errors all = is_traced ? rd_CreateCLSKErrorVA(0, nullptr, true) : nullptr;
  lock.unlock();
  if (callbacks.notifyf) callbacks.notifyf(callbacks.notifyctx, text.c_str());
  // Asked again, as the notify function may just have ended the context.
  if (!is_traced || caller_has_left) return;
  // Goes to tracef directly, so the error stack isn't cut at kLongestLine.
  callbacks.tracef(callbacks.tracectx, component, 6, "%s: Error stack%s\n", "rd_cxRecordErrorInternal",
                   all ? (":\n" + extended_text(all)).c_str() : " is empty");
}

/// A provider that is being started keeps its errors, so that later failures can tell them.
Errors& Context::errors_of(Provider* provider, const char* location) {
  if (!provider) return errors_;
  const bool starting = provider->state == Provider::State::initializing;
  const bool had_errors = provider->errors != nullptr;
  // A provider that is starting, or that has errors already, uses its own record; otherwise the
  // context's is used.
  Errors& errors = starting || had_errors ? provider->errors : errors_;
  // The entry that names the provider comes before the error. It is left out when a starting
  // provider has errors already, so its first error brings the name and the second doesn't repeat
  // it.
  if (!starting || !had_errors) write(errors, "RDE", location, RDRET_PROVIDER_FAILED, provider->name());
  return errors;
}

/// Why a provider could not start stays known: each later failure tells it.
void Context::drop_errors() {
  errors_.reset();
  // Pointers that error_text gave out earlier end here.
  error_text_.clear();
  for (const auto& provider : providers) {
    if (provider->state != Provider::State::failed) provider->errors.reset();
  }
}

// Both traces stay outside the lock, because the caller's trace function may come back into the
// context and lock it again.
void Context::clear_errors() {
  trace("rd_cxClearErrorInternal", 6, "acquiring mutex.\n");
  {
    const std::lock_guard lock(mutex_);
    drop_errors();
  }
  trace("rd_cxClearErrorInternal", 6, "releasing mutex.\n");
}

// Copies into a new record and leaves the sources as they are. The order is the heading message,
// the context's errors, then those of providers that aren't ok.
Errors Context::rd_CreateCLSKErrorVA(uint32_t message, const char* parameter, bool with_providers) {
  Errors gathered(clskErrCreate());
  if (message != 0) {
    parameter ? write(gathered, "RDE", __func__, message, parameter)
              : write(gathered, "RDE", __func__, message);
  }
  if (errors_) clskErrAppend(errors_.get(), gathered.get());
  for (const auto& provider : providers) {
    if (with_providers && provider->errors && provider->state != Provider::State::ok) {
      clskErrAppend(provider->errors.get(), gathered.get());
    }
  }
  // The errors of the thread are taken when nothing else was found; a heading message already
  // counts as something.
  if (clskErrGetCount(gathered.get()) == 0) clskErrAppend(clskThrGetErr(), gathered.get());
  if (clskErrGetCount(gathered.get()) == 0) return nullptr;
  return gathered;
}

Errors Context::all_errors(uint32_t message, const char* parameter, bool with_providers) {
  const std::lock_guard lock(mutex_);
  return rd_CreateCLSKErrorVA(message, parameter, with_providers);
}

Errors Context::take_errors() {
  const std::lock_guard lock(mutex_);
  return std::move(errors_);
}

// Null leaves alone what was recorded meanwhile; anything else replaces it.
void Context::put_back(Errors errors) {
  const std::lock_guard lock(mutex_);
  if (errors) errors_ = std::move(errors);
}

// The result points into error_text_, so it belongs to the context and lasts until the errors are
// cleared or a new text is made.
const char* Context::error_text() {
  trace("rd_cxGetErrStr", 6, "acquiring mutex.\n");
  const char* result;
  {
    const std::lock_guard lock(mutex_);
    // A second call without new errors gives the same text: the first one emptied errors_, but
    // error_text_ is still filled.
    if (errors_ || error_text_.empty()) {
      const Errors gathered = rd_CreateCLSKErrorVA(0, nullptr, true);
      // Has to come before the assignment, since it clears error_text_ too.
      drop_errors();
      if (gathered) error_text_ = extended_text(gathered);
    }
    result = error_text_.empty() ? nullptr : error_text_.c_str();
  }
  trace("rd_cxGetErrStr", 6, "releasing mutex.\n");
  return result;
}

uint32_t Context::rd_vProcessRetval(uint32_t message, bool with_providers, uint32_t result,
                                    const char* parameter) {
  if (result == RDRET_OK || !(flags & RD_THROW)) return result;
  trace("rd_vProcessRetval", 6, "Operation error %u. return value %u\n", message, result);
  // An interruption is handed back as a code even when the context throws.
  if (result == RDRET_INTR) return result;
  // Gathered before clear_errors, which would leave nothing to throw. Without anything gathered
  // the code is returned.
  Errors thrown = all_errors(message, parameter, with_providers);
  clear_errors();
  if (thrown) clskErrThrow(thrown.release());
  return result;
}

void Context::wait(uint32_t milliseconds) {
  // A wait of 0 doesn't reach the caller's function at all.
  if (milliseconds == 0 || caller_has_left) return;
  trace("rd_cxWait", 6, "Waiting %u ms.\n", milliseconds);
  callbacks.waitf(callbacks.waitctx, milliseconds);
  trace("rd_cxWait", 6, "Wait complete.\n");
}

}  // namespace qvx::rd

using namespace qvx;
using namespace qvx::rd;

namespace {

/// Ends a context. The errors that are pending, headed by a message, are thrown when it was made so.
uint32_t rd_cxTermInternal(std::shared_ptr<Context> context, uint32_t message, uint32_t result) {
  context->trace(__func__, 6, "called.\n");
  Errors pending;
  const bool has_failed = result != RDRET_OK;  // only then it matters why a provider could not start
  // Gathered while the context still exists, because its record goes with it. The throw comes
  // last, when the context has been let go.
  if (context->flags & RD_THROW) pending = context->all_errors(message, nullptr, has_failed);
  context->stopped = true;
  context->loop_stopped = true;
  // From here on the handle leads nowhere. The table's own reference must be gone before the count
  // below is read.
  Contexts::only().remove(context->handle);
  // Callers move their pointer in, so an ordinary end counts 1. When a callback inside with() ends
  // the context, with() holds another and the count is 2; the object then lives until that call
  // returns.
  context->caller_has_left = context.use_count() > 1;  // it's a callback that ends it
  context.reset();
  if (pending) clskErrThrow(pending.release());
  return result;
}

}  // namespace

uint32_t rd_cxInit(rd_cx** handle, void* user, uint32_t flags, uint32_t trace_level, const rdcb* callbacks,
                   const void*) {
  *handle = nullptr;
  std::shared_ptr<Context> context;
  try {
    // Here a lack of memory is still an ordinary result, as nothing has been entered anywhere.
    // After this step it ends the process.
    context = std::make_shared<Context>(user, flags, trace_level, callbacks);
  } catch (const std::bad_alloc&) {
    return RDRET_NO_MEMORY;
  }
  uint32_t result;
  try {
    // The handle is entered before open, so that it is valid while lists are made and providers
    // start.
    context->handle = Contexts::only().add(context);
    result = context->open();
  } catch (const std::bad_alloc&) {
    out_of_memory("rdAlloc");
  }
  // The caller's handle stays null. With RD_THROW this may throw the gathered errors instead of
  // returning.
  if (result != RDRET_OK) return rd_cxTermInternal(std::move(context), RDRET_INITIALIZATION_FAILED, result);
  *handle = context->handle;
  return RDRET_OK;
}

uint32_t rd_cxTerm(rd_cx* handle) {
  auto context = look_up<Context>(handle);
  // Drops old errors first, so that ending a context which throws doesn't throw them.
  context->clear_errors();
  context->trace(__func__, 6, "called.\n");
  return rd_cxTermInternal(std::move(context), 0, RDRET_OK);
}

// The list stays the context's, which destroys it at its end. The getters below give out their
// lists the same way.
uint32_t rd_cxGetListList(rd_cx* handle, rdl** list) {
  *list = look_up<Context>(handle)->lists->handle;
  return RDRET_OK;
}
uint32_t rd_cxGetSIList(rd_cx* handle, rdl** list) {
  *list = look_up<Context>(handle)->identifiers->handle;
  return RDRET_OK;
}
uint32_t rd_cxGetOIList(rd_cx* handle, rdl** list) {
  *list = look_up<Context>(handle)->instances->handle;
  return RDRET_OK;
}
uint32_t rd_cxGetUniverseList(rd_cx* handle, rdl** list) {
  *list = look_up<Context>(handle)->universes->handle;
  return RDRET_OK;
}
uint32_t rd_cxGetProtoList(rd_cx* handle, rdl** list) {
  *list = look_up<Context>(handle)->protocols->handle;
  return RDRET_OK;
}
uint32_t rd_cxGetUsrp(rd_cx* handle, void** user) {
  *user = look_up<Context>(handle)->user;
  return RDRET_OK;
}
uint32_t rd_cxGetFlags(rd_cx* handle) { return look_up<Context>(handle)->flags; }
// Answers the bit of RD_CHECK itself, which needn't be 1.
uint32_t rd_cxIsSanityCheckingEnabled(rd_cx* handle) { return look_up<Context>(handle)->flags & RD_CHECK; }
// Asks the table directly, so an invalid handle gives 0 where look_up would end the process.
uint32_t rd_cxValidTag(rd_cx* handle) { return Contexts::only().find(handle) != nullptr; }

void rd_cx_check(rd_cx* handle) { look_up<Context>(handle); }

const char* rd_cxErrorToString(rd_cx* handle, uint32_t code) {
  look_up<Context>(handle);
  return rdret_ToString(code);
}

// The handle isn't looked at. The length leaves out the terminator and is cut to the buffer: size
// 4 gives at most 3, size 0 gives 0. The length pointer must not be null.
uint32_t rd_cxGetVersion(rd_cx*, char* buffer, uint32_t size, uint32_t* length) {
  put(buffer, size, kVersion);
  return *length = static_cast<uint32_t>(std::min<size_t>(kVersion.size(), size > 0 ? size - 1 : 0));
}

uint32_t rd_cxGetBanner(rd_cx* handle, const char* prefix, uint32_t, uint32_t with_date, char* buffer,
                        uint32_t size, uint32_t* length) {
  return with<Context>(handle, [&](Context&) {
    std::string text = (prefix ? prefix : "") + ("Resource discovery, release " + std::string(kVersion));
    if (with_date) {
      const DateStamp now = local_now();
      text += format(" on %04d-%02d-%02d %02d:%02d:%02d", now.year, now.month, now.day, now.hour, now.minute,
                     now.second);
    }
    put(buffer, size, text);
    return *length = static_cast<uint32_t>(std::min<size_t>(text.size(), size > 0 ? size - 1 : 0));
  });
}

// The handler around the whole body keeps bad_alloc from reaching the caller; the process ends
// instead.
uint32_t rd_cxTvprintf(rd_cx* handle, const char* function, uint32_t level, const char* format,
                       va_list arguments) try {
  return look_up<Context>(handle)->vtrace(function, level, format, arguments);
} catch (const std::bad_alloc&) {
  out_of_memory("rdAlloc");
}

uint32_t rd_cxTprintf(rd_cx* handle, const char* function, uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const uint32_t length = rd_cxTvprintf(handle, function, level, format, arguments);
  va_end(arguments);
  return length;
}

uint32_t rd_cxEvprintf(rd_cx* handle, const char* function, const char* format, va_list arguments) try {
  return look_up<Context>(handle)->verror_line(function, format, arguments);
} catch (const std::bad_alloc&) {
  out_of_memory("rdAlloc");
}

uint32_t rd_cxEprintf(rd_cx* handle, const char* function, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const uint32_t length = rd_cxEvprintf(handle, function, format, arguments);
  va_end(arguments);
  return length;
}

uint32_t rd_cxGetMessage(rd_cx* handle, uint32_t number, char* buffer, uint32_t size) {
  look_up<Context>(handle);
  const MessageRow* message = find_messages("ruvo", "RDE")->find(static_cast<int>(number));
  // An unknown number still fills the buffer, with an empty text, and is told by RDRET_BADPARAM.
  put(buffer, size, message ? message->text : "");
  return message ? RDRET_OK : RDRET_BADPARAM;
}

uint32_t rd_cxStrFree(rd_cx* handle, char* text) {
  const auto context = look_up<Context>(handle);
  context->clear_errors();
  // Goes through the context's freef, so it suits text that this context allocated. A null text
  // still clears the errors.
  if (text) context->release(text);
  return RDRET_OK;
}

const char* rd_cxGetErrStr(rd_cx* handle) {
  return with<Context>(handle, [](Context& context) { return context.error_text(); });
}

uint32_t rd_cxClearError(rd_cx* handle) {
  look_up<Context>(handle)->clear_errors();
  return RDRET_OK;
}

uint32_t rd_cxSetHandlingError(rd_cx* handle, uint32_t value) {
  // The value is kept while the thread has clsk errors; otherwise it becomes 0 whatever was asked.
  look_up<Context>(handle)->handling_error = clskThrGetCount() > 0 ? value : 0;
  return RDRET_OK;
}

uint32_t rd_cxSetTraceLevel(rd_cx* handle, uint32_t level) {
  const auto context = look_up<Context>(handle);
  // Without a component the level is dropped, and the call still succeeds.
  if (context->component) clsdset_loglvl(context->component, level);
  return RDRET_OK;
}

uint32_t rd_cxGetTraceLevel(rd_cx* handle, uint32_t* level) {
  *level = look_up<Context>(handle)->trace_level();
  return RDRET_OK;
}

/*
 * Keeps one reference-counted catalogue for all users, stored in a slot of clsg. clsem_init makes
 * it or joins the existing one, and the clsem_term that drops the last reference empties the slot
 * and removes the handle. The other calls turn the caller's pointer into a shared pointer through
 * catalogue_of, which throws for a null or closed one. The slot's lock covers creation, removal
 * and the user count, Catalogue::mutex covers prefix and process name, and the trace level is
 * atomic.
 */
#include "base/catalogue.h"

#include <cstdarg>
#include <cstdio>

#include "platform/fork.h"
#include "platform/text.h"
#include "qvx/clsem_gen.h"
#include "qvx/clsg.h"
#include "qvx/clsk.h"
#include "qvx/clsu.h"

using namespace qvx;

namespace {

// Registered during static initialisation. A child forked while another thread holds the mutex
// would otherwise inherit it locked, with no thread left to unlock it.
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return Catalogue::mutex; });

constexpr int kSlot = 22;

HandleTable<clsemcx, Catalogue>& catalogues() noexcept { return HandleTable<clsemcx, Catalogue>::only(); }

// A message passes when its level is below the one set: at trace level 4 a message of level 4 is
// dropped, at 5 it goes out. The text is cut to 2047 characters and passed on as an argument of
// "%s", so percent signs in it are not read as a format again.
QVX_PRINTF(3, 4) void trace(const Catalogue& catalogue, uint32_t level, const char* format, ...) {
  if (level >= catalogue.trace_level || !catalogue.callbacks.tracef) return;
  va_list arguments;
  va_start(arguments, format);
  char text[2048];
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  catalogue.callbacks.tracef(catalogue.callbacks.tracectx, nullptr, level, "%s", text);
}

// Runs with the slot locked, so an exception must not get out; noexcept ends the process instead.
// The callback record is copied, so the caller's own need not outlive the call.
clsemcx* make(const clscb* callbacks, uint32_t flags) noexcept {
  auto catalogue = std::make_shared<Catalogue>();
  catalogue->callbacks = callbacks ? *callbacks : *clskgcbGetDefaultCallbacks();
  catalogue->is_threaded = flags & CLSEM_THREADED;
  char host[256];
  clsuhost(host, sizeof host, nullptr);
  catalogue->host = host;
  return catalogues().add(std::move(catalogue));
}

uint32_t get_text(clsemcx* context, const char* function, std::string Catalogue::*field, char* buffer,
                  size_t size) {
  put(buffer, size, catalogue_of(context, function)->text(field));
  return CLSEM_OK;
}

// A function of its own for the sake of noexcept: failing to allocate ends the process here, while
// the error of catalogue_of can still leave set_text as an exception.
void assign(std::string& field, const char* text) noexcept { field = text; }

uint32_t set_text(clsemcx* context, const char* function, std::string Catalogue::*field, const char* text) {
  const auto catalogue = catalogue_of(context, function);
  const std::lock_guard lock(Catalogue::mutex);
  assign((*catalogue).*field, text ? text : "");
  return CLSEM_OK;
}

}  // namespace

namespace qvx {

// The shared pointer keeps the catalogue alive for the caller even if another thread closes it
// meanwhile.
std::shared_ptr<Catalogue> catalogue_of(clsemcx* context, const char* function) {
  if (!context) catalogue_fatal(format("unexpected NULL clsemcx at %s 1\n", function));
  auto catalogue = catalogues().find(context);
  if (!catalogue) {
    catalogue_fatal(
        format("bad magic in clsemcx %p at %s 1, no longer open\n", static_cast<void*>(context), function));
  }
  return catalogue;
}

void check_language(const char* language, const char* territory) {
  if (language && !territory) catalogue_fatal("clsem_getLangInternal: lang with no terr\n");
  if (territory && !language) catalogue_fatal("clsem_getLangInternal: terr with no lang\n");
}

void catalogue_fatal(const std::string& text) {
  const std::string message = "CLSEM FATAL: " + text;
  // CLSEM_END must close the list, or add_items would read past the arguments.
  clskThrowCodeLSF("ruvo", "clsu", "clsem_fatal", "2665", 220, CLSEM_TEXT, message.c_str(), CLSEM_END);
}

}  // namespace qvx

uint32_t clsem_init(clsemcx** context, const clscb* callbacks, uint32_t flags, uint32_t, const char* language,
                    const char* territory) {
  clsgInit();  // one reference for each life of the catalogue; the others go back below
  clsgLock(kSlot);
  *context = static_cast<clsemcx*>(clsgGet(kSlot));
  const bool is_new = !*context;
  // True when just one of the two is given. The error leaves as an exception, so lock and
  // reference go back first. Those who join an existing catalogue are not checked.
  if (is_new && !language != !territory) {
    clsgUnlock(kSlot);
    clsgTerm();
    check_language(language, territory);  // throws
  }
  if (is_new) {
    *context = make(callbacks, flags);
    clsgSet(kSlot, *context);
  }
  // Looked up and counted before the unlock, so that a clsem_term in another thread cannot remove
  // the catalogue in between.
  const auto catalogue = catalogues().find(*context);
  const uint32_t users = ++catalogue->users;
  clsgUnlock(kSlot);
  if (!is_new) clsgTerm();
  trace(*catalogue, 4, "clsem %p now has %d references\n", static_cast<void*>(*context), int(users));
  return CLSEM_OK;
}

uint32_t clsem_term(clsemcx* context) {
  const auto catalogue = catalogue_of(context, "clsem_term");
  clsgLock(kSlot);
  const uint32_t left = --catalogue->users;
  // Slot and handle go under one lock, so clsem_init finds either a catalogue in use or an empty
  // slot.
  if (left == 0) {
    clsgSet(kSlot, nullptr);
    catalogues().remove(context);
  }
  clsgUnlock(kSlot);
  if (left == 0) {
    clsgTerm();
  } else {
    trace(*catalogue, 4, "clsem_term sees %d left, staying\n", int(left));
  }
  return CLSEM_OK;
}

uint32_t clsem_getLangContexts(clsemcx* context, const char* language, const char* territory, void** nls,
                               void** language_handle, void** format_context) {
  catalogue_of(context, "clsem_getLangContexts");
  check_language(language, territory);
  // Its address serves as a non-null value for all three results; there is nothing behind it to
  // release.
  static char english;
  for (void** const out : {nls, language_handle, format_context}) {
    if (out) *out = &english;
  }
  return CLSEM_OK;
}

uint32_t clsem_getPrefix(clsemcx* context, char* buffer, size_t size) {
  return get_text(context, "clsem_getPrefix", &Catalogue::prefix, buffer, size);
}
uint32_t clsem_setPrefix(clsemcx* context, const char* prefix) {
  return set_text(context, "clsem_setPrefix", &Catalogue::prefix, prefix);
}
uint32_t clsem_getProcName(clsemcx* context, char* buffer, size_t size) {
  return get_text(context, "clsem_getProcName", &Catalogue::process_name, buffer, size);
}
uint32_t clsem_setProcName(clsemcx* context, const char* name) {
  return set_text(context, "clsem_setProcName", &Catalogue::process_name, name);
}

// Returns the level that was set before, not a status: the first call on a new catalogue gives 0.
uint32_t clsem_setTraceLevel(clsemcx* context, uint32_t level) {
  return catalogue_of(context, "clsem_setTraceLevel")->trace_level.exchange(level);
}
uint32_t clsem_getTraceLevel(clsemcx* context) {
  return catalogue_of(context, "clsem_getTraceLevel")->trace_level;
}

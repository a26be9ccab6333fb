/*
 * Starts, shares and ends the trace output of the message layer. The first context starts the
 * diagnostic service, registers two components and picks the writer; later ones only raise a
 * count, and the last to close ends everything. Levels come from the environment, from clsctrace
 * or from a debug command, and all these paths run under the global mutex. The helpers in the
 * unnamed namespace take no lock themselves and rely on their callers for it. Fork handlers see to
 * it that a child never inherits a mutex locked by a thread it doesn't have.
 */
#include "msg/global.h"

#include <algorithm>
#include <iterator>

#include "msg/context.h"
#include "msg/network_trace.h"
#include "msg/trace.h"
#include "platform/environment.h"
#include "platform/home.h"
#include "platform/immortal.h"
#include "platform/text.h"
#include "qvx/clsc_trace.h"
#include "qvx/clscfp.h"
#include "qvx/clsd.h"
#include "qvx/clsd_service.h"
#include "qvx/clsd_settings.h"
#include "qvx/clsg.h"

using namespace qvx;

namespace qvx {

Tracer& message_tracer() {
  static constinit Tracer tracer;
  return tracer;
}

MessageGlobal& message_global() {
  static Immortal<MessageGlobal> global;
  return *global;
}

namespace {

constexpr int kSlot = 6;
constexpr const char* kMessages = "COMMVOREL";
constexpr const char* kNetwork = "COMMNS";

// A start or an end may take long, so a fork doesn't wait for it.

constinit thread_local bool has_lock = false;  // in a thread that forks

// Runs in the forking thread, which notes for itself whether it got the mutex. Only then may the
// handlers after the fork unlock it.
void before_fork() { has_lock = message_global().mutex.try_lock(); }

void after_fork() {
  if (has_lock) message_global().mutex.unlock();
}

// With the lock, the state was at rest when it was copied and the child goes on with it. Without
// it, another thread was in the middle of a change, and that thread doesn't exist here.
void after_fork_in_child() {
  if (has_lock) return after_fork();
  leave_to_parent(message_global());
}

constinit ForkHandler at_fork{before_fork, after_fork, after_fork_in_child};
const bool learns_of_forks = add_fork_handler(at_fork);

// The tracer keeps the address that this returns, so the writers are in a list, whose elements
// don't move when others are added. An equal pair of function and argument is reused, so repeated
// starts with one writer don't make the list grow.
CallersWriter* keep(MessageGlobal& global, const CallersWriter& writer) {
  const auto known = std::ranges::find(global.writers, writer);
  return known == global.writers.end() ? &global.writers.emplace_back(writer) : &*known;
}

// The text is finished already; "%s" keeps its percent signs from being read as conversions.
void write_to_caller(void* context, uint32_t, const char* text) {
  const auto& writer = *static_cast<const CallersWriter*>(context);
  writer.write(writer.argument, "%s", text);
}

/// Starts the diagnostic service, or joins it. False when lines have no log to go to.
bool start_diagnostics(MessageGlobal& global) {
  vorelwcfg settings{};
  settings.log_name = settings.trace_name = settings.alerts = "clsc";
  settings.process_name = "client";
  settings.max_log_size = settings.max_trace_size = 0xA00000;
  settings.log_copies = settings.trace_copies = 3;
  settings.flags = 3;  // all programs share the files, or there would soon be thousands of them
  uint32_t status = 0;
  const int32_t result = clsdinit(vorelwconfig, &settings, nullptr, 0, 0, &status);
  // Kept apart from the answer: with result 2 and no log the service has started all the same, and
  // end() must call clsdterm for it.
  global.has_started_diagnostics = result != -1;
  if (result != -1 && !(result == 2 && status & CLSD_STATUS_NO_LOG)) return true;
  clsdserr("clsc_ginit: CLSD initialization failed, rc %d, ecode %d\n", result, int(status));
  return false;
}

bool register_components(MessageGlobal& global) {
  global.messages = clsdcompreg("XARP communication layer", kMessages, 1024, 0, 0, 0);
  if (!global.messages) {
    clsdprintft(nullptr, 0, "clsc_ginit: clsdcompreg (CLSC)failed for gctx %p", static_cast<void*>(&global));
    return false;
  }
  // Set before the second registration, so that a failure there can be traced through the first
  // component.
  message_tracer().context = global.messages;
  global.network = clsdcompreg("NS communication layer", kNetwork, 1024, 0, 0, 0);
  if (!global.network) {
    MSG_TRACE(0, "clsc_ginit: clsdcompreg (NS) failed");
    return false;
  }
  char directory[512] = "";
  // On failure the directory stays empty, which the functions below take to mean that there is
  // none.
  if (clsdget_logdir(directory, sizeof directory) >= 0) global.log_directory = directory;
  return true;
}

/// The level that a variable sets; 0 when it has no number.
uint16_t level_from(const char* variable) {
  const auto level = env(variable, 9);
  return level ? to_number<uint16_t>(*level).value_or(0) : 0;
}

/// The component gets the level too: it holds back what is above its own.
void set_message_level(const MessageGlobal& global, uint32_t level) {
  message_tracer().level = level;
  if (global.traces_to_diagnostics) clsdset_loglvl(global.messages, level);
}

bool set_network_level(uint32_t level, const std::string& directory) {
  const uint32_t old_level = network_tracer().level;
  // An unchanged level counts as success and starts nothing anew, even if the directory differs.
  if (level == old_level) return true;
  MSG_TRACE(3, "clsc_set_trace_attr_common: setting NS trace %u  to %u\n", old_level, level);
  if (!trace_network(level, directory)) {
    MSG_TRACE(0, "clsc_set_trace_attr_common: failed to set trace level\n");
    return false;
  }
  MSG_TRACE(3, "clsc_set_trace_attr_common: Set trace level to %u file %s\n", level, kNetworkTraceFile);
  return true;
}

void set_levels_from_environment(const MessageGlobal& global) {
  set_message_level(global, level_from("CLSC_TRACE_LVL"));
  const uint16_t network_level = level_from("CLSC_NSTRACE_LVL");
  // The message level is set even when it is 0, but a network level of 0 leaves the network trace
  // as it is.
  if (network_level == 0) return;
  clsdset_loglvl(global.network, network_level);
  if (global.log_directory.empty()) {
    MSG_TRACE(0, "clsc_set_clsd_NS_trace: called before init completed\n");
  } else if (!set_network_level(network_level, global.log_directory)) {
    MSG_TRACE(0, "clsc_set_clsd_NS_trace: NS trace failed");
  }
}

// Without the diagnostic service it goes on, with the caller's writer or none, but a component
// that can't be registered is a failure. The caller must then run end(), as clsgInit has been
// called by that time.
uint32_t begin(MessageGlobal& global, clsctracefn trace, void* argument) {
  clsgInit();
  Tracer& tracer = message_tracer();
  // What an earlier start left is cleared here. write_to_caller follows its context without a
  // check, so the writer goes before the context here and is set after it below.
  tracer.writer = nullptr;
  tracer.context = nullptr;
  global.log_directory.clear();
  global.traces_to_diagnostics = false;
  if (start_diagnostics(global)) {
    if (!register_components(global)) return CLSC_FAILED;
    // With a writer of the caller's, the components are registered, but the lines and levels don't
    // go to them.
    global.traces_to_diagnostics = !trace;
  }
  if (trace) {
    tracer.context = keep(global, {trace, argument});
    tracer.writer = write_to_caller;
  }
  if (global.traces_to_diagnostics) set_levels_from_environment(global);
  clsgSet(kSlot, &global);
  return CLSC_DONE;
}

// Also cleans up after a start that failed halfway, so it ends the diagnostic service only if that
// was started. The kept writers stay.
void end(MessageGlobal& global) {
  clsgSet(kSlot, nullptr);
  network_tracer().level = message_tracer().level = 0;
  if (global.has_started_diagnostics) clsdterm();
  clsgTerm();
}

/// The "log" directory of the resource services' home, unless the log has a directory.
std::string network_trace_directory(const MessageGlobal& global) {
  // The service's own directory wins, then the home's; "." is the last resort.
  if (!global.log_directory.empty()) return global.log_directory;
  const auto home = home_from("QVX_VOREL_HOME", 511);
  return home ? *home + "/log" : ".";
}

/// Levels of 0 are taken from the environment; a network that is traced already goes on.
void set_levels(MessageGlobal& global, uint32_t level, uint32_t network_level, const char* directory,
                const char* file) {
  set_message_level(global, level ? level : level_from("CLSC_TRACE_LVL"));
  MSG_TRACE(3, "clsctrace: (%p) trace level set to %u\n", static_cast<void*>(&global),
            message_tracer().level.load());
  const uint32_t old_level = network_tracer().level;
  // A network level of 0 asks the environment only while the old level is 0 too. If the old level
  // is 3, a 0 leaves it at 3, so this function can't switch the network trace off.
  if (network_level == 0 && old_level == 0) network_level = level_from("CLSC_NSTRACE_LVL");
  if (network_level == 0) return;
  MSG_TRACE(3, "clsctrace: NS trace change, ol %u, nl %u, tfn %s\n", old_level, network_level,
            file ? file : kNetworkTraceFile);
  if (!set_network_level(network_level, directory ? directory : network_trace_directory(global))) {
    MSG_TRACE(0, "clsctrace: NS trace failed");
  }
}

void tell_level_change(uint32_t caller, const char* component, uint32_t from, uint32_t to) {
  MSG_TRACE(0, "clscparse_dbgcmd: Caller %u changing component %s trace level from %u to %u\n", caller,
            component, from, to);
}

// Unlike set_levels, this takes a level of 0 as it is, so a debug command can lower the network
// trace to 0. The change is announced before it is tried, and also when the level stays the same.
void take_network_level(const MessageGlobal& global, uint32_t level, uint32_t caller) {
  const uint32_t old_level = network_tracer().level;
  tell_level_change(caller, kNetwork, old_level, level);
  if (level == old_level) return;
  if (global.log_directory.empty()) {
    MSG_TRACE(0, "clsc_set_clsd_NS_trace: called before init completed\n");
    return;
  }
  MSG_TRACE(3, "clsc_set_clsc_NS_trace: NS trace change, dir '%s', ol %u, nl %u, tfn %s\n",
            global.log_directory.c_str(), old_level, level, kNetworkTraceFile);
  if (set_network_level(level, global.log_directory)) {
    MSG_TRACE(3, "clscparse_dbgcmd: successfully reset NS trace\n");
  } else {
    MSG_TRACE(0, "clsc_set_clsd_NS_trace: NS trace failed");
    MSG_TRACE(0, "clscparse_dbgcmd: bad return %u from clsc_set_clsd_NS_trace\n", CLSC_FAILED);
  }
}

}  // namespace

// Only the first context's writer and argument are used; for later contexts they are ignored.
uint32_t open_message_global(clsctracefn trace, void* argument) {
  MessageGlobal& global = message_global();
  const std::lock_guard lock(global.mutex);
  const bool is_first = global.contexts == 0;
  try {
    const uint32_t status = is_first ? begin(global, trace, argument) : CLSC_DONE;
    if (status != CLSC_DONE) return end(global), status;
    // With the diagnostic service, begin() has read the environment already. This does it for the
    // other cases, where the log directory may be empty.
    if (is_first && !global.traces_to_diagnostics) set_levels(global, 0, 0, nullptr, nullptr);
  } catch (const std::bad_alloc&) {
    if (is_first) end(global);
    throw;
  }
  // Counted last: after a failed start the count is still 0, so the next caller starts afresh as
  // the first.
  ++global.contexts;
  return CLSC_DONE;
}

void close_message_global(uint32_t process) {
  MessageGlobal& global = message_global();
  const std::lock_guard lock(global.mutex);
  // A context from before a fork may be closed in a child that has begun a new global. Its count
  // is not in there: taking 1 from 0 would wrap to 4294967295.
  if (global.process != process) return;
  if (--global.contexts == 0) end(global);
}

}  // namespace qvx

void clsctrace(clscctx* context, uint16_t level, uint16_t option, uint32_t network_level,
               const char* directory, const char* file) try {
  // The context only has to exist; the levels set here hold for the whole process.
  if (!contexts().find(context)) return;
  MessageGlobal& global = message_global();
  const std::lock_guard lock(global.mutex);
  global.option = option;
  set_levels(global, level, network_level, directory, file);
} catch (const std::bad_alloc&) {
  // The levels stay as they are.
}

void clscparse_dbgcmd(const char* name, void*, uint32_t caller) try {
  MessageGlobal& global = message_global();
  const std::lock_guard lock(global.mutex);
  // Must come before the components are compared, since end() leaves their old pointers in place.
  if (global.contexts == 0) {
    constexpr const char* kNoGlobal = "clscparse_dbgcmd:  no global context!\n";
    clsdinited() ? clsdprintft(nullptr, 0, kNoGlobal) : clsdserr(kNoGlobal);
    return;
  }
  if (!clsdinited()) {
    clsdserr("clscparse_dbgcmd: CLSC not registered with CLSD\n");
    return;
  }
  const clsdcid* const component = clsdgetcompid(name);
  if (!component) return;
  const uint32_t level = log_level_of(component);
  if (component == global.messages) {
    tell_level_change(caller, kMessages, message_tracer().level, level);
    // The level was read from the component itself, so only the tracer has to follow.
    // set_message_level would also write it back.
    message_tracer().level = level;
  } else if (component == global.network) {
    take_network_level(global, level, caller);
  }
} catch (const std::bad_alloc&) {
  // The levels stay as they are.
}

// The code is the index into the table, so the names must keep the order of the codes: 4 gives
// "clsretOutofMemory", while 10 is past the last name.
const char* clsret_translate(uint32_t code) {
  constexpr const char* kNames[] = {
      "clsretSuccess",        "clsretFail",        "clsretNotSupported",
      "clsretMoreData",       "clsretOutofMemory", "clsretInvalidArgument",
      "clsretInvalidContext", "clsretResolveFail", "clsretAgain",
      "clsretSystem",
  };
  if (code < std::size(kNames)) return kNames[code];
  return code == 0x7FFFFFFF ? "clsretUnknown" : "(uknown)";
}

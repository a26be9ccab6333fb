// Starting what a context stands on.

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "platform/environment.h"
#include "platform/home.h"
#include "platform/host.h"
#include "platform/text.h"
#include "profile/cache/caches.h"
#include "profile/core/trace.h"
#include "profile/keys/security.h"
#include "qvx/clsk.h"
#include "qvx/clskiveo_tools.h"
#include "qvx/clsu.h"
#include "qvx/clsu_level.h"
#include "qvx/zelk.h"
#include "qvx/zelk_attribute.h"

namespace qvx::profile {
namespace {

constexpr char kComponent[] = "KIVEO";
constexpr char kLevelList[] = "QVX_DAEMON_LOGGING_LEVELS";

// Only the three lowest flag bits reach ZELK: flags of 0x19 are handed on as 0x1.
constexpr uint32_t kHandedOnToZelk = 0x7;

// Both lengths leave out the closing zero byte, as the buffer in node_name shows.
constexpr size_t kLongestHome = 259, kLongestName = 255;

constexpr int kNoDiscovery = 2311, kNoCommunication = 2313;

// The argument is the context that start passed to qvx_xml_create, so the context must stay at its
// address while that XML object exists. Errors 125 and 126 are warnings and are dropped below a
// dependent trace level of 3; other numbers are traced at level 0.
void trace_xml_error(void* argument, const char* message, uint32_t error) {
  constexpr uint32_t kFirstWarning = 125, kLastWarning = 126;
  const auto& context = *static_cast<const Context*>(argument);
  const bool is_warning = error >= kFirstWarning && error <= kLastWarning;
  if (is_warning && context.dependent_trace_level < 3) return;
  KIVEO_TRACE(context, 0, "Kiveo XML %s %s (%d): %s", is_warning ? "warning" : "error",
              clsxutil_getXmlErrStr(error), int(error), message);
}

/// What the caller keeps isn't ended here.
template <class T>
std::shared_ptr<T> shared(T* given) {
  // An empty deleter lets one member type hold both given and self-made objects. A given object
  // has to outlive the context's use of it.
  return {given, [](T*) {}};
}

// An unset variable counts as false, and case doesn't matter: "TRUE" is true.
bool is_true_in_environment(const char* variable) { return iequals(env(variable, 63).value_or(""), "true"); }

std::string process_id_text(const Context& context) {
  char* text = nullptr;
  if (!clsugetpidstring(&text, nullptr)) KIVEO_FAIL(context, CLSKIVEO_ERR, "no process id");
  // Copied first, because the text is freed on the next line.
  const std::string id = text;
  clsuslmfree(nullptr, text);
  return id;
}

std::string node_name(const Context& context) {
  char name[kLongestName + 1];
  if (!clsuhost(name, sizeof name, nullptr)) KIVEO_FAIL(context, CLSKIVEO_NO_HOSTNAME, "no host name");
  return name;
}

std::string machine_name(const Context& context) {
  std::string name = host_name();
  if (name.empty() || name.size() >= kLongestName) {
    KIVEO_FAIL(context, CLSKIVEO_NO_HOSTNAME, "no machine name");
  }
  clsublesshost(name.data());
  // clsublesshost works on the characters in place and can't change the string's size. Building a
  // new string from c_str() cuts it at the first zero byte: one written at index 5 of a
  // 13-character name leaves 5 characters.
  return name.c_str();
}

}  // namespace

// The later initialisers read from the member tool, since given_tool has been moved from; it must
// not be null. Discovery, XML, network, ZELK and signatures are set up in start, not here.
Context::Context(std::shared_ptr<clskvxctx> given_tool, uint32_t flags, uint32_t identity)
    : flags(flags),
      identity(identity),
      tool(std::move(given_tool)),
      callbacks(tool->callbacks),
      component(tool->component),
      exception_layer(&callbacks, component, is_threaded()),
      security(std::make_unique<Security>(*this)),
      caches(std::make_unique<Caches>(*this)) {}

Context::~Context() {
  stop();
  // A handle that the caller gave is left alone. For an own one the ZELK context goes first, then
  // the library that it belongs to.
  if (owns_zelk_) {
    zelkDestroyF(ZELK_HERE, zelk, 0);
    zelkShutdownF(ZELK_HERE, 0);
  }
}

// The order matters: the environment settles the trace levels that later steps hand on, and the
// XML object must exist before the signature context that is built on it. Each part that the
// caller gives is used instead of a new one. Keys come last, and not at all under
// CLSKIVEO_NO_ZELK.
void Context::start(int32_t level, const clskiveoinitparams& given) {
  read_environment(level);
  start_discovery(given.discovery);
  xml = given.xml ? shared(given.xml)
                  : std::shared_ptr<qvx_xml>(qvx_xml_create(trace_xml_error, this), qvx_xml_destroy);
  if (!xml) throw Failure(CLSKIVEO_MEMORY);
  start_network(given.network);
  start_zelk(given.zelk);
  start_signatures(given.signatures);
  if (!(flags & CLSKIVEO_NO_ZELK)) start_security();
}

void Context::read_environment(int32_t level) {
  has_test_options = is_true_in_environment("QVX_ENVIRON_OPTS");
  if (has_test_options) {
    home = env("T_RUVO_WORK", kLongestHome).value_or("");
    // The test options alone don't make a test environment; a work directory must be named too,
    // and it then takes precedence over both home variables below.
    is_test = !home.empty();
  }
  // Needs is_test from above, and must come before the first trace so that the level is already in
  // force.
  const char* const source = choose_trace_level(level);
  process_id = process_id_text(*this);
  host = node_name(*this);
  machine = machine_name(*this);
  if (has_test_options) KIVEO_TRACE(*this, 3, "%s in effect", "QVX_ENVIRON_OPTS");
  if (is_test) {
    KIVEO_TRACE(*this, 3, "Warning: Kiveo is running in a test environment (%s='%s' defined).", "T_RUVO_WORK",
                home.c_str());
    read_test_cluster();
  }
  for (const char* variable : {"QVX_VOREL_HOME", "QUARVEX_HOME"}) {
    // The first variable with a value wins, so QUARVEX_HOME counts only when QVX_VOREL_HOME gives
    // nothing.
    if (home.empty()) home = home_from(variable, kLongestHome).value_or("");
  }
  if (home.empty()) KIVEO_FAIL(*this, CLSKIVEO_INIT_FAILED, "unable to get value for %s", "QUARVEX_HOME");
  KIVEO_TRACE(*this, 1, "'%s' in effect as Kiveo home base.", home.c_str());
  // The value for complog compares pointers, not text. That works because choose_trace_level
  // returns kLevelList itself when the level came from the list.
  KIVEO_TRACE(*this, 1,
              "Kiveo pid=%s, %s comp tracelevel=%d, depcomp tracelevel=%d, tlsrc:%s, apitl:%d, complog:%d, "
              "tstenv:%d, devenv:%d, envopt:%d, flags=%x",
              process_id.c_str(), kComponent, int(trace_level), int(dependent_trace_level), source,
              int(level), source == kLevelList, is_test, clsuInDevelopmentMode(), has_test_options, flags);
}

void Context::read_test_cluster() {
  constexpr char kVariable[] = "CSS_CLUSTERNAME";
  test_cluster = env(kVariable, kLongestName).value_or("");
  if (test_cluster.empty()) {
    KIVEO_TRACE(*this, 0,
                "Warning: %s undefined in test environment - single local kiveo client connect expected.",
                kVariable);
  } else {
    KIVEO_TRACE(*this, 1, "Warning: kiveo client taking test environment cluster name %s=%s", kVariable,
                test_cluster.c_str());
  }
}

/// A level of 3000 and more is also meant for what the context stands on. Answers where the level is from.
const char* Context::choose_trace_level(int32_t wanted) {
  constexpr uint32_t kForAll = 3000;
  const char* source = kLevelList;
  uint32_t level = 0;
  const bool is_listed = clsu_get_ENV_level(kLevelList, kComponent, &level) == 0;
  // Outside a test the tool's own variable counts only if the list doesn't name the component. In
  // a test it replaces the listed level, even with a lower one.
  if (const auto own = int32_t(clskiveou_GetEnvTraceLevel()); own > 0 && (is_test || !is_listed)) {
    level = uint32_t(own);
    source = "KIVEO_TRACELEVEL";
  }
  // The caller can raise the level but not lower it: a wanted 2 against a listed 3 changes
  // nothing, and the source stays the list.
  if (wanted > 0 && uint32_t(wanted) > level) {
    level = uint32_t(wanted);
    source = "init";
  }
  // Takes the 3000 off and gives the rest to both levels: 3004 becomes 4 and 4, while a plain 4
  // leaves dependent_trace_level as it was.
  if (level >= kForAll) dependent_trace_level = level -= kForAll;
  trace_level = level;
  clsdset_loglvl(component, level);
  return source;
}

void Context::start_discovery(rd_cx* given) {
  if (given) discovery = shared(given);
  if (given || flags & CLSKIVEO_NO_DISCOVERY) return;
  // The callbacks are copied byte by byte into discovery's own type, so a difference in size has
  // to stop the build.
  static_assert(sizeof(rdcb) == sizeof(clscb));
  rdcb discovery_callbacks;
  std::memcpy(&discovery_callbacks, &callbacks, sizeof callbacks);
  rd_cx* made = nullptr;
  const uint32_t result =
      rd_cxInit(&made, handle, flags & kHandedOn, dependent_trace_level, &discovery_callbacks, nullptr);
  if (result == RDRET_OK) {
    discovery = {made, rd_cxTerm};
    return;
  }
  const uint32_t status = result == RDRET_NO_MEMORY ? CLSKIVEO_MEMORY : CLSKIVEO_RD_ERR;
  KIVEO_TRACE_RESULT(*this, 0, status, "Error initializing RD. rderr=%s (%d)", rdret_ToString(result),
                     int(result));
  // A tolerant context goes on with an empty discovery pointer, but running out of memory ends the
  // start regardless. The alert is raised only when the start is really given up.
  if (status != CLSKIVEO_MEMORY && flags & CLSKIVEO_TOLERANT) return;
  alert(kNoDiscovery, {rdret_ToString(result), std::to_string(result).c_str()});
  throw Failure(status);
}

// Unlike discovery and ZELK, a failure here ends the start even for a tolerant context.
void Context::start_network(clsinetctx* given) {
  if (given) {
    network = shared(given);
    return;
  }
  clsinetctx* made = nullptr;
  const uint32_t result = clsinet_init(&made, &callbacks, flags & kHandedOn);
  if (result != clsretSuccess) {
    KIVEO_FAIL(*this, CLSKIVEO_ERR, "Error initializing CLSINET. clsret=%d", int(result));
  }
  network = {made, clsinet_term};
}

void Context::start_zelk(uint64_t given) {
  zelk = given;
  if (given || flags & CLSKIVEO_NO_ZELK) return;
  // One result serves both steps, so the report below names whichever failed. owns_zelk_ becomes
  // true only when both succeed, which is what the destructor goes by.
  uint32_t result = zelkInitializeF(ZELK_HERE, &callbacks, flags & kHandedOnToZelk);
  if (result == zelkretSuccess) {
    result = zelkContextF(ZELK_HERE, &zelk, flags & kHandedOnToZelk);
    owns_zelk_ = result == zelkretSuccess;
    // The library was initialised but has no context, and the destructor won't shut it down
    // without owns_zelk_, so it's done here.
    if (!owns_zelk_) zelkShutdownF(ZELK_HERE, 0);
  }
  if (owns_zelk_) {
    zelkSetAttributeNativeF(ZELK_HERE, zelk, "traceLevel", &dependent_trace_level,
                            sizeof dependent_trace_level, 0);
    return;
  }
  // Whatever the failed call may have left in the handle is discarded, so a tolerant context goes
  // on with 0.
  zelk = 0;
  const uint32_t status = status_of_zelk(result);
  KIVEO_TRACE_RESULT(*this, 0, status, "Error initializing ZELK. zelkerr=%s (%d)", zelkretTranslate(result),
                     int(result));
  if (status != CLSKIVEO_MEMORY && flags & CLSKIVEO_TOLERANT) return;
  alert(kNoCommunication, {zelkretTranslate(result), std::to_string(result).c_str()});
  throw Failure(status);
}

void Context::start_signatures(clsxdsigctx* given) {
  constexpr uint32_t kForProfiles = 0x800;
  if (given) {
    signatures = shared(given);
    return;
  }
  clsxdsigctx* made = nullptr;
  const uint64_t result = clsxdsig_Init(&callbacks, (flags & kHandedOn) | kForProfiles, dependent_trace_level,
                                        0xFFFFFFFF, xml.get(), nullptr, &made);
  // Success is judged by the pointer; the result only serves the message.
  if (!made) {
    KIVEO_FAIL(*this, CLSKIVEO_ERR, "Error creating XML-DSIG signing context: CLSX error (%d)", int(result));
  }
  // clsxdsig_Term wants the address of a pointer, so the deleter passes that of its own parameter.
  signatures = {made, [](clsxdsigctx* context) { clsxdsig_Term(&context); }};
}

/// Whatever fails here has the same result.
void Context::start_security() {
  try {
    security->start();
  } catch (const Failure& failure) {
    // A tolerant context starts without its keys, and this leaves no trace entry.
    if (flags & CLSKIVEO_TOLERANT) return;
    KIVEO_TRACE_RESULT(*this, 0, failure.status, "Error getting certkeys.");
    // The caller sees CLSKIVEO_ERR whatever the cause; the real status is only in the trace.
    throw Failure(CLSKIVEO_ERR);
  }
}

}  // namespace qvx::profile

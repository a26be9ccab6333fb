#pragma once

#include <atomic>
#include <cstdarg>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/exception_layer.h"
#include "platform/stop_sign.h"
#include "platform/thread.h"
#include "profile/core/daemon_urls.h"
#include "profile/core/failure.h"
#include "profile/core/open_calls.h"
#include "qvx/clskiveo.h"

namespace qvx::profile {

class Caches;
class Security;

/// What stands behind a clskiveocx. Profiles keep theirs alive.
///
/// What is constant is set while the context is made. Whoever touches discovery holds its mutex, but not
/// while time passes or a daemon is asked.
class Context {
 public:
  using Handle = clskiveocx;
  static constexpr char kInvalid[] = "invalid clskiveocx context tag";
  static constexpr uint32_t kHandedOn = 0x7f;  ///< flags that what it stands on gets too

  Context(std::shared_ptr<clskvxctx> tool, uint32_t flags, uint32_t identity);
  Context(const Context&) = delete;
  ~Context();

  /// Starts what the context stands on, after the handle is set. `level` is the trace level that the caller
  /// wants at least. Throws Failure.
  void start(int32_t level, const clskiveoinitparams& given);

  /// Ends all waits and the thread in the background.
  void stop();
  bool is_stopped() const { return stop_.is_given(); }

  /// Waits, and says whether the context is still in use then.
  bool wait(uint32_t milliseconds) const;

  // Memory for callers. Without any the process ends.
  void* allocate(uint64_t size, const char* function = "clskiveoAlloc") const;
  void release(void* memory) const;
  char* copy(std::string_view text) const;

  // Traces: use the macros of profile/core/trace.h. A line that finds no memory is lost, like an alert.
  bool wants(uint32_t level) const { return level <= trace_level && level <= component_level(); }
  void trace(const char* function, uint32_t level, const char* format, ...) const QVX_PRINTF(4, 5);
  void vtrace(const char* function, uint32_t level, const char* format, va_list arguments) const
      QVX_PRINTF(4, 0);

  /// Traces a text in pieces of 90 bytes.
  void trace_text(const char* function, uint32_t level, std::string_view text) const;
  /// The same for what was found in a profile's place, unless it's something else: who owns the folder can
  /// put a link to a secret there, and may read the log.
  void trace_cached(const char* function, uint32_t level, std::string_view text) const;

  /// Raises message `number` of the product VOREL with the texts that it asks for. `always`: also when the
  /// caller wants no alerts.
  void alert(int number, std::initializer_list<const char*> texts = {}, bool always = false) const;

  bool is_threaded() const { return flags & (CLSKIVEO_THREADED | CLSKIVEO_THREADS); }

  clskiveocx* handle = nullptr;
  const uint32_t flags;
  const uint32_t identity;
  std::atomic<uint32_t> trace_level = 0;
  uint32_t dependent_trace_level = 0;  ///< of what the context stands on

  std::string host;     ///< the node: short and in lower case
  std::string machine;  ///< the same of the machine, which can play several nodes
  std::string process_id;
  std::string home;               ///< holds keys and cached profiles, in folders of their own
  bool has_test_options = false;  ///< variables that only tests set are read
  bool is_test = false;           ///< works in a directory of its own
  std::string test_cluster;

  // What the context stands on is declared in the order in which it starts, and ends in the opposite one, but
  // Zelk first. What the caller supplied is left alone.
  const std::shared_ptr<clskvxctx> tool;
  const clscb callbacks;
  clsdcid* const component;
  const ExceptionLayer exception_layer;
  std::shared_ptr<rd_cx> discovery;              ///< null without discovery
  mutable std::recursive_mutex discovery_mutex;  ///< callbacks of discovery may call again
  std::shared_ptr<qvx_xml> xml;
  std::shared_ptr<clsinetctx> network;
  uint64_t zelk = 0;  ///< 0 without communication
  std::shared_ptr<clsxdsigctx> signatures;
  const std::unique_ptr<Security> security;  ///< has no keys without communication
  const std::unique_ptr<Caches> caches;
  mutable DaemonUrls daemons;
  mutable OpenCalls calls;

  std::atomic<bool> is_daemon = false;

  /// Whether the cluster's registry can be used. A daemon that has gone into the background may try: it has
  /// no thread there that looks for it.
  bool has_registry() const { return has_registry_ || registry_watcher_.is_parents(); }
  /// Finds out whether the cluster's registry can be used, if need be in the background. Throws Failure.
  void look_for_registry();

 private:
  uint32_t component_level() const;
  void read_environment(int32_t level);
  void read_test_cluster();
  const char* choose_trace_level(int32_t wanted);
  void start_discovery(rd_cx* given);
  void start_network(clsinetctx* given);
  void start_zelk(uint64_t given);
  void start_signatures(clsxdsigctx* given);
  void start_security();
  void wait_for_registry();

  bool owns_zelk_ = false;
  std::atomic<bool> has_registry_ = false;
  StopSign stop_;
  OwnedThread registry_watcher_;
};

/// How this room measures time. Tests let it pass faster.
struct Time {
  uint32_t (*tick)();                         ///< a millisecond tick, for differences only
  uint32_t (*length)(uint32_t milliseconds);  ///< how long a wait really is
};
extern Time time_source;

}  // namespace qvx::profile

#include "css/core/global.h"

#include <pthread.h>

#include "css/daemon/failure.h"
#include "platform/environment.h"
#include "platform/text.h"
#include "qvx/clscfp.h"

namespace qvx::css {
namespace {

constexpr int kSlot = 9, kEmulationSlot = 24;

int slot_for(uint32_t flags) { return flags & CLSSS_EMULATION ? kEmulationSlot : kSlot; }

struct SlotLock {
  explicit SlotLock(int slot) : slot(slot), is_held(clsgLock(slot)) {}
  SlotLock(const SlotLock&) = delete;
  ~SlotLock() {
    if (is_held) clsgUnlock(slot);
  }

  const int slot;
  const bool is_held;
};

uint32_t trace_level() {
  const auto level = env("QVX_CSS_TRACE_LVL", 9);
  return level ? to_number<uint16_t>(*level).value_or(1) : 0;
}

}  // namespace

Diagnostics::Diagnostics() {
  vorelwcfg settings{};
  settings.log_name = settings.trace_name = settings.alerts = "css";
  settings.process_name = "client";
  settings.max_log_size = settings.max_trace_size = 0xA00000;
  settings.log_copies = settings.trace_copies = 3;
  settings.flags = 3;  // all programs share the files
  uint32_t status = 0;
  const int32_t result = clsdinit(vorelwconfig, &settings, nullptr, 0, 0, &status);
  is_started_ = result != -1;
  if (result == -1 || (result == 2 && status & CLSD_STATUS_NO_LOG)) return;
  const uint32_t level = trace_level();
  trace_component = clsdcompreg("CSSCLNT", "CSSCLNT", 3200, level, level, 0);
}

Diagnostics::~Diagnostics() {
  if (is_started_) clsdterm();
}

Global::Global(uint32_t flags)
    : registry(flags & CLSSS_THREADED), networks(flags & CLSSS_THREADED), flags_(flags) {
  if (flags & CLSSS_READ_REGISTRY) registry.only_read();
}

Global::~Global() {
  CSS_TRACE(3, "clsss_gterm: terminating connection");
  cut_connections();
  late_joins.end();
  connection_.reset();
  own_vendor_.reset();
  CSS_TRACE(3, "clsss_gterm: destroying ZELK ctx");
  CSS_TRACE(3, "clsss_gterm: Shutting down ZELK");
  route_.reset();
  CSS_TRACE(3, "clsss_gterm: Completing cleanup");
}

const bool Global::learns_of_forks_ = ::pthread_atfork(nullptr, nullptr, after_fork) == 0;

/// A forked process begins without the state of its parent, which it may neither use nor end: the daemon
/// would take what it says for the parent's words.
void Global::after_fork() {
  for (const int slot : {kSlot, kEmulationSlot}) {
    const auto parents = static_cast<Global*>(clsgGet(slot));
    if (parents && parents->route_) parents->route_->leave_to_parent();
    clsgSet(slot, nullptr);
  }
}

std::shared_ptr<Global> Global::attach(uint32_t flags) {
  if (!learns_of_forks_) throw std::bad_alloc();
  const SlotTableUse table;
  const SlotLock slot(slot_for(flags));
  if (!slot.is_held) throw Failure(CLSSRET_FAILURE);
  std::shared_ptr<Global> global;
  if (const auto found = static_cast<Global*>(clsgGet(slot.slot))) {
    global = found->self_;
  } else {
    global = std::make_shared<Global>(flags);
    global->self_ = global;
    clsgSet(slot.slot, global.get());
  }
  ++global->contexts_;
  return global;
}

uint32_t Global::detach() {
  std::shared_ptr<Global> ending;
  const SlotLock slot(slot_for(flags_));
  const bool is_last = --contexts_ == 0;
  if (!slot.is_held) return CLSSRET_FAILURE;
  if (!is_last || clsgGet(slot.slot) != this) return CLSSRET_SUCCESS;
  CSS_TRACE(3, "clsssterm: terminating gbl ctx %p", static_cast<void*>(this));
  cut_connections();  // other threads may still wait there, also to be let in
  clsgSet(slot.slot, nullptr);
  ending = std::move(self_);
  return CLSSRET_SUCCESS;
}

Connection& Global::daemon() const {
  if (!is_connected()) throw Failure(CLSSRET_COMM);
  return *connection_;
}

std::unique_ptr<Connection> Global::connect_further() const {
  return std::make_unique<Connection>(route_->connect_further());
}

void Global::use_vendor(slosError* error, const clsssfunctions& functions, void* functions_context) {
  const std::lock_guard lock(setting_up_);
  if (own_vendor_) return;
  own_vendor_ = std::make_unique<Vendor>(error, functions, functions_context);
  vendor_.store(own_vendor_.get(), std::memory_order_release);
}

void Global::trace_connection(uint16_t level) {
  const std::lock_guard lock(route_mutex_);
  if (!route_) throw Failure(CLSSRET_FAILURE);
  route_->trace(level);
}

/// The way to the daemon, which is made when there is none. Throws Failure.
Route& Global::route() {
  const std::lock_guard lock(route_mutex_);
  if (!route_) route_ = surroundings.make_route(is(CLSSS_THREADED));
  return *route_;
}

void Global::cut_connections() {
  const std::lock_guard lock(route_mutex_);
  if (route_) route_->cut();
}

}  // namespace qvx::css

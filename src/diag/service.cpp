#include "diag/service.h"

#include <algorithm>

namespace qvx {
namespace {

thread_local bool configures = false;  // whether this thread makes the settings of the service now

}  // namespace

Service& Service::current() {
  static Service& service = *new Service;
  return service;
}

Service* Service::running() {
  Service& service = current();
  const State state = service.state_.load(std::memory_order_acquire);
  return state == started || (state == settings && configures) ? &service : nullptr;
}

int32_t Service::start(const Start& start, std::string_view user, uint32_t& status) {
  const std::lock_guard lock(life_);
  const bool first = users_.empty();
  users_.emplace_front(user);
  if (!first) return 1;

  components.begin_run();
  outputs.reset(start.callbacks, start.flags);
  int32_t result = configure(start);
  if (result != 0) status |= CLSD_STATUS_CONFIG;
  if (const uint32_t missing = outputs.missing()) {
    status |= missing;
    result = 2;
  }
  state_ = started;
  return result;
}

int32_t Service::configure(const Start& start) {
  if (!start.configure) return 0;
  struct Window {
    explicit Window(std::atomic<State>& state) : state(state) {
      configures = true;
      state = settings;
    }
    ~Window() {
      state = stopped;
      configures = false;
    }
    std::atomic<State>& state;
  } window(state_);
  return start.configure(start.context, start.value, start.flags & CLSD_INIT_THREAD);
}

std::string Service::process_name() const {
  const std::lock_guard lock(name_mutex_);
  return process_name_;
}

void Service::stop(std::string_view user) {
  const std::lock_guard lock(life_);
  if (users_.empty()) return;
  const auto found = std::find(users_.begin(), users_.end(), user);
  users_.erase(found == users_.end() ? users_.begin() : found);
  if (users_.empty()) state_ = stopped;
}

}  // namespace qvx

int32_t clsdinitx(clsdconfigfn configure, void* context, const clsdusrcbk* callbacks, uint32_t flags,
                  uint32_t value, uint32_t* status, const char* name) try {
  *status = 0;
  return qvx::Service::current().start({configure, context, callbacks, flags, value}, name, *status);
} catch (const std::bad_alloc&) {
  return -1;
}

int32_t clsdinit(clsdconfigfn configure, void* context, const clsdusrcbk* callbacks, uint32_t flags,
                 uint32_t value, uint32_t* status) {
  return clsdinitx(configure, context, callbacks, flags, value, status, "DeFaUlt");
}

int32_t clsdinited(void) { return qvx::Service::running() ? 1 : 0; }

void clsdterm(void) { clsdtermx("DeFaUlt"); }
void clsdtermx(const char* name) { qvx::Service::current().stop(name); }

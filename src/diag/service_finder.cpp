#include <pthread.h>

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <memory>

#include "diag/patient_lock.h"
#include "diag/service.h"
#include "diag/thread_role.h"
#include "osd/state_per_thread.h"
#include "platform/last_lines.h"

namespace qvx {
namespace {

/// All services of the process: one, or one for each thread that needed it.
struct Services {
  std::mutex mutex;
  std::deque<Service> all;
  std::vector<Service*> unused;  // of threads that ended
};

std::atomic<Services*> services{nullptr};  // never destroyed: threads may log until the process is gone
std::atomic<Services*> inherited_services{nullptr};  // kept, or they would count as leaked
std::atomic<Service*> service_of_process{nullptr};
constinit thread_local Service* service_of_thread = nullptr;
constinit std::atomic<const void*> called_functions[64]{};  // of the caller; no program has more

/// What exit() has all services do: write_rest() before it destroys what functions of the caller have made,
/// and prepare_exit() at last.
template <void (Service::*step)()>
void at_exit() {
  Services* const list = services;
  if (!list) return;
  std::unique_lock lock(list->mutex, std::defer_lock);
  if (thread_role == ThreadRole::user) {
    lock.lock();
  } else if (!lock.try_lock()) {
    return;  // a function of the caller calls exit(): another thread is here already, and waits for it
  }
  for (Service& service : list->all) (service.*step)();
}

/// The process ends without at_exit(), perhaps in the middle of something that the log does.
void write_last_lines_of_all() {
  constexpr std::chrono::seconds kPatience(2);
  Services* const list = services;
  if (!list || thread_role == ThreadRole::worker) return;  // that one would wait for itself
  const Deadline deadline = Deadline::after(kPatience);
  const auto lock = lock_until(list->mutex, deadline);
  if (!lock) return;
  for (Service& service : list->all) service.outputs().write_last_lines(deadline);
}

/// The child has neither the threads of its parent nor their locks, so it begins with services of its own.
void after_fork() {
  if (Services* const parents = services.exchange(nullptr)) inherited_services = parents;
  service_of_process = nullptr;
  service_of_thread = nullptr;
}

const bool learns_of_forks = ::pthread_atfork(nullptr, nullptr, after_fork) == 0;
const bool learns_of_ends = (set_last_lines_writer(write_last_lines_of_all), true);

Services& all_services() {
  // Not a guarded variable: a process that is forked meanwhile would wait there for ever.
  static constinit std::atomic<bool> registered = false;
  if (!registered.exchange(true)) std::atexit(at_exit<&Service::prepare_exit>);
  Services* list = services;
  if (list) return *list;
  auto made = std::make_unique<Services>();
  return services.compare_exchange_strong(list, made.get()) ? *made.release() : *list;
}

Service& make_service_of_process() {
  Services& list = all_services();
  const std::lock_guard lock(list.mutex);
  if (list.all.empty()) service_of_process = &list.all.emplace_back();
  return list.all.front();
}

/// Ends the service of a thread with the thread, and leaves it to another one.
struct ThreadEnd {
  ~ThreadEnd() {
    if (!service_of_thread) return;  // it is the parent's
    service_of_thread->stop_for_all(false);
    Services& list = all_services();
    const std::lock_guard lock(list.mutex);
    list.unused.push_back(service_of_thread);
  }
};

Service& make_service_of_thread() {
  Services& list = all_services();
  {
    const std::lock_guard lock(list.mutex);
    if (list.unused.empty()) {
      list.unused.reserve(list.all.size() + 1);  // a thread that ends can't go without memory
      service_of_thread = &list.all.emplace_back();
    } else {
      service_of_thread = list.unused.back();
      list.unused.pop_back();
    }
  }
  static thread_local const ThreadEnd end{};
  static_cast<void>(end);
  return *service_of_thread;
}

}  // namespace

Service* Service::made() {
  return state_is_per_thread() ? service_of_thread : service_of_process.load(std::memory_order_acquire);
}

Service& Service::current() {
  if (Service* const service = made()) return *service;
  return state_is_per_thread() ? make_service_of_thread() : make_service_of_process();
}

bool Service::was_called(const void* function) {
  return std::find(std::begin(called_functions), std::end(called_functions), function) !=
         std::end(called_functions);
}

void Service::note_first_call(const void* function) {
  for (std::atomic<const void*>& one : called_functions) {
    const void* known = nullptr;
    if (one.compare_exchange_strong(known, function)) {
      std::atexit(at_exit<&Service::write_rest>);
      return;
    }
    if (known == function) return;
  }
}

void Service::adopt_thread() { service_of_thread = this; }

}  // namespace qvx

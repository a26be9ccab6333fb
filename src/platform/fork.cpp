#include "platform/fork.h"

#include <array>
#include <atomic>
#include <cstdlib>
#include <iterator>
#include <mutex>
#include <utility>

namespace qvx {
namespace {

constinit std::atomic<uint32_t> begun = 0, ended = 0, depth = 0;

constexpr size_t kOrders = size_t(ForkOrder::locks) + 1;

/// Each new handler stands before those that are there already, by order.
constinit std::array<std::atomic<ForkHandler*>, kOrders> handlers{};

/// Those that take part in this thread's fork: the library may be loaded just now.
constinit thread_local std::array<ForkHandler*, kOrders> taking_part{};

void run(void (*ForkHandler::*step)()) {
  for (ForkHandler* next : taking_part) {
    for (; next; next = next->next) (next->*step)();
  }
}

/// Held by a fork from its first step to its last: what one holds would seem to another to be in use.
constinit std::mutex turn;
constinit thread_local bool has_turn = false;

/// Taken together by all who work in a library, and alone by a fork.
constinit pthread_rwlock_t libraries[] = {PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP,
                                          PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP};

/// What this thread does in each of them.
struct Work {
  uint32_t depth = 0;
  bool was_waited_for = false;  ///< that of the others, by this thread's fork
};
constinit thread_local std::array<Work, std::size(libraries)> works{};

void wait_for_work() {
  for (size_t i = 0; i < works.size(); ++i) {
    const timespec end = end_of_patience();
    works[i].was_waited_for = works[i].depth == 0 && ::pthread_rwlock_timedwrlock(&libraries[i], &end) == 0;
  }
}

void let_work() {
  for (size_t i = 0; i < works.size(); ++i) {
    if (std::exchange(works[i].was_waited_for, false)) ::pthread_rwlock_unlock(&libraries[i]);
  }
}

void let_work_in_child() {
  let_work();  // not enough: other threads, which aren't here, may be at work or wait for it
  for (size_t i = 0; i < works.size(); ++i) {
    libraries[i] = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
    if (works[i].depth > 0) ::pthread_rwlock_rdlock(&libraries[i]);
  }
}

void before_fork() {
  ++begun;
  turn.lock();
  has_turn = true;
  wait_for_work();
  for (size_t order = 0; order < handlers.size(); ++order) taking_part[order] = handlers[order];
  run(&ForkHandler::before);
}

void in_parent() {
  run(&ForkHandler::in_parent);
  let_work();
  has_turn = false;
  turn.unlock();
  ++ended;
}

void in_child() {
  ended = begun.load();
  ++depth;
  run(&ForkHandler::in_child);
  let_work_in_child();
  has_turn = false;
  turn.unlock();
}

bool learn_of_forks() {
  static const bool learns = ::pthread_atfork(before_fork, in_parent, in_child) == 0;
  return learns;
}

const bool counts_forks = learn_of_forks();

constinit std::mutex registering;
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return registering; });

}  // namespace

bool add_fork_handler(ForkHandler& handler, ForkOrder order) {
  auto& first = handlers[size_t(order)];
  handler.next = first;
  first = &handler;
  return learn_of_forks();
}

void call_at_exit(void (*function)()) {
  const timespec end = end_of_patience();  // a fork may wait for this thread
  const bool has_lock = !has_turn && ::pthread_mutex_timedlock(registering.native_handle(), &end) == 0;
  std::atexit(function);
  if (has_lock) registering.unlock();
}

NoFork::NoFork(ForeignLibrary library) : library_(library) {
  if (works[size_t(library)].depth++ == 0) ::pthread_rwlock_rdlock(&libraries[size_t(library)]);
}

NoFork::~NoFork() {
  if (--works[size_t(library_)].depth == 0) ::pthread_rwlock_unlock(&libraries[size_t(library_)]);
}

timespec end_of_patience() {
  timespec now;
  ::clock_gettime(CLOCK_REALTIME, &now);
  ++now.tv_sec;
  return now;
}

uint32_t fork_depth() { return depth.load(std::memory_order_relaxed); }

ForkWatch::ForkWatch() : ended_(ended) {}

bool ForkWatch::saw_fork() const { return begun != ended_; }

}  // namespace qvx

#include "platform/fork.h"

#include <array>
#include <atomic>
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

/// Taken together by all who are in such code, and alone by a fork.
constinit pthread_rwlock_t foreign_code[] = {PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP,
                                             PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP,
                                             PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP};

/// What this thread does in each of them.
struct Work {
  uint32_t depth = 0;
  bool has_lock = false;        ///< unless a fork kept it waiting for too long
  bool was_waited_for = false;  ///< that of the others, by this thread's fork
};
constinit thread_local std::array<Work, std::size(foreign_code)> works{};

/// Functions of the caller get less time: one may itself wait for what the forking thread holds, or hang.
timespec end_of_patience_with(ForeignCode code) {
  return end_of_patience(std::chrono::milliseconds(code == ForeignCode::caller ? 200 : 1000));
}

void wait_for_work() {
  for (size_t i = 0; i < works.size(); ++i) {
    const timespec end = end_of_patience_with(ForeignCode(i));
    works[i].was_waited_for =
        works[i].depth == 0 && ::pthread_rwlock_timedwrlock(&foreign_code[i], &end) == 0;
  }
}

void let_work() {
  for (size_t i = 0; i < works.size(); ++i) {
    if (std::exchange(works[i].was_waited_for, false)) ::pthread_rwlock_unlock(&foreign_code[i]);
  }
}

void let_work_in_child() {
  let_work();  // not enough: other threads, which aren't here, may be at work or wait for it
  for (size_t i = 0; i < works.size(); ++i) {
    foreign_code[i] = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
    if (works[i].has_lock) ::pthread_rwlock_rdlock(&foreign_code[i]);
  }
}

void before_fork() {
  ++begun;
  turn.lock();
  wait_for_work();
  for (size_t order = 0; order < handlers.size(); ++order) taking_part[order] = handlers[order];
  run(&ForkHandler::before);
}

void in_parent() {
  run(&ForkHandler::in_parent);
  let_work();
  turn.unlock();
  ++ended;
}

void in_child() {
  ended = begun.load();
  ++depth;
  run(&ForkHandler::in_child);
  let_work_in_child();
  turn.unlock();
}

bool learn_of_forks() {
  static const bool learns = ::pthread_atfork(before_fork, in_parent, in_child) == 0;
  return learns;
}

const bool counts_forks = learn_of_forks();

}  // namespace

bool add_fork_handler(ForkHandler& handler, ForkOrder order) {
  auto& first = handlers[size_t(order)];
  handler.next = first;
  first = &handler;
  return learn_of_forks();
}

NoFork::NoFork(ForeignCode code) : code_(code) {
  Work& work = works[size_t(code)];
  if (work.depth++ > 0) return;
  pthread_rwlock_t& lock = foreign_code[size_t(code)];
  if (code == ForeignCode::caller) {  // the fork may wait for a lock of the caller that this thread holds
    const timespec end = end_of_patience_with(code);
    work.has_lock = ::pthread_rwlock_timedrdlock(&lock, &end) == 0;
  } else {
    work.has_lock = ::pthread_rwlock_rdlock(&lock) == 0;
  }
}

NoFork::~NoFork() {
  Work& work = works[size_t(code_)];
  if (--work.depth > 0 || !std::exchange(work.has_lock, false)) return;
  ::pthread_rwlock_unlock(&foreign_code[size_t(code_)]);
}

timespec end_of_patience(std::chrono::milliseconds patience) {
  const auto end = std::chrono::system_clock::now().time_since_epoch() + patience;
  const auto seconds = std::chrono::floor<std::chrono::seconds>(end);
  return {seconds.count(), std::chrono::nanoseconds(end - seconds).count()};
}

uint32_t fork_depth() { return depth.load(std::memory_order_relaxed); }

ForkWatch::ForkWatch() : ended_(ended) {}

bool ForkWatch::saw_fork() const { return begun != ended_; }

}  // namespace qvx

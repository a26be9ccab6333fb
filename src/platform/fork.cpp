#include "platform/fork.h"

#include <array>
#include <atomic>
#include <mutex>
#include <utility>

namespace qvx {
namespace {

constinit std::atomic<uint32_t> begun = 0, ended = 0, depth = 0;

/// Each new handler stands before those that are there already, by order.
constinit std::array<std::atomic<ForkHandler*>, 3> handlers{};

/// Those that take part in this thread's fork: the library may be loaded just now.
constinit thread_local std::array<ForkHandler*, 3> taking_part{};

void run(void (*ForkHandler::*step)()) {
  for (ForkHandler* next : taking_part) {
    for (; next; next = next->next) (next->*step)();
  }
}

/// Held by a fork from its first step to its last: what one holds would seem to another to be in use.
constinit std::mutex turn;

/// Taken together by all who mustn't be disturbed, and alone by a fork.
constinit pthread_rwlock_t work = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
constinit thread_local uint32_t works = 0;  ///< of this thread
constinit thread_local bool has_waited = false;

void wait_for_work() {
  const timespec end = end_of_patience();
  has_waited = works == 0 && ::pthread_rwlock_timedwrlock(&work, &end) == 0;
}

void let_work() {
  if (std::exchange(has_waited, false)) ::pthread_rwlock_unlock(&work);
}

void let_work_in_child() {
  work = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
  if (works > 0) ::pthread_rwlock_rdlock(&work);
  has_waited = false;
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

NoFork::NoFork() {
  if (works++ == 0) ::pthread_rwlock_rdlock(&work);
}

NoFork::~NoFork() {
  if (--works == 0) ::pthread_rwlock_unlock(&work);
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

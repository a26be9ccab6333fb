#include "platform/fork.h"

#include <atomic>

namespace qvx {
namespace {

std::atomic<uint32_t> begun = 0, ended = 0, depth = 0;

void begin_in_child() {
  ended = begun.load();
  ++depth;
}

const bool counts_forks = ::pthread_atfork([] { ++begun; }, [] { ++ended; }, begin_in_child) == 0;

}  // namespace

uint32_t fork_depth() { return depth.load(std::memory_order_relaxed); }

ForkWatch::ForkWatch() : ended_(ended) {}

bool ForkWatch::saw_fork() const { return begun != ended_; }

}  // namespace qvx

#include "platform/fork.h"

#include <atomic>

namespace qvx {
namespace {

std::atomic<uint32_t> begun = 0, ended = 0;

const bool counts_forks =
    ::pthread_atfork([] { ++begun; }, [] { ++ended; }, [] { ended = begun.load(); }) == 0;

}  // namespace

ForkWatch::ForkWatch() : ended_(ended) {}

bool ForkWatch::saw_fork() const { return begun != ended_; }

}  // namespace qvx

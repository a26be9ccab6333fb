#include "platform/system_defaults.h"

#include <fcntl.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <tuple>

namespace qvx {
namespace {

struct Limit {
  __rlimit_resource resource;
  rlim_t usual, highest = RLIM_INFINITY;
};

/// A process may go up to the highest itself.
constexpr Limit kLimits[] = {
    {RLIMIT_AS, RLIM_INFINITY},
    {RLIMIT_CORE, 0},
    {RLIMIT_CPU, RLIM_INFINITY},
    {RLIMIT_DATA, RLIM_INFINITY},
    {RLIMIT_FSIZE, RLIM_INFINITY},
    {RLIMIT_LOCKS, RLIM_INFINITY},
    {RLIMIT_MEMLOCK, 8 << 20},
    {RLIMIT_MSGQUEUE, 819'200},
    {RLIMIT_NICE, 0, 0},
    {RLIMIT_NOFILE, 1024, 524'288},
    {RLIMIT_NPROC, RLIM_INFINITY},
    {RLIMIT_RSS, RLIM_INFINITY},
    {RLIMIT_RTPRIO, 0, 0},
    {RLIMIT_RTTIME, RLIM_INFINITY},
    {RLIMIT_SIGPENDING, RLIM_INFINITY},
    {RLIMIT_STACK, 8 << 20},
};

void take(const Limit& limit) {
  rlimit wanted{limit.usual, limit.highest};
  if (::setrlimit(limit.resource, &wanted) == 0) return;
  rlimit own;  // only root can have a higher one
  if (::getrlimit(limit.resource, &own) != 0) return;
  own.rlim_cur = std::min(limit.usual, own.rlim_max);
  ::setrlimit(limit.resource, &own);
}

void take_usual_priority() {
  constexpr int kProcess = 1, kFromPriority = 0;  // of ioprio_set, which has no header
  const sched_param none{};
  ::sched_setscheduler(0, SCHED_OTHER, &none);
  ::setpriority(PRIO_PROCESS, 0, 0);
  ::syscall(SYS_ioprio_set, kProcess, 0, kFromPriority);
  // Who is never to be ended when memory runs out passes that on, too.
  const int file = ::open("/proc/self/oom_score_adj", O_WRONLY | O_CLOEXEC);
  if (file < 0) return;
  std::ignore = ::write(file, "0", 1);
  ::close(file);
}

void take_all_processors() {
  std::array<unsigned char, 1024> all;  // more than any kernel knows
  all.fill(0xff);
  ::syscall(SYS_sched_setaffinity, 0, all.size(), all.data());
}

}  // namespace

void take_system_defaults() {
  ::umask(022);
  for (const Limit& limit : kLimits) take(limit);
  take_usual_priority();
  take_all_processors();
}

}  // namespace qvx

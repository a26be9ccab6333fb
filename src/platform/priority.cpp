#include "platform/priority.h"

#include <sched.h>
#include <sys/resource.h>

#include <set>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/text.h"

namespace qvx {
namespace {

/// Threads may have ended meanwhile.
bool set_priority(pid_t thread, Priority priority) {
  const int policy = priority.is_real_time ? SCHED_RR : SCHED_OTHER;
  const sched_param parameter{priority.is_real_time ? ::sched_get_priority_min(SCHED_RR) : 0};
  return (::sched_setscheduler(thread, policy, &parameter) == 0 &&
          ::setpriority(PRIO_PROCESS, id_t(thread), priority.nice) == 0) ||
         errno == ESRCH;
}

}  // namespace

void set_priority(Priority priority) {
  // The kernel keeps it for each thread. One that is still to be done may start another one meanwhile.
  std::set<std::string> done;
  for (bool found = true; found;) {
    found = false;
    for (const std::string& thread : names_in("/proc/self/task")) {
      if (!done.insert(thread).second) continue;
      found = true;
      if (!set_priority(to_number<pid_t>(thread).value_or(0), priority)) throw_system_error("priority");
    }
  }
}

}  // namespace qvx

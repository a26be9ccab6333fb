#pragma once

#include <sched.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <fstream>

namespace qvx {

/// Puts a process with one thread into a user namespace that knows only the process's own account and group,
/// both by the number `inside`. False where this machine has none for ordinary accounts.
inline bool enter_user_namespace(uid_t inside) {
  const uid_t user = ::geteuid();
  const gid_t group = ::getegid();
  const auto tell = [](const char* file, auto... words) {
    std::ofstream to(file);
    return bool((to << ... << words) << std::flush);
  };
  ::prctl(PR_SET_DUMPABLE, 1);  // else who has changed his account may not write to his own files there
  return ::unshare(CLONE_NEWUSER) == 0 && tell("/proc/self/uid_map", inside, ' ', user, " 1") &&
         tell("/proc/self/setgroups", "deny") && tell("/proc/self/gid_map", inside, ' ', group, " 1");
}

}  // namespace qvx

#include "platform/session.h"

#include <grp.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <csignal>

#include "platform/process_info.h"
#include "platform/program.h"
#include "support/child.h"

namespace qvx {
namespace {

TEST(Session, EndsAlsoWithThoseWhoDontFollowButNotWithTheCaller) {
  Child caller([] {
    ::setsid();
    const Child stubborn([] {
      ::signal(SIGTERM, SIG_IGN);
      return ::pause();
    });
    stubborn.let_sleep();
    const bool has_ended = end_session(::getpid(), SIGTERM, Deadline::after(std::chrono::milliseconds(20)));
    return has_ended && !Process::find(stubborn.pid()) ? 0 : 1;
  });
  EXPECT_EQ(caller.wait(), 0);
}

/// Leaves a process of root's the rights that it has in most containers.
void take_rights_of_a_container() {
  constexpr uint32_t kRights = 0xa80425fb;
  __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
  const __user_cap_data_struct rights[2] = {{kRights, kRights, 0}, {0, 0, 0}};
  ASSERT_EQ(::syscall(SYS_capset, &header, rights), 0);
}

TEST(ProcessInfo, TellsRootWhatOthersRunAlsoInContainers) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can start a process of others";
  constexpr uid_t kNobody = 65534;
  Process process =
      Program{
          .path = "/bin/sleep", .arguments = {"100"}, .environment = {"A=1"}, .account = kNobody, .family = 7}
          .start();
  Child root([&] {
    take_rights_of_a_container();
    ::prctl(PR_SET_DUMPABLE, 1);
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (variables_of(process.id()) != std::string("A=1\0", 4)) return 1;
    if (!runs_program(process.id(), "/bin/sleep") || runs_program(process.id(), "/bin/sh")) return 3;
    if (starter_of(process.id()) != kNobody || family_of(process.id()) != 7) return 4;
    int signal = 0;
    ::prctl(PR_GET_PDEATHSIG, &signal);
    return ::prctl(PR_GET_DUMPABLE) == 1 && signal == SIGKILL ? 0 : 2;
  });
  EXPECT_EQ(root.wait(), 0);
  process.send(SIGKILL);
  process.wait();
}

TEST(ProcessInfo, PassesOverProcessesThatItMayNotSee) {
  Child other([] {
    const bool can_hide = ::unshare(CLONE_NEWNS) == 0 &&
                          ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                          ::mount("proc", "/proc", "proc", 0, "hidepid=1") == 0 &&
                          ::setgroups(0, nullptr) == 0 && ::setgid(65534) == 0 && ::setuid(65534) == 0;
    if (!can_hide) return 0;  // that takes root
    return words_of(1).empty() && !find_process({"no such program"}, is_own) ? 0 : 1;
  });
  EXPECT_EQ(other.wait(), 0);
}

}  // namespace
}  // namespace qvx

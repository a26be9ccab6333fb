/*
 * Starts real programs and checks what they inherit, whose rights they have and how a failed start
 * is told. A Program describes what to run; start gives a Process to wait for, while
 * start_detached first shows the prepared process to a callback and lets the program run after
 * that. A failed start throws std::system_error with an errno value. Steps that give up rights or
 * standard descriptors happen in a Child, whose exit code carries the verdict.
 */
#include "platform/program.h"

#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <list>
#include <system_error>
#include <thread>

#include "platform/accounts.h"
#include "platform/folder.h"
#include "support/child.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

Program shell(const std::string& command) {
  return {.path = "/bin/sh", .arguments = {"-c", command}, .environment = {"PATH=/usr/bin:/bin"}};
}

/// What a program writes to its output; checks that it ends well.
std::string output_of(Program program) {
  int ends[2];
  EXPECT_EQ(::pipe2(ends, O_CLOEXEC), 0);
  const UniqueFd reader(ends[0]);
  UniqueFd writer(ends[1]);
  program.output = program.errors = writer.get();
  Process process = program.start();
  // This process must give up its writing end, or the reads below would never see the end of the
  // output. Reading comes before waiting, since a program that fills the pipe can't end until
  // somebody reads.
  writer.reset();
  std::string text;
  char chunk[4096];
  for (ssize_t count; (count = ::read(reader.get(), chunk, sizeof chunk)) > 0;) {
    text.append(chunk, size_t(count));
  }
  EXPECT_EQ(process.wait(), 0);
  return text;
}

int reason_of_failure(const Program& program) {
  try {
    program.start();
  } catch (const std::system_error& failure) {
    return failure.code().value();
  }
  return 0;
}

size_t open_descriptors() {
  return size_t(std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}));
}

TEST(Program, InheritsNothingThatIsNotNamed) {
  ::setenv("QVX_SECRET", "1", 1);
  ::signal(SIGPIPE, SIG_IGN);
  // Blocked and ignored signals survive a start unless somebody resets them; both lines of the
  // status must read zero below.
  sigset_t all;
  ::sigfillset(&all);
  ::pthread_sigmask(SIG_BLOCK, &all, nullptr);
  const int leak = ::open("/dev/zero", O_RDONLY);  // not close-on-exec
  ASSERT_GE(leak, 3);
  EXPECT_EQ(output_of(shell("ls /proc/self/fd | wc -l")), "4\n");  // with that of the folder
  EXPECT_EQ(output_of(shell("readlink /proc/self/fd/0")), "/dev/null\n");
  EXPECT_EQ(output_of({.path = "/usr/bin/env", .environment = {"A=b c"}}), "A=b c\n");
  EXPECT_EQ(output_of(shell("grep -E 'Sig(Blk|Ign)' /proc/self/status")),
            "SigBlk:\t0000000000000000\nSigIgn:\t0000000000000000\n");
}

TEST(Program, StartsWithoutStandardDescriptorsOfTheCaller) {
  Child caller([] {
    // Standard error is kept at 20 or above, and the pipe then gets the freed numbers 0 and 1,
    // which the program needs for its own input and output.
    const int kept = ::fcntl(2, F_DUPFD_CLOEXEC, 20);
    for (int i = 0; i < 3; ++i) ::close(i);
    const bool right = output_of(shell("echo text; echo error >&2")) == "text\nerror\n";
    ::dup2(kept, 2);
    return right ? 0 : 1;
  });
  EXPECT_EQ(caller.wait(), 0);
}

TEST(Program, FindsARelativePathFromTheCallersDirectory) {
  const TempDir home;
  std::filesystem::create_symlink("/bin/pwd", home.file("where"));
  ASSERT_EQ(::chdir(home.path().c_str()), 0);
  // The path is looked up in the home folder though the program works in /usr; a lookup after the
  // change of directory would find no ./where.
  EXPECT_EQ(output_of({.path = "./where", .directory = "/usr"}), "/usr\n");
}

TEST(Program, TellsWhyItDidNotStartAndLeavesNothingBehind) {
  const size_t before = open_descriptors();
  EXPECT_EQ(reason_of_failure({.path = "/nonexistent"}), ENOENT);
  EXPECT_EQ(reason_of_failure({.path = "/etc/passwd"}), EACCES);
  EXPECT_EQ(reason_of_failure({.path = "/bin/true", .directory = "/nonexistent"}), ENOENT);
  EXPECT_EQ(reason_of_failure({.path = "/bin/true", .input = 999}), EBADF);
  EXPECT_THROW(shell("exit").start_detached([](const Process&) { throw std::bad_alloc(); }), std::bad_alloc);
  EXPECT_EQ(open_descriptors(), before);
  // -1 means that there are no children at all; one still running would give 0, a zombie its id.
  EXPECT_EQ(::waitpid(-1, nullptr, WNOHANG), -1);  // no zombie
}

TEST(Program, SaysWhenDescriptorsOrProcessesRunOut) {
  const size_t before = open_descriptors() - 1;  // without that of the folder
  int reason = EMFILE;
  // The limit starts at the number of open descriptors and rises by one until the start succeeds,
  // so descriptors can run out at different steps. Whatever step that is, the reason must be
  // EMFILE.
  for (rlimit few{before, 1024}; reason != 0 && few.rlim_cur < before + 20; ++few.rlim_cur) {
    ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &few), 0);
    reason = reason_of_failure({.path = "/bin/true"});
    EXPECT_TRUE(reason == EMFILE || reason == 0) << reason;
  }
  EXPECT_EQ(reason, 0);
  EXPECT_EQ(open_descriptors() - 1, before);

  if (::geteuid() != 0) GTEST_SKIP() << "only root can become an account without other processes";
  Child caller(
      [] {
        // Root is exempt from this limit, hence the child as nobody, where fork fails with EAGAIN.
        const rlimit none{0, 0};
        ::setrlimit(RLIMIT_NPROC, &none);
        return reason_of_failure({.path = "/bin/true"}) == EAGAIN ? 0 : 1;
      },
      "nobody");
  EXPECT_EQ(caller.wait(), 0);
}

TEST(Program, RunsAsAnotherAccountWithItsGroups) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can start programs of others";
  Program program = shell("id -u; id -g; id -G; grep Groups /proc/self/status");
  program.account = user_id("nobody");
  EXPECT_EQ(output_of(program), "65534\n65534\n65534\nGroups:\t65534 \n");

  Child stranger([] { return reason_of_failure({.path = "/bin/true", .account = 0}) == EPERM ? 0 : 1; },
                 "nobody");
  EXPECT_EQ(stranger.wait(), 0);
}

TEST(Program, GivesTheCallerHisOwnGroupsWhenASetUidOneHasTakenAnothers) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can give its rights to a program";
  const TempDir dir;
  const std::string program = dir.file("program"), output = dir.file("output");
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/programs";
  std::filesystem::copy_file(folder / "start_as_caller", program);
  // The leading 4 lets the program run with the rights of its owner, root, who has just copied it.
  ASSERT_EQ(::chmod(program.c_str(), 04755), 0);
  write_file(output, "");
  std::filesystem::permissions(output, std::filesystem::perms(0666));
  const struct { const char *taken, *ids; } cases[] = {{"0", "65534 65534 4321\n"}, {"4321", "65534 4321\n"}};
  for (const auto& row : cases) {
    Child caller([&] {
      constexpr uid_t kNobody = 65534;
      constexpr gid_t kGroups[] = {4321, kNobody};
      // The groups and the group id go first, as both need rights that setresuid gives up.
      if (::setgroups(2, kGroups) != 0 || ::setresgid(kNobody, kNobody, kNobody) != 0 ||
          ::setresuid(kNobody, kNobody, kNobody) != 0)
        return 1;
      return ::execl(program.c_str(), "program", output.c_str(), row.taken, nullptr);
    });
    EXPECT_EQ(caller.wait(), 0);
    EXPECT_EQ(read_file(output), row.ids) << row.taken;
  }
}

/// As service managers start an agent that is to run programs of others.
TEST(Program, KeepsNoRightsOfAnAgentWithAnotherAccount) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can give rights to others";
  const uid_t agents = user_id("daemon").value(), nobody = user_id("nobody").value();
  Child agent([&] {
    constexpr uint32_t kRights = 1 << CAP_SETUID | 1 << CAP_SETGID;
    __user_cap_header_struct own{_LINUX_CAPABILITY_VERSION_3, 0};
    // The second element is for capabilities from 32 up, of which none is given. CAP_SETGID is 6
    // and CAP_SETUID 7, so the rights are 64 + 128 = 0xc0, the value expected for the agent's own
    // account below.
    const __user_cap_data_struct rights[2] = {{kRights, kRights, kRights}, {}};
    // The order matters: without PR_SET_KEEPCAPS, the change of user would clear the rights, and
    // ambient ones can be raised only after capset has made them permitted and inheritable.
    const bool is_ready = ::prctl(PR_SET_KEEPCAPS, 1) == 0 && ::setresuid(agents, agents, agents) == 0 &&
                          ::syscall(SYS_capset, &own, rights) == 0 &&
                          ::prctl(PR_CAP_AMBIENT, PR_CAP_AMBIENT_RAISE, CAP_SETUID, 0, 0) == 0 &&
                          ::prctl(PR_CAP_AMBIENT, PR_CAP_AMBIENT_RAISE, CAP_SETGID, 0, 0) == 0;
    if (!is_ready) return 1;
    // Equal values in the four lines melt into one, so a single line of output says that all four
    // sets agree.
    Program program =
        shell("id -u; grep -E 'Cap(Inh|Prm|Eff|Amb)' /proc/self/status | sort -u -k 2 | cut -f 2");
    const auto rights_as = [&](uid_t account) {
      program.account = account;
      return output_of(program);
    };
    EXPECT_EQ(rights_as(nobody), "65534\n0000000000000000\n");
    EXPECT_EQ(rights_as(agents), std::to_string(agents) + "\n00000000000000c0\n") << "its own account's";
    // Failed expectations in the child aren't seen by the parent, so they become the exit code.
    return int(testing::Test::HasFailure());
  });
  EXPECT_EQ(agent.wait(), 0);
}

TEST(Program, DetachedIsNobodysChildAndWaitsUntilItIsPrepared) {
  const TempDir folder;
  const std::string trace = folder.file("trace");
  std::string mark;
  // The shell reads trace, which the callback writes. A copy with the text "prepared" therefore
  // shows that the shell ran after the callback had written it.
  const Process process =
      shell("cat " + trace + " > " + trace + ".copy; sleep 100").start_detached([&](const Process& prepared) {
        mark = prepared.mark();
        EXPECT_EQ(names_in("/proc/" + std::to_string(prepared.id()) + "/fd").size(), 4u)
            << "the standard ones and the caller's socket";
        write_file(trace, "prepared");
      });
  EXPECT_EQ(::waitpid(-1, nullptr, WNOHANG), -1);
  while (read_file(trace + ".copy") != "prepared") ::usleep(1000);
  ASSERT_TRUE(Process::find(mark));
  EXPECT_EQ(Process::find(mark)->id(), process.id());
  EXPECT_FALSE(process.has_ended());
  EXPECT_TRUE(process.send(SIGKILL));
  EXPECT_TRUE(process.ends_before(Deadline::never()));
  EXPECT_FALSE(Process::find(mark));
}

TEST(Program, GivesUpOneThatIsHeldUp) {
  longest_start = std::chrono::milliseconds(100);
  std::string mark;
  try {
    shell("sleep 100").start_detached([&](const Process& prepared) {
      mark = prepared.mark();
      // A stopped process can't go on to run the shell, so the start has to give up after the 100
      // ms.
      prepared.send(SIGSTOP);
    });
    ADD_FAILURE() << "it cannot have started";
  } catch (const std::system_error& failure) {
    EXPECT_EQ(failure.code().value(), ETIMEDOUT);
  }
  // The mark may find nothing because the process has gone already; otherwise it has ten seconds
  // to end.
  const auto held = Process::find(mark);
  EXPECT_TRUE(!held || held->ends_before(Deadline::after(std::chrono::seconds(10))));
  EXPECT_EQ(::waitpid(-1, nullptr, WNOHANG), -1);  // no zombie
}

// The sanitizers have locks of their own, which a child of several threads may never get.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
/// Their children keep copies of what is open in this process.
TEST(Program, StartsWhileOtherThreadsFork) {
  longest_start = std::chrono::seconds(10);
  std::list<Child> children;
  std::atomic<bool> is_over = false;
  // Declared last, so it is joined before the list and the flag that it uses go away.
  const std::jthread other([&] {
    while (children.size() < 100) children.emplace_back([] { return ::pause(); });
    is_over = true;
  });
  while (!is_over) ASSERT_EQ(reason_of_failure({.path = "/bin/true"}), 0);
}
#endif

TEST(Program, DoesNotRunWhenTheCallerDiesWhilePreparingIt) {
  const TempDir folder;
  Child caller([&] {
    shell("echo > " + folder.file("ran")).start_detached([&](const Process& prepared) {
      write_file(folder.file("id"), std::to_string(prepared.id()));
      ::_exit(0);
    });
    return 1;
  });
  EXPECT_EQ(caller.wait(), 0);
  // The id was written down before the caller ended. Its process must end by itself, without
  // making the file "ran".
  const auto prepared = Process::find(std::stoi(read_file(folder.file("id"))));
  EXPECT_TRUE(!prepared || prepared->ends_before(Deadline::after(std::chrono::seconds(10))));
  EXPECT_FALSE(std::filesystem::exists(folder.file("ran")));
}

TEST(Process, IsNotTakenForALaterOneWithItsId) {
  const auto self = Process::find(::getpid());
  ASSERT_TRUE(self);
  const std::string mark = self->mark();
  EXPECT_TRUE(Process::find(mark));
  std::string earlier = mark;
  // Flipping the lowest bit turns a digit into its neighbour, such as 4 into 5 or 9 into 8, so the
  // id stays right and the time is wrong.
  earlier[earlier.find(' ') + 1] ^= 1;  // another time of start
  EXPECT_FALSE(Process::find(earlier));
  EXPECT_FALSE(Process::find(std::string("no mark")));
  EXPECT_FALSE(Process::find(std::string()));
}

TEST(Process, ThatASignalEndedAnswers255) {
  Process process = shell("kill -9 $$").start();
  // Seeing the end doesn't collect the exit status, so wait can still do it once; the second wait
  // has no child left and throws.
  EXPECT_TRUE(process.ends_before(Deadline::never()));
  EXPECT_FALSE(Process::find(process.id()));  // though nobody has waited for it yet
  EXPECT_EQ(process.wait(), 255);
  EXPECT_THROW(process.wait(), std::system_error);
}

}  // namespace
}  // namespace qvx

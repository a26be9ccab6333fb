#include <crypt.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <climits>
#include <csignal>
#include <cstring>
#include <filesystem>

#include "osd/child_environment.h"
#include "platform/thread_id.h"
#include "qvx/scls_attribute.h"
#include "qvx/scls_process.h"
#include "support/child.h"
#include "support/closing_daemon.h"
#include "support/refuse_call.h"
#include "support/short_of_memory.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

using Texts = std::vector<std::string>;

class SpawnTest : public testing::Test {
 protected:
  SpawnTest() { scls_meta_ctx_init(&context_, &error_, 0); }

  int spawn(uint32_t flags, const char* program, const std::vector<const char*>& arguments = {},
            const void* input = nullptr) {
    return scls_process_spawn(&context_, &error_, flags, user_, password_, program,
                              uint32_t(arguments.size()), arguments.data(), nullptr, input, &process_);
  }

  /// All output of the process in pieces of at most `size` bytes; ends the record.
  std::string read_all(uint32_t size = 4096) {
    std::string text, buffer(size, '\0');
    uint32_t length = 0;
    while (scls_process_get_output(&context_, &error_, 0, &process_, buffer.data(), size, &length) == 0) {
      text.append(buffer, 0, length);
      if (length == 0) ::usleep(1000);
    }
    return text;
  }

  void expect_end(uint32_t code) {
    uint32_t exit_code = 999;
    EXPECT_EQ(scls_process_join(&context_, &error_, 0, &process_, &exit_code), 0);
    EXPECT_EQ(exit_code, code);
    EXPECT_EQ(scls_process_close_output(&context_, &error_, 0, &process_), 0);
  }

  scls_meta_ctx context_;
  slosError error_{};
  scls_process process_;
  const scls_user_id* user_ = nullptr;
  const char* password_ = nullptr;
};

TEST_F(SpawnTest, ReadsNoFilesOfADaemonThatHasClosedThePipe) {
  ASSERT_EQ(spawn(SCLS_SPAWN_REDIRECT, "/bin/echo", {"text"}), 0);
  serve_with_own_files([this] {
    EXPECT_EQ(read_all(), "");
    uint32_t code;
    EXPECT_EQ(scls_process_join(&context_, &error_, 0, &process_, &code), 1);
    EXPECT_EQ(scls_process_close_output(&context_, &error_, 0, &process_), 0);
  });
  EXPECT_EQ(read_all(), "text\n");
  expect_end(0);
}

/// The next process that a daemon starts gets the number of the first one's handle.
TEST_F(SpawnTest, TakesNoLaterProcessOfADaemonForOneOfItsParent) {
  ASSERT_EQ(spawn(0, "/bin/sleep", {"60"}), 0);
  Child daemon([this] {
    ::close_range(3, UINT_MAX, 0);
    scls_process first = process_;
    EXPECT_EQ(spawn(0, "/bin/sleep", {"60"}), 0);
    EXPECT_EQ(scls_process_exists(&context_, &error_, 0, &first), 0);
    EXPECT_EQ(scls_process_kill(&context_, &error_, 0, &first), 0);
    uint32_t code;
    EXPECT_EQ(scls_process_join(&context_, &error_, 0, &first, &code), 1);
    EXPECT_EQ(scls_process_exists(&context_, &error_, 0, &process_), 0);
    EXPECT_EQ(scls_process_kill(&context_, &error_, 0, &process_), 0);
    expect_end(255);
    return int(HasFailure());
  });
  EXPECT_EQ(daemon.wait(), 0);
  expect_end(255);
}

TEST_F(SpawnTest, ReadsWhatChildrenWriteAndHowTheyEnd) {
  struct Case {
    const char* command;
    const char* output;
    uint32_t exit_code;
  };
  const Case cases[] = {
      {"printf 'a\\r\\nb'", "a\nb", 0},
      {"echo to errors >&2; exit 3", "to errors\n", 3},
      {"printf 'x\\r'", "x\r", 0},
      {"printf '\\r\\r\\n\\r'", "\r\n\r", 0},
      {"kill -9 $$", "", 255},
      {"exec 1>&- 2>&-; exit 4", "", 4},
      {"sleep 50 & echo $! $(pwd)", nullptr, 0},  // leaves a process that keeps the pipe open
      {"cat", "", 0},                             // nothing to read
  };
  for (const Case& row : cases) {
    for (const uint32_t size : {2u, 3u, 4096u}) {
      ASSERT_EQ(spawn(SCLS_SPAWN_REDIRECT | SCLS_SPAWN_INHERIT_ENV, "/bin/sh", {"-c", row.command}), 0);
      const std::string output = read_all(size);
      if (row.output) {
        EXPECT_EQ(output, row.output) << row.command << size;
      } else {
        EXPECT_EQ(output.substr(output.find(' ')), " /usr/bin\n") << "the program's folder";
        EXPECT_EQ(::kill(std::stoi(output), SIGKILL), 0);
      }
      expect_end(row.exit_code);
    }
  }
  EXPECT_EQ(::waitpid(-1, nullptr, WNOHANG), -1);  // no zombie
}

TEST_F(SpawnTest, FeedsAChildThatWritesWhileItReads) {
  const std::string megabyte(1 << 20, 'x');
  const scls_process_input input{uint32_t(megabyte.size()), megabyte.data()};
  ASSERT_EQ(spawn(SCLS_SPAWN_REDIRECT | SCLS_SPAWN_INPUT_BUFFER, "/bin/cat", {}, &input), 0);
  EXPECT_TRUE(read_all() == megabyte);
  expect_end(0);
  ASSERT_EQ(spawn(SCLS_SPAWN_REDIRECT, "/bin/cat", {}, "text"), 0);
  EXPECT_EQ(read_all(), "text");
  expect_end(0);
}

TEST_F(SpawnTest, PassesArgumentsAsTheyAre) {
  ASSERT_EQ(spawn(SCLS_SPAWN_REDIRECT, "/usr/bin/printf",
                  {"[%s]", "a \"b\" c", "\"d e\"", "\"\"", "", "$HOME", "\"f\\"}),
            0);
  EXPECT_EQ(read_all(), "[a \"b\" c][d e][][][$HOME][\"f\\]");
  expect_end(0);
}

TEST_F(SpawnTest, RefusesWhatCannotBeStarted) {
  struct Case {
    uint32_t flags;
    const char* program;
    const void* input;
    const char *location, *operation;
  };
  const Case cases[] = {
      {SCLS_SPAWN_DETACHED | SCLS_SPAWN_REDIRECT, "/bin/true", nullptr, "procspawn2", "badflags"},
      {SCLS_SPAWN_INPUT_BUFFER, "/bin/true", nullptr, "procspawn4", "badbuf"},
      {0, "/bin/true", "input", "procspawn31", "WriteFile"},
      {0, "/nonexistent/program", nullptr, "procspawn11", "CreateProcess"},
      {SCLS_SPAWN_REDIRECT, "/nonexistent/program", nullptr, "procspawn30", "GetHandleInformation"},
  };
  for (const Case& row : cases) {
    std::memset(&process_, 0x01, sizeof process_);
    EXPECT_EQ(spawn(row.flags, row.program, {}, row.input), 1);
    EXPECT_STREQ(error_.location, row.location);
    EXPECT_STREQ(error_.operation, row.operation);
    EXPECT_EQ(scls_process_kill(&context_, &error_, 0, &process_), 1);  // nothing is in the record
    EXPECT_STREQ(error_.location, "prockill2");
    EXPECT_EQ(scls_process_close_output(&context_, &error_, 0, &process_), 0);
  }
  EXPECT_EQ(scls_process_spawn(&context_, &error_, 0, nullptr, nullptr, "/bin/true", 0, nullptr, nullptr,
                               nullptr, nullptr),
            1);
  EXPECT_STREQ(error_.location, "procspawn3");
}

TEST_F(SpawnTest, LeavesOutWhatIsNoVariable) {
  const char* const environment[] = {"A=1", "P", "B=2", nullptr};
  ASSERT_EQ(scls_process_spawn(&context_, &error_, SCLS_SPAWN_REDIRECT, nullptr, nullptr, "/usr/bin/env", 0,
                               nullptr, environment, nullptr, &process_),
            0);
  EXPECT_EQ(read_all(), "A=1\nB=2\n");
  expect_end(0);
}

TEST_F(SpawnTest, KillsAndJoinsOnce) {
  uint32_t exit_code;
  char buffer[2];
  ASSERT_EQ(spawn(0, "/bin/sleep", {"100"}), 0);
  EXPECT_EQ(scls_process_exists(&context_, &error_, 0, &process_), 0);
  EXPECT_EQ(scls_process_get_output(&context_, &error_, 0, &process_, buffer, 2, &exit_code), 1);
  EXPECT_STREQ(error_.location, "procoutput2");
  scls_pid pid{};
  EXPECT_EQ(scls_pid_from_hdl(&context_, &error_, 0, &process_, &pid), 0);
  EXPECT_EQ(scls_process_exists_from_pid(&context_, &error_, 0, &pid), 0);
  EXPECT_EQ(scls_process_kill(&context_, &error_, 0, &process_), 0);
  while (scls_process_exists(&context_, &error_, 0, &process_) == 0) continue;
  EXPECT_EQ(scls_process_exists_from_pid(&context_, &error_, 0, &pid), SCLS_GONE);  // a zombie
  EXPECT_EQ(scls_process_join(&context_, &error_, 0, &process_, &exit_code), 0);
  EXPECT_EQ(exit_code, 255u);
  EXPECT_EQ(scls_process_join(&context_, &error_, 0, &process_, &exit_code), 1);
  EXPECT_STREQ(error_.location, "procjoin3");
  EXPECT_EQ(scls_process_kill(&context_, &error_, 0, &process_), 1);
  EXPECT_STREQ(error_.location, "prockill2");
}

/// Programs fill the record by hand, or put another id into one that they have.
TEST_F(SpawnTest, KnowsProcessesByTheirIdAlone) {
  ASSERT_EQ(spawn(0, "/bin/sleep", {"100"}), 0);
  scls_pid self{}, parent{}, child{};
  EXPECT_EQ(scls_pid_get_self(&context_, &error_, 0, &self), 0);
  EXPECT_EQ(scls_pid_get_parent(&context_, &error_, 0, &parent), 0);
  EXPECT_EQ(scls_pid_from_hdl(&context_, &error_, 0, &process_, &child), 0);
  for (scls_pid* const pid : {&self, &parent, &child}) {
    pid->created = 9;
    EXPECT_EQ(scls_process_exists_from_pid(&context_, &error_, 0, pid), 0);
  }
  EXPECT_EQ(scls_process_kill_by_pid(&context_, &error_, 0, &child), 0);
  expect_end(255);
}

TEST_F(SpawnTest, TellsTheIdsOfProcessesAlsoWithoutDescriptors) {
  Child child([&] {
    const rlimit none{0, 0};
    ::setrlimit(RLIMIT_NOFILE, &none);
    scls_pid self{}, parent{};
    if (scls_pid_get_self(&context_, &error_, 0, &self) != 0) return 1;
    if (scls_pid_get_parent(&context_, &error_, 0, &parent) != 0) return 2;
    return self.process == uint32_t(::getpid()) && parent.process == uint32_t(::getppid()) ? 0 : 3;
  });
  EXPECT_EQ(child.wait(), 0);
}

TEST_F(SpawnTest, WantsRoomForTwoBytes) {
  char buffer[2];
  uint32_t length = 9;
  ASSERT_EQ(spawn(SCLS_SPAWN_REDIRECT, "/bin/echo"), 0);
  for (const uint32_t size : {0u, 1u}) {
    EXPECT_EQ(scls_process_get_output(&context_, &error_, 0, &process_, buffer, size, &length), 2);
    EXPECT_EQ(length, 0u);
  }
  EXPECT_EQ(read_all(), "\n");
  expect_end(0);
}

TEST_F(SpawnTest, DetachedProcessOutlivesItsParent) {
  const TempDir folder;
  const std::string command = "sleep 0.2; echo $PPID > " + folder.file("new") + "; mv " + folder.file("new") +
                              " " + folder.file("parent");
  const char* const arguments[] = {"-c", command.c_str()};
  Child parent([&] {
    return scls_process_spawn(&context_, &error_, SCLS_SPAWN_DETACHED | SCLS_SPAWN_INHERIT_ENV, nullptr,
                              nullptr, "/bin/sh", 2, arguments, nullptr, nullptr, nullptr);
  });
  const std::string pid = std::to_string(parent.pid());
  EXPECT_EQ(parent.wait(), 0);
  while (!std::filesystem::exists(folder.file("parent"))) ::usleep(1000);
  EXPECT_NE(read_file(folder.file("parent")), pid + "\n");
}

TEST_F(SpawnTest, OnlyRootStartsProcessesOfOthers) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can start processes of others";
  scls_user_id nobody, root;
  ASSERT_EQ(scls_iddb_get_user_id_by_name(&context_, &error_, 0, "nobody", &nobody), 0);
  ASSERT_EQ(scls_iddb_get_user_id_by_name(&context_, &error_, 0, "root", &root), 0);
  user_ = &nobody;
  ASSERT_EQ(spawn(SCLS_SPAWN_REDIRECT, "/usr/bin/id", {"-G"}), 0);
  EXPECT_EQ(read_all(), "65534\n");
  expect_end(0);
  password_ = "wrong";
  EXPECT_EQ(spawn(0, "/bin/true"), 1);
  EXPECT_STREQ(error_.location, "procspawn12");
  password_ = nullptr;

  Child stranger(
      [&] {
        user_ = &nobody;
        if (spawn(SCLS_SPAWN_REDIRECT, "/bin/echo", {"own"}) != 0 || read_all() != "own\n") return 1;
        user_ = &root;
        for (const uint32_t flags : {0u, uint32_t(SCLS_SPAWN_REDIRECT)}) {
          if (spawn(flags, "/bin/true") != 1 || std::string(error_.location) != "procspawn26") return 2;
        }
        const scls_pid init{.process = 1, .thread = 0, .created = 0};
        return scls_process_exists_from_pid(&context_, &error_, 0, &init) == 0 ? 0 : 3;
      },
      "nobody");
  EXPECT_EQ(stranger.wait(), 0);
}

TEST_F(SpawnTest, ScriptsOfOthersCanOpenTheirStreams) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can start processes of others";
  scls_user_id nobody;
  ASSERT_EQ(scls_iddb_get_user_id_by_name(&context_, &error_, 0, "nobody", &nobody), 0);
  user_ = &nobody;
  ASSERT_EQ(spawn(SCLS_SPAWN_REDIRECT, "/bin/sh",
                  {"-c", "cat /dev/stdin > /dev/stdout; echo b > /dev/stderr"}, "a\n"),
            0);
  EXPECT_EQ(read_all(), "a\nb\n");
  expect_end(0);

  if (!refuse_call(SYS_fchown, EPERM)) return;  // this machine has no system call filters
  ASSERT_EQ(spawn(SCLS_SPAWN_REDIRECT, "/bin/echo", {"c"}), 0) << "without the right to give files away";
  EXPECT_EQ(read_all(), "c\n");
  expect_end(0);
}

TEST_F(SpawnTest, InputLongerThanAFileMayBeIsRefused) {
  const rlimit short_files{10, RLIM_INFINITY};
  ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &short_files), 0);
  EXPECT_EQ(spawn(SCLS_SPAWN_REDIRECT, "/bin/cat", {}, "more than ten"), 1);
  EXPECT_EQ(error_.oserr, uint32_t(EFBIG));
  ASSERT_EQ(spawn(SCLS_SPAWN_REDIRECT, "/bin/cat", {}, "exactly 10"), 0);
  EXPECT_EQ(read_all(), "exactly 10");
  expect_end(0);
}

/// Gives the account "nobody" a password, for this process alone.
bool set_password_of_nobody(const std::string& password, const TempDir& folder) {
  const std::string entry = "nobody:" + std::string(::crypt(password.c_str(), "$6$salt$")) + ":1::::::\n";
  write_file(folder.file("shadow"), entry);
  return ::unshare(CLONE_NEWNS) == 0 && ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
         ::mount(folder.file("shadow").c_str(), "/etc/shadow", nullptr, MS_BIND, nullptr) == 0;
}

TEST_F(SpawnTest, TakesTheRightPasswordOnly) {
  const TempDir folder;
  if (::geteuid() != 0 || !set_password_of_nobody("right", folder)) GTEST_SKIP() << "only root can set one";
  scls_user_id nobody;
  ASSERT_EQ(scls_iddb_get_user_id_by_name(&context_, &error_, 0, "nobody", &nobody), 0);
  user_ = &nobody;
  password_ = "right";
  ASSERT_EQ(spawn(SCLS_SPAWN_REDIRECT, "/usr/bin/id", {"-un"}), 0) << error_.other;
  EXPECT_EQ(read_all(), "nobody\n");
  expect_end(0);
  for (const char* const wrong : {"Right", "", "right "}) {
    password_ = wrong;
    EXPECT_EQ(spawn(SCLS_SPAWN_REDIRECT, "/usr/bin/id"), 1) << wrong;
    EXPECT_STREQ(error_.location, "procspawn12");
  }
}

TEST_F(SpawnTest, KnowsThreadsAgainInAServerHost) {
  sscoreserverflag = 1;
  scls_pid self{};
  ASSERT_EQ(scls_pid_get_self(&context_, &error_, 0, &self), 0);
  EXPECT_EQ(scls_process_exists_from_pid(&context_, &error_, 0, &self), 0);
  self.created += 20'000'000;  // the clock was set
  EXPECT_EQ(scls_process_exists_from_pid(&context_, &error_, 0, &self), 0);
  self.created += 100'000;
  EXPECT_EQ(scls_process_exists_from_pid(&context_, &error_, 0, &self), SCLS_GONE);
  self.thread = 0x7fffffff;
  EXPECT_EQ(scls_process_exists_from_pid(&context_, &error_, 0, &self), SCLS_GONE);
}

TEST(ChildEnvironment, EntriesReplaceThoseOfTheSameName) {
  const Texts inherited = {"PATH=/bin", "http_proxy=a", "HTTP_PROXY=b", "B_C=1", "BC=2"};
  const char* const entries[] = {"Path=x", "HTTP_PROXY=c", "a=new", nullptr};
  EXPECT_EQ(child_environment(inherited, entries),
            (Texts{"a=new", "BC=2", "B_C=1", "http_proxy=a", "HTTP_PROXY=c", "Path=x"}));
  EXPECT_EQ(child_environment({}, nullptr), Texts());
  EXPECT_EQ(child_environment({"PATH", "PATH=/bin"}, std::array{"P", "PATH=x", (const char*)nullptr}.data()),
            (Texts{"PATH", "PATH=x"}));
}

TEST(SpawnNoMemory, LeavesNoProcessBehind) {
  run_short_of_memory([] {
    scls_meta_ctx context;
    slosError error{};
    scls_process process;
    scls_meta_ctx_init(&context, &error, 0);
    uint32_t exit_code;
    const char* const argument = "text";
    if (worked(scls_process_spawn(&context, &error, SCLS_SPAWN_REDIRECT | SCLS_SPAWN_INHERIT_ENV, nullptr,
                                  nullptr, "/bin/echo", 1, &argument, nullptr, "input", &process),
               SCLS_FAILURE)) {
      EXPECT_EQ(scls_process_join(&context, &error, 0, &process, &exit_code), 0);
      EXPECT_EQ(scls_process_close_output(&context, &error, 0, &process), 0);
    }
    EXPECT_EQ(::waitpid(-1, nullptr, WNOHANG), -1);
  });
}

}  // namespace
}  // namespace qvx

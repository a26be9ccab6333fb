/*
 * Sets, reads and hides environment variables, and checks what programs started with different
 * rights believe of them. The first two tests use the library within this process and its forks.
 * The last runs a helper program once for each way of giving rights, and compares the text that it
 * prints with what the row predicts.
 */
#include "platform/environment.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <thread>

#include "support/child.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

TEST(Environment, EmptyAndOverlongValuesCountAsAbsent) {
  ASSERT_TRUE(set_env("QVX_TEST_VALUE", "12345"));
  // The limit is inclusive: five characters fit into 5 but not into 4.
  EXPECT_EQ(env("QVX_TEST_VALUE", 5), "12345");
  EXPECT_EQ(env("QVX_TEST_VALUE", 4), std::nullopt);
  ASSERT_TRUE(set_env("QVX_TEST_VALUE", ""));
  EXPECT_EQ(env("QVX_TEST_VALUE"), std::nullopt);
  unset_env("QVX_TEST_VALUE");
  EXPECT_EQ(env("QVX_TEST_VALUE"), std::nullopt);
}

TEST(Environment, ForkedProcessesCanUseItWhateverOtherThreadsDid) {
  std::atomic<bool> is_over = false;
  // Keeps another thread busy in the library, so that some forks happen in the middle of its work.
  std::thread reader([&] {
    while (!is_over) env_for_children();
  });
  int hung = 0;
  // One fork could miss the critical moment, so there are twenty. A child that hangs is ended by
  // its alarm and counted.
  for (int i = 0; i < 20; ++i) {
    Child child([] {
      ::alarm(10);
      return env("PATH") ? 0 : 1;
    });
    hung += child.wait() != 0;
  }
  is_over = true;
  reader.join();
  EXPECT_EQ(hung, 0);
}

/// Whose rights a program has, and whether the library believes its caller's variables.
TEST(Environment, IsHiddenOnlyFromProgramsWithMoreRightsThanTheirCaller) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can give its rights to a program";
  const auto nothing = [](const char*) { return 0; };
  const auto set_id = [](mode_t bit) {
    // The bit joins the usual mode: `S_ISUID` makes 04755. The copy belongs to root, so its users
    // get root's id.
    return [bit](const char* program) { return ::chmod(program, 0755 | bit); };
  };
  const auto give_capability = [](const char* program) {
    // The capability is a bit in the first permitted word, and the flag makes it effective as soon
    // as the program starts.
    const vfs_cap_data raw_sockets{VFS_CAP_REVISION_2 | VFS_CAP_FLAGS_EFFECTIVE, {{1 << CAP_NET_RAW, 0}, {}}};
    return ::setxattr(program, "security.capability", &raw_sockets, sizeof raw_sockets, 0);
  };
  struct {
    const char* kind;
    std::function<int(const char*)> give_rights;
    const char* caller;
    const char* variable;
    // Differs from `is_hidden` only where the program takes its new ids for good.
    bool is_hidden, is_hidden_from_children = false;
  } const cases[] = {
      {"no rights", nothing, "nobody", "A=1", false},
      {"a new security domain", nothing, "nobody", "HAS_NEW_DOMAIN=1", false},
      {"root's id", set_id(S_ISUID), "nobody", "A=1", true},
      {"root's id, which it takes for good", set_id(S_ISUID), "nobody", "TAKES_IDS=1", true, true},
      {"root's group", set_id(S_ISGID), "nobody", "A=1", true},
      {"a capability", give_capability, "nobody", "A=1", true},
      {"a capability that it has given up", give_capability, "nobody", "GIVES_UP=1", true},
      {"root's, in a new security domain", nothing, "root", "HAS_NEW_DOMAIN=1", false},
  };
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/programs";
  for (const auto& row : cases) {
    SCOPED_TRACE(row.kind);
    const TempDir dir;
    const std::string program = dir.file("program"), output = dir.file("output");
    // Each row has a fresh copy, as mode bits and capabilities stay with the file.
    std::filesystem::copy_file(folder / "show_environment", program);
    ASSERT_EQ(row.give_rights(program.c_str()), 0);
    write_file(output, "");
    // The caller is mostly "nobody", who must be able to open root's file. Set separately, the
    // mode doesn't depend on the umask.
    std::filesystem::permissions(output, std::filesystem::perms(0666));
    // A successful `execle` doesn't return, so the exit code awaited below is the program's own.
    Child caller(
        [&] {
          ::dup2(::open(output.c_str(), O_WRONLY), STDOUT_FILENO);
          const char* const variables[] = {"QUARVEX_HOME=/callers", row.variable, nullptr};
          return ::execle(program.c_str(), "program", nullptr, variables);
        },
        row.caller);
    EXPECT_EQ(caller.wait(), 0);
    const std::string home = row.is_hidden ? "" : "/callers";
    const std::string childs =
        row.is_hidden_from_children ? "" : std::string(row.variable) + "\nQUARVEX_HOME=/callers\n";
    // For "root's id" this is an empty home, followed by "A=1" and "QUARVEX_HOME=/callers": the
    // library ignores the variable, yet children still get it.
    EXPECT_EQ(read_file(output), "home: " + home + "\n" + childs);
  }
}

}  // namespace
}  // namespace qvx

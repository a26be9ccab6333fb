#include "msg/process_file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>

#include "platform/environment.h"
#include "platform/unique_fd.h"
#include "qvx/clsu.h"
#include "support/child.h"
#include "support/refuse_call.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

/// Who reads it would end a stranger's process.
TEST(ProcessFile, NamesNobodyWhenItCannotBeWritten) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can act for two accounts";
  char host[255];
  ASSERT_TRUE(clsuhost(host, sizeof host, nullptr));
  struct {
    const char* trouble;
    const char* account;
    uint32_t refused_call;
  } const cases[] = {
      {"a full disk", nullptr, SYS_fallocate},
      {"it was written by root once", "nobody", 0xffff},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.trouble);
    const TempDir home;
    set_env("QVX_VOREL_HOME", home.path().c_str());
    const std::string folder = home.file("pump/init"), file = folder + "/" + host + ".pid";
    std::filesystem::create_directories(folder);
    std::filesystem::permissions(folder, std::filesystem::perms(0777));
    write_file(file, "17");
    Child daemon(
        [&] {
          if (!refuse_call(row.refused_call, ENOSPC)) return 1;
          return write_process_file("pump") ? 2 : 0;
        },
        row.account);
    EXPECT_EQ(daemon.wait(), 0);
    EXPECT_EQ(read_file(file), "");
  }
}

/// Else a second daemon gets it.
TEST(ProcessFile, KeepsTheLockOfItsDaemon) {
  const TempDir home;
  set_env("QVX_VOREL_HOME", home.path().c_str());
  std::filesystem::create_directories(home.file("pump/init"));
  ASSERT_TRUE(write_process_file("pump"));
  const auto file = std::filesystem::directory_iterator(home.file("pump/init"))->path();
  const UniqueFd own(::open(file.c_str(), O_RDWR | O_CLOEXEC));
  ASSERT_EQ(::lockf(own.get(), F_TLOCK, 0), 0);
  EXPECT_TRUE(write_process_file("pump"));
  Child second([&file] {
    const UniqueFd same(::open(file.c_str(), O_RDWR | O_CLOEXEC));
    return ::lockf(same.get(), F_TEST, 0) == 0 ? 1 : 0;
  });
  EXPECT_EQ(second.wait(), 0);
}

}  // namespace
}  // namespace qvx

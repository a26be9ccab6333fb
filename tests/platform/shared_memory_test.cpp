#include "platform/shared_memory.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <optional>
#include <system_error>

#include "platform/folder.h"
#include "platform/state_dir.h"
#include "platform/text.h"
#include "support/child.h"

namespace qvx {
namespace {

constexpr char kFolder[] = "/dev/shm/";

SharedMemory make() {
  SharedMemory made = SharedMemory::create("pool", 1000);
  made.publish();
  return made;
}

TEST(SharedMemory, KeepsItsNameWhenAForkedWorkerEnds) {
  std::optional<SharedMemory> memory = make();
  Child worker([&] { return memory.reset(), 0; });
  EXPECT_EQ(worker.wait(), 0);
  EXPECT_NO_THROW(SharedMemory::open("pool"));
  memory.reset();
  EXPECT_THROW(SharedMemory::open("pool"), std::system_error);
}

TEST(SharedMemory, LongerThanAFileMayBeIsRefused) {
  const rlimit short_files{999, RLIM_INFINITY};
  ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &short_files), 0);
  EXPECT_THROW(make(), std::system_error);
}

/// In a folder where everybody can put files.
TEST(SharedMemory, TakesANameThatAStrangerSpoilt) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
  std::string path;
  {
    const SharedMemory memory = make();
    for (const std::string& name : names_in(kFolder)) {
      if (name.starts_with(file_name(state_dir() + "/"))) path = kFolder + name;
    }
  }
  ASSERT_NE(path, "");
  const std::function<void()> tricks[] = {
      [&] { ::close(::open(path.c_str(), O_WRONLY | O_CREAT, 0600)); },
      [&] { ::symlink("/nowhere", path.c_str()); },
      [&] { ::mkdir(path.c_str(), 0700); },
      [&] { std::filesystem::create_directories(path + "/full"); },
  };
  for (const auto& trick : tricks) {
    Child stranger([&] { return trick(), 0; }, "nobody");
    EXPECT_EQ(stranger.wait(), 0);
    EXPECT_NO_THROW(make()) << &trick - tricks;
  }
  for (const std::string& name : names_in(kFolder)) {
    if (name.starts_with("=")) std::filesystem::remove_all(kFolder + name);  // what was moved aside
  }
}

}  // namespace
}  // namespace qvx

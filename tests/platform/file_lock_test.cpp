#include "platform/file_lock.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include "support/child.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

/// As a daemon has it that goes into the background while one of its threads writes a key.
TEST(FileLock, EndsWithItsProcessWhateverThatForked) {
  const TempDir dir;
  const auto open = [&] {
    return UniqueFd(::open(dir.file("lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  };
  int ends[2];
  ASSERT_EQ(::pipe(ends), 0);
  Child parent([&] {
    const FileLock first = FileLock::try_lock(open());
    FileLock moved = FileLock::try_lock(UniqueFd(::open(dir.path().c_str(), O_RDONLY | O_CLOEXEC)));
    const FileLock second(std::move(moved));
    if (::fork() > 0) ::raise(SIGKILL);
    char end;
    ::close(ends[1]);
    return int(::read(ends[0], &end, 1));
  });
  EXPECT_EQ(parent.wait(), 128 + SIGKILL);
  const Deadline limit = Deadline::after(std::chrono::seconds(5));
  EXPECT_TRUE(FileLock::lock_until(limit, open()));
  EXPECT_TRUE(FileLock::lock_until(limit, UniqueFd(::open(dir.path().c_str(), O_RDONLY | O_CLOEXEC))));
  for (const int end : ends) ::close(end);
}

/// A child that has a lock of its parent's on its stack leaves it alone.
TEST(FileLock, IsNotOpenedByAChild) {
  const TempDir dir;
  const auto open = [&] { return UniqueFd(::open(dir.path().c_str(), O_RDONLY | O_CLOEXEC)); };
  const FileLock lock = FileLock::try_lock(open());
  EXPECT_EQ(Child([&] {
              const_cast<FileLock&>(lock).unlock();
              return FileLock::try_lock(open()) ? 1 : 0;
            }).wait(),
            0);
  EXPECT_FALSE(FileLock::try_lock(open()));
}

}  // namespace
}  // namespace qvx

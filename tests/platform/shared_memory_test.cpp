#include "platform/shared_memory.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <filesystem>
#include <functional>
#include <optional>
#include <system_error>

#include "platform/folder.h"
#include "platform/state_dir.h"
#include "platform/text.h"
#include "support/child.h"
#include "support/closing_daemon.h"
#include "support/strangers_mount.h"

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

TEST(SharedMemory, HasNamesOfAnyLength) {
  for (const size_t length : {100, 300, 1015}) {
    const std::string name(length, '/');
    SharedMemory made = SharedMemory::create(name + "a", 1000);
    made.publish();
    EXPECT_NO_THROW(SharedMemory::open(name + "a")) << length;
    EXPECT_THROW(SharedMemory::open(name + "b"), std::system_error) << length;
  }
}

TEST(SharedMemory, KeepsItsNameWhenADaemonHasClosedAllDescriptors) {
  std::optional<SharedMemory> memory = make();
  serve_with_own_files([&] { memory.reset(); });
  EXPECT_NO_THROW(SharedMemory::open("pool"));
}

TEST(SharedMemory, LongerThanAFileMayBeIsRefused) {
  const rlimit short_files{999, RLIM_INFINITY};
  ASSERT_EQ(::setrlimit(RLIMIT_FSIZE, &short_files), 0);
  EXPECT_THROW(make(), std::system_error);
}

TEST(SharedMemory, KnowsWhichOfItsProcessesHaveEnded) {
  SharedMemory memory = make();
  const std::atomic_ref<uint32_t> number(*reinterpret_cast<uint32_t*>(memory.data()));
  Child worker([&] {
    number = memory.own_number();
    if (::fork() == 0) {  // lives on, and has all that its parent had
      ::sleep(1);
      ::_exit(0);
    }
    return ::pause();
  });
  while (number == 0) ::sched_yield();
  EXPECT_NE(number, memory.own_number());
  EXPECT_EQ(memory.has_ended(number), false);
  worker.let_sleep();
  worker.kill(SIGKILL);
  worker.wait();
  EXPECT_EQ(memory.has_ended(number), true);
  EXPECT_EQ(memory.has_ended(memory.own_number()), false);
}

std::string path_of_made() {
  const SharedMemory memory = make();
  for (const std::string& name : names_in(kFolder)) {
    if (name.starts_with(file_name(state_dir() + "/"))) return kFolder + name;
  }
  throw std::runtime_error("it has no name");
}

/// Whoever is killed or becomes another program leaves the name behind.
TEST(SharedMemory, IsTakenAwayByWhoeverComesAfterItsLastProcess) {
  const std::string path = path_of_made();
  const std::function<void()> visits[] = {
      [] { EXPECT_THROW(SharedMemory::open("other"), std::system_error); },
      [] { SharedMemory::create("other", 1000).publish(); },
      [&] {  // and may be killed, too
        const SharedMemory other = SharedMemory::create("other", 1000);
        EXPECT_FALSE(has_name(AT_FDCWD, path.c_str()));
      },
  };
  for (const auto& visit : visits) {
    std::optional<SharedMemory> memory = make();
    Child worker([] { return ::pause(); });
    memory.reset();
    worker.kill(SIGKILL);
    worker.wait();
    EXPECT_TRUE(has_name(AT_FDCWD, path.c_str()));
    visit();
    EXPECT_FALSE(has_name(AT_FDCWD, path.c_str()));
  }
}

/// What is root's may be a name that another test is just taking.
void remove_what_was_moved_aside() {
  for (const std::string& name : names_in(kFolder)) {
    struct stat status {};
    const std::string path = kFolder + name;
    const bool is_strangers = ::lstat(path.c_str(), &status) == 0 && status.st_uid != 0;
    if (name.starts_with("=") && is_strangers) std::filesystem::remove_all(path);
  }
}

/// In a folder where everybody can put files.
TEST(SharedMemory, TakesANameThatAStrangerSpoilt) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
  const std::string path = path_of_made();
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
  remove_what_was_moved_aside();
}

TEST(SharedMemory, TakesANameThatAStrangerKeepsTaking) {
  if (::getuid() != 0) GTEST_SKIP() << "needs root, to become another account";
  const std::string path = path_of_made();
  const auto take = [&] {
    for (;;) ::mkdir(path.c_str(), 0700);
    return 0;
  };
  const Child stranger(take, "nobody");
  for (int i = 0; i < 300; ++i) {
    while (!has_name(AT_FDCWD, path.c_str())) ::sched_yield();
    ASSERT_NO_THROW(make()) << i;
  }
}

TEST(SharedMemory, TakesANameOnWhichAStrangerMountedSomething) {
  if (!StrangersMount::can_be_had()) GTEST_SKIP() << StrangersMount::kNeeds;
  ::alarm(60);
  const std::string path = path_of_made();
  for (const auto manner :
       {StrangersMount::refuses_others, StrangersMount::keeps_others_waiting, StrangersMount::has_died}) {
    const StrangersMount mount(path, manner);
    EXPECT_NO_THROW(make()) << manner;
  }
  remove_what_was_moved_aside();
}

}  // namespace
}  // namespace qvx

/*
 * Cuts off processes that change a KeyStore and checks that whoever comes next finds the old or
 * the new state, not a mix. It does so in three ways: with SIGKILL at random times, with a kill or
 * another action at a chosen system call, and with a work folder and journal written by hand as a
 * dead process would leave them. The fixtures point QVX_STATE_DIR at a fresh folder, which stores
 * opened later, also those in child processes, then use. Opening a store is often the step under
 * test, because that is when a cut-off change gets completed or dropped.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <functional>
#include <random>
#include <thread>

#include "platform/error.h"
#include "platform/host_paths.h"
#include "platform/registry/key_store.h"
#include "platform/wire.h"
#include "support/child.h"
#include "support/kill_at_call.h"
#include "support/strangers_mount.h"
#include "support/temp_dir.h"
#include "support/work_folders.h"

namespace qvx {
namespace {

/// A counter that a child process shares with its parent.
class SharedCounter {
 public:
  // A shared anonymous mapping stays the same memory after fork(), so the parent still reads what
  // a child counted before it was killed. The counter must therefore exist before the child does.
  SharedCounter()
      : count_(new (::mmap(nullptr, sizeof *count_, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1,
                           0)) std::atomic<uint32_t>(0)) {}
  ~SharedCounter() { ::munmap(count_, sizeof *count_); }
  std::atomic<uint32_t>& operator*() { return *count_; }

 private:
  std::atomic<uint32_t>* count_;
};

/// The number again and again, so that a torn value shows.
KeyValue value_of(uint32_t number, size_t size) {
  // Doubling overshoots the size: for number 7 and size 100, the two bytes "7," grow to 128.
  KeyValue value = KeyValue::bytes(std::to_string(number) + ",");
  while (value.data.size() < size) value.data += value.data;
  return value;
}

// The first key is the parent of the others, and number_of_tree() compares them with it.
constexpr const char* kTree[] = {"VOREL.tree", "VOREL.tree.leaf", "VOREL.tree.other"};

/// Replaces the tree by one whose keys all have this number.
void replace_tree(const KeyStore& store, uint32_t number) {
  std::vector<NewKey> keys;
  for (const char* const key : kTree) keys.push_back({key, KeyValue::number(number)});
  store.replace_tree(keys);
}

/// The number that all keys of the tree have; 0 when they differ or one is missing.
uint32_t number_of_tree(const KeyStore& store) {
  const auto found = store.read(kTree[0]);
  for (const char* const key : kTree) {
    // 0 also stands for a parent that is missing or holds no number, so the trees of these tests
    // are numbered from 1.
    if (!found || store.read(key) != found) return 0;
  }
  return found->as_number().value_or(0);
}

class KeyStoreCrashTest : public testing::Test {
 protected:
  // The member dir_ is made before this body runs, so the folder is there when the variable names
  // it.
  KeyStoreCrashTest() { ::setenv("QVX_STATE_DIR", dir_.path().c_str(), 1); }

  /// Lets a process do step 1, 2, 3, … and kills it somewhere, again and again. `check` gets the number of
  /// the last step that reported success: what is found must be that step's or the next one's state.
  void kill_often(const std::function<void(uint32_t)>& step, const std::function<void(uint32_t)>& check) {
    SharedCounter done, begun;
    // Counts on from the shared number, so a new child goes on where the killed one stopped. A
    // child killed between step() and the increment has done a step that isn't counted, which is
    // why `check` has to accept the next state, too. The next child then does that step again.
    const auto go_on = [&](uint32_t steps) {
      for (; steps > 0; --steps) {
        step(*done + 1);
        ++*done;
      }
      return 0;
    };
    const auto start = std::chrono::steady_clock::now();
    // Ten undisturbed steps measure how long one takes here, so that the kills below fall within
    // the first few steps of a child.
    ASSERT_EQ(0, Child([&] { return go_on(10); }).wait());
    const auto one_step = (std::chrono::steady_clock::now() - start) / 10;

    // The fixed seed gives the same series of delays in each run.
    std::mt19937 random(7);
    for (int round = 0; round < 200 && !HasFailure(); ++round) {
      Child writer([&] {
        ++*begun;
        return go_on(uint32_t(-1));
      });
      while (*begun == uint32_t(round)) std::this_thread::yield();
      // The wait begins once the child has counted itself in `begun`. It lasts from nothing to
      // nearly four steps: a remainder of 500 waits for two, 999 for 3.996.
      std::this_thread::sleep_for(one_step * (random() % 1000) / 250);
      writer.kill(SIGKILL);
      // 128 + 9 = 137 is what Child reports for SIGKILL. A writer that had ended by itself, say by
      // an error in a step, would give another number.
      ASSERT_EQ(128 + SIGKILL, writer.wait());
      check(*done);
    }
    // The first ten come from the measurement, so only more than that shows that killed writers
    // got anything done.
    EXPECT_GT(*done, 10u) << "no step ever ended";
  }

  // What a killed process leaves doesn't depend on the disk, and without one it can be killed at any moment
  // and not mostly while it waits for the disk.
  TempDir dir_{place_in_memory()};
};

/// Kills processes before each of their system calls.
class KeyStoreCutOffTest : public KeyStoreCrashTest {
 protected:
  void SetUp() override try {
    // A trial with nothing to do: it throws where processes can't be stopped at their calls, and
    // the test is then skipped.
    kill_at_call(1, [] {});
  } catch (const std::runtime_error& error) {
    GTEST_SKIP() << error.what();
  }
};

TEST_F(KeyStoreCrashTest, KilledWriterLeavesTheOldOrTheNewValue) {
  for (const size_t size : {size_t(100), size_t(200'000)}) {
    // Opened once and handed on by fork(), so the parent reads after each kill without a new
    // opening that could tidy up first.
    const KeyStore store(3);
    store.set("SYSTEM.css.node", value_of(0, size));
    kill_often([&](uint32_t number) { store.write("SYSTEM.css.node", value_of(number, size)); },
               [&](uint32_t done) {
                 const auto found = store.read("SYSTEM.css.node");
                 EXPECT_TRUE(found == value_of(done, size) || found == value_of(done + 1, size)) << done;
               });
  }
}

TEST_F(KeyStoreCrashTest, KilledProcessLeavesTheOldOrTheNewTree) {
  replace_tree(KeyStore(3), 1);
  // Tree 1 exists before step 1, so step n writes n + 1. After 10 counted steps the tree is 11, or
  // 12 if the kill came before the count.
  kill_often([](uint32_t number) { replace_tree(KeyStore(3), 1 + number); },
             [&](uint32_t done) {
               const uint32_t found = number_of_tree(KeyStore(3));
               EXPECT_TRUE(found == 1 + done || found == 2 + done) << found << " after " << done;
               EXPECT_TRUE(nothing_is_left(dir_.path()));
             });
}

TEST_F(KeyStoreCutOffTest, ChangeCutOffAtAnyPointLeavesTheOldOrTheNewTree) {
  replace_tree(KeyStore(3), 1);
  bool killed = true;
  // Moves the kill one call further each round, until the change ends before its turn comes and
  // kill_at_call() returns false. No number of calls has to be known.
  for (uint32_t call = 1, number = 1; killed && !HasFailure(); ++call) {
    killed = kill_at_call(call, [&] { replace_tree(KeyStore(3), number + 1); });
    const KeyStore store(3);
    const uint32_t found = number_of_tree(store);
    EXPECT_TRUE(found == number || found == number + 1) << call;
    EXPECT_TRUE(nothing_is_left(dir_.path()));
    // The next round starts from whichever tree was left, so both outcomes are good starting
    // points.
    number = found;
  }
}

/// A registry that comes with a container's image: its folders can't be moved until they are changed. The
/// image lies on a disk of its own, so folders get new inodes whenever the container starts.
class Container {
 public:
  explicit Container(const std::string& image) {
    // With redirect_dir=off, overlayfs refuses with EXDEV to rename a folder that comes from the
    // lower layer, so a key of the image can't be moved aside in one step. The upper and work
    // folders must be on the same file system, here that of disk_.
    const std::string options = "redirect_dir=off,lowerdir=" + image + ",upperdir=" + disk_.file("upper") +
                                ",workdir=" + disk_.file("work");
    for (const char* const name : {"upper", "work", "merged"}) {
      std::filesystem::create_directory(disk_.file(name));
    }
    // Holds its own copies of the paths and options, so restart() mounts the same layers again and
    // finds the changes that the upper folder kept.
    start_ = [=, place = place()] {
      if (::mount("image", place.c_str(), "overlay", 0, options.c_str()) != 0) throw_system_error("start");
    };
    start_();
    ::setenv("QVX_STATE_DIR", place().c_str(), 1);
  }
  // The overlay must be unmounted before disk_ is destroyed, since it is mounted on a folder in
  // there; members go after this body.
  ~Container() { ::umount(place().c_str()); }

  void restart() {
    if (::umount(place().c_str()) != 0) throw_system_error("stop");
    start_();
  }
  std::string place() const { return disk_.file("merged"); }

 private:
  TempDir disk_{place_in_memory()};
  std::function<void()> start_;
};

class KeyStoreInContainerTest : public KeyStoreCutOffTest {
 protected:
  void SetUp() override {
    KeyStoreCutOffTest::SetUp();
    // GTEST_SKIP() in the base class only returns from that SetUp(), so this one has to ask before
    // it goes on.
    if (IsSkipped()) return;
    if (!enter_mount_namespace()) GTEST_SKIP() << "only root can mount";
    ASSERT_EQ(::mount("image", dir_.path().c_str(), "tmpfs", 0, "mode=0755"), 0) << std::strerror(errno);
    replace_tree(KeyStore(3), 1);
    // No key of kTree, so it must vanish with the old tree and tells whether that one was really
    // replaced or just written over.
    KeyStore(3).set("VOREL.tree.old.below", {});
    KeyStore(3).set("VOREL.gone.below", {});
  }
};

TEST_F(KeyStoreInContainerTest, KeysAreReplacedWholeOrNotAtAll) {
  bool killed = true;
  for (uint32_t call = 1; killed && !HasFailure(); call += 2) {
    Container container(dir_.path());
    killed = kill_at_call(call, [] {
      replace_tree(KeyStore(3), 2);
      KeyStore(3).remove("VOREL.gone");
    });
    container.restart();
    // The one who completes the change is cut off as well, at a call that varies with the round:
    // in round 99 it is call 2. Its result is not used, as it may have finished before.
    if (killed) kill_at_call(call % 97, [] { KeyStore{3}; });  // whoever completes it
    const KeyStore store(3);
    const uint32_t found = number_of_tree(store);
    // Tree 1 may be left only by a killed process; one that ended by itself must have left tree 2.
    EXPECT_TRUE(found == 2 || (found == 1 && killed)) << call;
    // The old subkey has to be there exactly when the old tree is. Finding it below tree 2 would
    // mean that the two were mixed.
    EXPECT_EQ(found == 1, store.contains("VOREL.tree.old.below")) << call;
    EXPECT_EQ(store.contains("VOREL.gone"), store.contains("VOREL.gone.below")) << call;
    EXPECT_TRUE(killed || !store.contains("VOREL.gone"));
    EXPECT_TRUE(nothing_is_left(container.place())) << call;
  }
}

/// Another account may find the place free while the old key is taken apart.
TEST_F(KeyStoreInContainerTest, WhatOthersPutInBetweenIsReplacedToo) {
  KeyStore(3).set("VOREL.spare", KeyValue::number(7));
  const Container container(dir_.path());
  const std::string keys = container.place() + "/registry/cluster/VOREL/";
  bool is_done = false;
  const auto put_in_between = [&](uint32_t) {
    // Waits for the first call at which the old tree's folder is gone and the new one isn't in
    // place yet, then puts a copy of the key with number 7 there.
    if (is_done || std::filesystem::exists(keys + "tree")) return;
    std::filesystem::copy(keys + "spare", keys + "tree", std::filesystem::copy_options::recursive);
    is_done = true;
  };
  act_at_calls([] { replace_tree(KeyStore(3), 2); }, put_in_between);
  // Without this the test would pass even if the gap had not come up.
  EXPECT_TRUE(is_done);
  EXPECT_EQ(number_of_tree(KeyStore(3)), 2u);
  EXPECT_TRUE(nothing_is_left(container.place()));
}

/// What a killed process left that was going to remove a key, or to replace it by the one in "new-1".
class CutOffChange {
 public:
  enum Kind { removes, replaces };

  // Writes what the journal says but moves nothing: tests put "old-0" and "new-1" in the work
  // folder themselves, according to how far the change is meant to have come.
  CutOffChange(const TempDir& dir, Kind kind, const std::string& path)
      : work_(own_work_folder(dir.path()) + "/1") {
    std::filesystem::create_directories(work_);
    WireWriter journal;
    // The journal starts with the number of moves: one takes the old key away, and a replacement
    // has a second that brings in the new one. This number must match the add_move() calls below.
    journal.number<uint32_t>(kind == replaces ? 2 : 1).number<uint32_t>(0);
    add_move(journal, true, path, "old-0");
    if (kind == replaces) add_move(journal, false, path, "new-1");
    write_file(work_ + "/journal", journal.bytes());
  }

  const std::string& work() const { return work_; }

 private:
  static void add_move(WireWriter& out, bool removes, const std::string& path, const std::string& aside) {
    // A move is one byte, 1 for taking away and 0 for bringing in, then two texts with their
    // lengths before them: "VOREL/a" is the number 7 and seven bytes.
    out.number<uint8_t>(removes);
    for (const std::string& text : {path, aside}) out.number<uint32_t>(uint32_t(text.size())).bytes(text);
  }

  std::string work_;
};

/// Lets a killed process have begun to replace the tree of number 1 by that of number 2.
CutOffChange cut_off_in_replacing(const TempDir& dir) {
  const std::string tree = dir.file("registry/cluster/VOREL/tree"), aside = dir.file("new");
  // The store itself makes both trees, so their files are real ones. Tree 2 is made first and
  // waits outside the registry while tree 1 takes its place, then it goes to "new-1". At the end
  // neither move of the journal has been made.
  replace_tree(KeyStore(3), 2);
  std::filesystem::rename(tree, aside);
  replace_tree(KeyStore(3), 1);
  CutOffChange change(dir, CutOffChange::replaces, "VOREL/tree");
  std::filesystem::rename(aside, change.work() + "/new-1");
  return change;
}

TEST_F(KeyStoreCutOffTest, WhoComesWhileAChangeIsCompletedFindsItWhole) {
  uint32_t calls = 1;
  for (uint32_t call = 1; call <= calls && !HasFailure(); call += 2) {
    cut_off_in_replacing(dir_);
    std::thread third;
    // act_at_calls() returns how many calls the opening made, which sets the end of the loop after
    // the first round.
    calls = act_at_calls([] { KeyStore{3}; },
                         [&](uint32_t now) {
                           if (now != call) return;
                           third = std::thread([=] { EXPECT_EQ(number_of_tree(KeyStore(3)), 2u) << call; });
                           // Gives the third one time to run into the change while the completing
                           // process is still at this call.
                           std::this_thread::sleep_for(std::chrono::milliseconds(5));
                         });
    // No thread was started if the call didn't come. One that was started must be joined, since
    // destroying a joinable std::thread ends the program.
    if (third.joinable()) third.join();
  }
}

TEST_F(KeyStoreCutOffTest, WhoCompletesAChangeMayBeKilledToo) {
  for (bool killed = true; killed && !HasFailure();) {
    // Static, so it keeps counting from round to round: 1, 2, 3.
    static uint32_t call = 0;
    cut_off_in_replacing(dir_);
    killed = kill_at_call(++call, [] { KeyStore{3}; });
    // The journal was complete before anybody was killed, so here the old tree is no longer a
    // valid result.
    EXPECT_EQ(number_of_tree(KeyStore(3)), 2u) << call;
    EXPECT_TRUE(nothing_is_left(dir_.path())) << call;
  }
}

TEST_F(KeyStoreCrashTest, ABackupWaitsForAChangeThatIsHalfDone) {
  const KeyStore store(3);
  const CutOffChange change = cut_off_in_replacing(dir_);
  // The first move is made and the second isn't, so the tree is in neither form in its place.
  std::filesystem::rename(dir_.file("registry/cluster/VOREL/tree"), change.work() + "/old-0");
  UniqueFd at_work(::open(change.work().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  // Plays the process that is still at work on the change. The lock belongs to the open file, so
  // it ends when the thread below closes the descriptor.
  ASSERT_EQ(::flock(at_work.get(), LOCK_EX), 0);
  std::thread other([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    at_work.reset();
  });
  EXPECT_EQ(std::vector<std::string>(), store.back_up(dir_.file("copy")));
  other.join();
  // The leaf is in the copy only if the backup waited for the change and did not take the gap for
  // a removed tree.
  EXPECT_TRUE(std::filesystem::exists(dir_.file("copy/VOREL/tree/leaf")));
}

TEST_F(KeyStoreCrashTest, ABackupHoldsNoHalfTree) {
  replace_tree(KeyStore(3), 1);
  Child writer([] {
    for (uint32_t number = 2;; ++number) replace_tree(KeyStore(3), number);
    return 0;
  });
  const TempDir copy(place_in_memory());
  std::filesystem::create_directory(copy.file("registry"));
  for (int i = 0; i < 100; ++i) {
    EXPECT_EQ(std::vector<std::string>(), KeyStore(3).back_up(copy.file("registry/cluster")));
    ::setenv("QVX_STATE_DIR", copy.path().c_str(), 1);
    // Any number but 0 will do, as the writer goes on meanwhile. The child has its own
    // environment, so pointing the variable at the copy doesn't send its writes there.
    EXPECT_NE(number_of_tree(KeyStore(3)), 0u);
    ::setenv("QVX_STATE_DIR", dir_.path().c_str(), 1);
    std::filesystem::remove_all(copy.file("registry/cluster"));
  }
}

/// An owner can make any number of them, and backups read them all.
TEST_F(KeyStoreCutOffTest, ADamagedValueIsNotReadAgainAndAgain) {
  KeyStore(3).set("VOREL.a", value_of(0, 100'000));
  std::filesystem::resize_file(dir_.file("registry/cluster/VOREL/a/.value"), 4096);
  const auto read = [] { EXPECT_THROW(KeyStore(3).read("VOREL.a"), KeyStoreError); };
  // The empty action makes act_at_calls() a mere counter. A reader that kept trying would exceed
  // the limit.
  EXPECT_LT(act_at_calls(read, [](uint32_t) {}), 150u);
}

TEST_F(KeyStoreCutOffTest, WhatIsWrittenAfterACutOffChangeStays) {
  // Opened before the change is cut off, so its own opening can't have completed it; set() has to
  // see to that.
  const KeyStore held(3);
  const KeyValue later = KeyValue::text("later");
  for (int round = 0; round < 2; ++round) {
    cut_off_in_replacing(dir_);
    // In the second round somebody else has begun to complete the change and was killed as well.
    if (round == 1) kill_at_call(60, [] { KeyStore{3}; });
    held.set("VOREL.tree", later);
    ASSERT_EQ(later, KeyStore(3).read("VOREL.tree"));
    // Shows that the change was completed before the write. Completed after it, tree 2 would have
    // replaced the later value.
    ASSERT_EQ(KeyValue::number(2), KeyStore(3).read("VOREL.tree.leaf"));
  }
}

TEST_F(KeyStoreCutOffTest, HalfMadeStoresDoNotStandInTheWay) {
  bool killed = true;
  for (uint32_t call = 1; killed; call += 5) {
    killed = kill_at_call(call, [] { KeyStore{3}; });
    EXPECT_TRUE(KeyStore(0x30000).contains("SYSTEM.css")) << call;
    // Each round has to start with no store at all, since the opening that makes one is what gets
    // cut off.
    std::filesystem::remove_all(dir_.file("registry"));
  }
}

TEST_F(KeyStoreCutOffTest, HalfABackupIsNotTakenForAStore) {
  KeyStore(3).set("VOREL.a", KeyValue::number(1));
  const std::string copy = dir_.file("copy");
  std::filesystem::create_directories(copy + "/registry");
  bool killed = true;
  for (uint32_t call = 1; killed; call += 5) {
    killed = kill_at_call(call, [&] { KeyStore(3).back_up(copy + "/registry/cluster"); });
    ::setenv("QVX_STATE_DIR", copy.c_str(), 1);
    try {
      // Whatever opens as a store must hold the key. A refusal is allowed too, but only after a
      // kill and only as unreachable.
      EXPECT_EQ(KeyValue::number(1), KeyStore(3).read("VOREL.a")) << call;
    } catch (const KeyStoreError& error) {
      EXPECT_TRUE(killed && error.trouble() == KeyTrouble::unreachable) << error.what();
    }
    ::setenv("QVX_STATE_DIR", dir_.path().c_str(), 1);
    std::filesystem::remove_all(copy + "/registry/cluster");
  }
}

/// Who can't look for what was cut off must not take the rest for the whole.
TEST_F(KeyStoreCrashTest, WhoHasFewDescriptorsFindsNoHalfChange) {
  KeyStore(3).set("VOREL.a", KeyValue::number(1));
  // The journal says that the key goes, yet it is still in place. Finding it would mean that the
  // change was overlooked.
  const CutOffChange change(dir_, CutOffChange::removes, "VOREL/a");
  for (rlim_t few = 1; few < 12; ++few) {
    const auto finds_old_key = [&] {
      // dup() returns the lowest free number and keeps it taken. If that is 5 and few is 3, the
      // limit is 8, and at most 6 and 7 can still be opened.
      const rlim_t most = rlim_t(::dup(0)) + few;
      const rlimit limit{most, most};
      ::setrlimit(RLIMIT_NOFILE, &limit);
      try {
        return int(KeyStore(3).contains("VOREL.a"));
      } catch (const KeyStoreError&) {
        return 0;
      }
    };
    // An error counts as 0 like a missing key. The limit is set in a child, so it is gone with the
    // round.
    EXPECT_EQ(Child(finds_old_key).wait(), 0) << few;
  }
}

/// Another thread may have used up the descriptors, and give them back at once.
TEST_F(KeyStoreCutOffTest, AChangeIsNotLostForWantOfADescriptor) {
  SharedCounter process;
  for (uint32_t call = 4, calls = call; call <= calls && !HasFailure(); ++call) {
    cut_off_in_replacing(dir_);
    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    // Only the soft limit drops to 0; the hard one stays, so the usual limit can be put back at
    // the next call.
    const rlimit none{0, usual.rlim_max};
    const auto complete = [&] {
      *process = uint32_t(::getpid());
      try {
        KeyStore{3};
      } catch (const KeyStoreError&) {
      }
    };
    calls = act_at_calls(complete, [&](uint32_t now) {
      // prlimit() takes the pid 0 for the caller, which is what *process holds until the child has
      // stored its own, so the first three calls are left alone. After that a single call goes
      // without descriptors.
      if (now >= 4) ::prlimit(pid_t(*process), RLIMIT_NOFILE, now == call ? &none : &usual, nullptr);
    });
    EXPECT_NE(number_of_tree(KeyStore(3)), 0u) << call;
  }
}

/// They had one word for a replaced key, and the new one's inode.
TEST_F(KeyStoreCrashTest, JournalsOfEarlierReleasesAreCompleted) {
  for (const bool old_is_aside : {false, true}) {
    const CutOffChange change = cut_off_in_replacing(dir_);
    WireWriter journal;
    // One move with the byte 2 stands for the whole replacement, where add_move() needs two
    // entries with 1 and 0.
    journal.number<uint32_t>(1).number<uint32_t>(0).number<uint8_t>(2);
    for (const std::string text : {"VOREL/tree", "new-1"}) {
      journal.number<uint32_t>(uint32_t(text.size())).bytes(text);
    }
    write_file(change.work() + "/journal", journal.number<uint64_t>(12345).bytes());
    // The other point at which such a process can have died: the old tree is already aside, under
    // the new one's name with a tilde.
    if (old_is_aside) {
      std::filesystem::rename(dir_.file("registry/cluster/VOREL/tree"), change.work() + "/new-1~");
    }
    EXPECT_EQ(number_of_tree(KeyStore(3)), 2u) << old_is_aside;
    EXPECT_TRUE(nothing_is_left(dir_.path()));
  }
}

TEST_F(KeyStoreCrashTest, CutOffChangeThatCannotHappenAnyMoreIsForgotten) {
  KeyStore(3).set("VOREL.a", KeyValue::number(1));
  const CutOffChange change(dir_, CutOffChange::replaces, "VOREL/gone/b");  // its parent was removed since
  EXPECT_EQ(KeyValue::number(1), KeyStore(3).read("VOREL.a"));
  EXPECT_FALSE(std::filesystem::exists(change.work()));
}

/// With a system log of the test's own.
TEST_F(KeyStoreCrashTest, ADamagedJournalIsSetAsideAndToldOf) {
  const std::string log = dir_.file("log");
  // Non-blocking, so that asking for a message that didn't come fails at once instead of waiting.
  const UniqueFd server(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  std::strcpy(address.sun_path, log.c_str());
  ASSERT_EQ(0, ::bind(server.get(), reinterpret_cast<sockaddr*>(&address), sizeof address));
  host_paths.system_log = log.c_str();

  KeyStore(3).set("VOREL.a", KeyValue::number(1));
  const CutOffChange whole(dir_, CutOffChange::replaces, "VOREL/a");
  const auto size = std::filesystem::file_size(whole.work() + "/journal");
  const struct {
    const char* what;
    std::function<void(const std::string& journal)> damage;
  } damages[] = {
      {"empty", [](auto& journal) { std::filesystem::resize_file(journal, 0); }},
      {"cut off", [=](auto& journal) { std::filesystem::resize_file(journal, size - 1); }},
      {"zeros", [=](auto& journal) { write_file(journal, std::string(size, '\0')); }},
  };
  for (const auto& [what, damage] : damages) {
    const CutOffChange change(dir_, CutOffChange::replaces, "VOREL/a");
    // The key now exists only in the work folder, so dropping that folder along with its journal
    // would lose the value.
    std::filesystem::rename(dir_.file("registry/cluster/VOREL/a"), change.work() + "/old-0");
    damage(change.work() + "/journal");
    KeyStore(3).set("VOREL.b", KeyValue::number(1));
    EXPECT_TRUE(std::filesystem::is_empty(own_work_folder(dir_.path()))) << what;

    char text[1000] = "";
    EXPECT_GT(::recv(server.get(), text, sizeof text - 1, 0), 0) << what;
    EXPECT_LT(::recv(server.get(), nullptr, 0, 0), 0) << "told once";
    // The message must end with the path of the folder set aside, because the rest of the text
    // from here on is used as a path.
    const char* const place = std::strstr(text, dir_.path().c_str());
    ASSERT_TRUE(place) << text;
    // Puts the key back from where the message pointed, which both proves the folder is complete
    // and prepares the next round.
    std::filesystem::rename(std::string(place) + "/old-0", dir_.file("registry/cluster/VOREL/a"));
  }
  EXPECT_EQ(KeyValue::number(1), KeyStore(3).read("VOREL.a"));
}

TEST_F(KeyStoreCrashTest, OpenersGoOnWithWhatIsLeftOfALargeTree) {
  KeyStore{3};
  const std::string left = own_work_folder(dir_.path()) + "/1";
  // Without a journal, this is just something to delete.
  std::filesystem::create_directory(left);
  const UniqueFd folder(::open(left.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  for (int i = 0; i < 600'000; ++i) ASSERT_EQ(::mkdirat(folder.get(), std::to_string(i).c_str(), 0700), 0);
  using Clock = std::chrono::steady_clock;
  int openers = 0;
  // Each opening may delete a part and leave the rest to the next, so the loop ends once the
  // folder is gone.
  for (; std::filesystem::exists(left); ++openers) {
    const auto start = Clock::now();
    KeyStore{3};
    ASSERT_LT(Clock::now() - start, std::chrono::seconds(5)) << "nobody is held up for long";
  }
  EXPECT_GT(openers, 1) << "there was too little for this test";
  EXPECT_TRUE(nothing_is_left(dir_.path()));
}

TEST_F(KeyStoreCrashTest, ADiskThatIsReadOnlyAfterACrashIsReadAsItIs) {
  if (!enter_mount_namespace()) GTEST_SKIP() << "only root can mount";
  KeyStore(3).set("VOREL.a", KeyValue::number(1));
  const CutOffChange change(dir_, CutOffChange::removes, "VOREL/a");
  const char* const disk = dir_.path().c_str();
  ASSERT_EQ(::mount(disk, disk, nullptr, MS_BIND, nullptr), 0);
  // A bind mount takes MS_RDONLY only when it is mounted again, hence the second call.
  ASSERT_EQ(::mount(nullptr, disk, nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
  EXPECT_EQ(KeyValue::number(1), KeyStore(3).read("VOREL.a"));
  try {
    KeyStore(3).write("VOREL.a", {});
    ADD_FAILURE() << "it was written";
  } catch (const KeyStoreError& error) {
    EXPECT_EQ(EROFS, error.system_error());
  }
  ASSERT_EQ(::umount(disk), 0);
  // Writable again, the store completes the removal that it had to leave before.
  EXPECT_FALSE(KeyStore(3).contains("VOREL.a"));
}

TEST_F(KeyStoreCrashTest, WhatOthersCreatedInThePlaceOfACutOffKeyStays) {
  KeyStore(3).set("VOREL.a", KeyValue::number(1));
  const std::string folder = dir_.file("registry/cluster/VOREL/a");
  std::filesystem::rename(folder, dir_.file("old"));
  KeyStore(3).set("VOREL.a", KeyValue::number(2));
  const CutOffChange change(dir_, CutOffChange::replaces, "VOREL/a");
  // Now the old key is aside, the new one is waiting, and a key that somebody else made since is
  // in the place of both.
  std::filesystem::create_directory(change.work() + "/new-1");
  std::filesystem::rename(dir_.file("old"), change.work() + "/old-0");
  EXPECT_EQ(KeyValue::number(2), KeyStore(3).read("VOREL.a"));
  EXPECT_FALSE(std::filesystem::exists(change.work()));
}

/// Two writes replace both slots that a reader has just seen.
TEST_F(KeyStoreCutOffTest, AReaderFindsNoValueThatWasReplacedBeforeItCame) {
  const KeyStore store(3);
  for (uint32_t call = 1, calls = 1; call <= calls; ++call) {
    store.set("VOREL.a", KeyValue::text("replaced"));
    store.write("VOREL.a", value_of(1, 100'000));
    const auto read = [] {
      // Throws because act_at_calls() gives back a count of calls and not what was read.
      if (KeyStore(3).read("VOREL.a") == KeyValue::text("replaced")) throw std::runtime_error("an old value");
    };
    const auto write_twice = [&](uint32_t now) {
      if (now != call) return;
      // Runs in the middle of the read, at a later call in each round. The old value was already
      // overwritten before the reader started, so it must not come up whatever happens here.
      for (const uint32_t number : {2, 3}) store.write("VOREL.a", value_of(number, 100'000));
    };
    ASSERT_NO_THROW(calls = act_at_calls(read, write_twice)) << call;
  }
}

TEST_F(KeyStoreCrashTest, TwoWritersLeaveOneOfTheTwoValuesWhole) {
  constexpr size_t kSize = 100'000;
  const KeyStore store(3);
  store.set("VOREL.shared", value_of(1, kSize));
  const auto writer = [&](uint32_t number) {
    // The number is copied, as the parameter is gone by the time the child runs the inner
    // function; the store outlives both children.
    return [&, number] {
      for (int i = 0; i < 200; ++i) store.write("VOREL.shared", value_of(number, kSize));
      return 0;
    };
  };
  Child one(writer(1));
  Child two(writer(2));
  for (int i = 0; i < 2000; ++i) {
    const auto found = store.read("VOREL.shared");
    ASSERT_TRUE(found == value_of(1, kSize) || found == value_of(2, kSize));
  }
  EXPECT_EQ(0, one.wait());
  EXPECT_EQ(0, two.wait());
}

}  // namespace
}  // namespace qvx

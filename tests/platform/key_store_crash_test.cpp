#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/resource.h>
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
  KeyValue value = KeyValue::bytes(std::to_string(number) + ",");
  while (value.data.size() < size) value.data += value.data;
  return value;
}

KeyBatch batch(uint32_t number) {
  KeyBatch changes;
  changes.remove("VOREL.tree");
  changes.create("VOREL.tree", KeyValue::number(number));
  changes.create("VOREL.tree.leaf", KeyValue::number(number));
  changes.write("VOREL.a", KeyValue::number(number));
  changes.write("VOREL.b", KeyValue::number(number));
  return changes;
}

/// What batch() changes.
constexpr const char* kEys[] = {"VOREL.tree", "VOREL.tree.leaf", "VOREL.a", "VOREL.b"};

class KeyStoreCrashTest : public testing::Test {
 protected:
  KeyStoreCrashTest() { ::setenv("QVX_STATE_DIR", dir_.path().c_str(), 1); }

  /// Lets a process do step 1, 2, 3, … and kills it somewhere, again and again. `check` gets the number of
  /// the last step that reported success: what is found must be that step's or the next one's state.
  void kill_often(const std::function<void(uint32_t)>& step, const std::function<void(uint32_t)>& check) {
    SharedCounter done, begun;
    const auto go_on = [&](uint32_t steps) {
      for (; steps > 0; --steps) {
        step(*done + 1);
        ++*done;
      }
      return 0;
    };
    const auto start = std::chrono::steady_clock::now();
    ASSERT_EQ(0, Child([&] { return go_on(10); }).wait());
    const auto one_step = (std::chrono::steady_clock::now() - start) / 10;

    std::mt19937 random(7);
    for (int round = 0; round < 200 && !HasFailure(); ++round) {
      Child writer([&] {
        ++*begun;
        return go_on(uint32_t(-1));
      });
      while (*begun == uint32_t(round)) std::this_thread::yield();
      std::this_thread::sleep_for(one_step * (random() % 1000) / 250);
      writer.kill(SIGKILL);
      ASSERT_EQ(128 + SIGKILL, writer.wait());
      check(*done);
    }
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
    kill_at_call(1, [] {});
  } catch (const std::runtime_error& error) {
    GTEST_SKIP() << error.what();
  }
};

TEST_F(KeyStoreCrashTest, KilledWriterLeavesTheOldOrTheNewValue) {
  for (const size_t size : {size_t(100), size_t(200'000)}) {
    const KeyStore store(3);
    store.set("SYSTEM.css.node", value_of(0, size));
    kill_often([&](uint32_t number) { store.write("SYSTEM.css.node", value_of(number, size)); },
               [&](uint32_t done) {
                 const auto found = store.read("SYSTEM.css.node");
                 EXPECT_TRUE(found == value_of(done, size) || found == value_of(done + 1, size)) << done;
               });
  }
}

TEST_F(KeyStoreCrashTest, KilledBatchLeavesTheOldOrTheNewState) {
  for (const char* const key : kEys) KeyStore(3).set(key, KeyValue::number(0));

  kill_often([&](uint32_t number) { KeyStore(3).run(batch(number)); },
             [&](uint32_t done) {
               const KeyStore store(3);  // completes what was cut off
               const auto found = store.read("VOREL.a");
               EXPECT_TRUE(found == KeyValue::number(done) || found == KeyValue::number(done + 1)) << done;
               for (const char* const key : kEys) EXPECT_EQ(found, store.read(key)) << key;
               EXPECT_TRUE(nothing_is_left(dir_.path()));
             });
}

TEST_F(KeyStoreCutOffTest, BatchCutOffAtAnyPointLeavesTheOldOrTheNewState) {
  for (const char* const key : kEys) KeyStore(3).set(key, KeyValue::number(0));
  std::mt19937 random(7);
  uint32_t number = 0;
  for (uint32_t call = 1; !HasFailure(); ++call) {
    const bool killed = kill_at_call(call, [&] { KeyStore(3).run(batch(number + 1)); });
    // Whoever completes it may be killed as well.
    if (killed) kill_at_call(1 + random() % 100, [] { KeyStore{3}; });
    const KeyStore store(3);
    const auto found = store.read("VOREL.a");
    for (const char* const key : kEys) EXPECT_EQ(found, store.read(key)) << key << " " << call;
    EXPECT_TRUE(nothing_is_left(dir_.path()));
    EXPECT_TRUE(found == KeyValue::number(number) || found == KeyValue::number(number + 1)) << call;
    number = found->as_number().value_or(0);
    if (!killed) break;
  }
}

/// Each of a container's folders comes from its image until it's changed, and such a folder can't be moved.
TEST_F(KeyStoreCutOffTest, KeysOfAContainersImageAreReplacedWholeOrNotAtAll) {
  if (!enter_mount_namespace()) GTEST_SKIP() << "only root can mount";
  for (const char* const key : kEys) KeyStore(3).set(key, KeyValue::number(1));
  KeyStore(3).set("VOREL.tree.old.below", {});
  KeyStore(3).set("VOREL.gone.below", {});
  const TempDir changes(place_in_memory());
  const std::string merged = changes.file("merged");
  ::setenv("QVX_STATE_DIR", merged.c_str(), 1);
  bool killed = true;
  for (uint32_t call = 1; killed && !HasFailure(); call += 2) {
    for (const char* const name : {"upper", "work", "merged"}) {
      std::filesystem::create_directory(changes.file(name));
    }
    const std::string options = "redirect_dir=off,lowerdir=" + dir_.path() +
                                ",upperdir=" + changes.file("upper") + ",workdir=" + changes.file("work");
    ASSERT_EQ(::mount("image", merged.c_str(), "overlay", 0, options.c_str()), 0) << std::strerror(errno);
    killed = kill_at_call(call, [&] {
      KeyBatch changed = batch(2);
      changed.remove("VOREL.gone");
      KeyStore(3).run(changed);
    });
    if (killed) kill_at_call(call % 97, [] { KeyStore{3}; });
    {
      const KeyStore store(3);
      const auto found = store.read("VOREL.a");
      for (const char* const key : kEys) EXPECT_EQ(found, store.read(key)) << key << " " << call;
      const bool is_old = found == KeyValue::number(1);
      EXPECT_TRUE(killed || !is_old);
      EXPECT_EQ(is_old, store.contains("VOREL.tree.old.below")) << call;
      EXPECT_EQ(is_old, store.contains("VOREL.gone.below")) << call;
      EXPECT_EQ(is_old, store.contains("VOREL.gone")) << call;
      EXPECT_TRUE(nothing_is_left(merged)) << call;
    }
    ASSERT_EQ(::umount(merged.c_str()), 0);
    for (const char* const name : {"upper", "work"}) std::filesystem::remove_all(changes.file(name));
  }
}

TEST_F(KeyStoreCutOffTest, WhoComesWhileABatchIsCompletedFindsItWhole) {
  for (const char* const key : kEys) KeyStore(3).set(key, KeyValue::number(1));
  const auto has_journal = [&] {
    const std::filesystem::directory_iterator work(own_work_folder(dir_.path()));
    return std::any_of(work, {},
                       [](auto& entry) { return std::filesystem::exists(entry.path() / "journal"); });
  };
  const auto look = [] {
    const KeyStore store(3);
    const auto found = store.read("VOREL.a");
    for (const char* const key : kEys) EXPECT_EQ(found, store.read(key)) << key;
  };
  uint32_t cut_off = 120;
  for (uint32_t call = 1; call < 100; call += 4) {
    for (cut_off -= 20;; cut_off += 3) {
      KeyStore(3).run(batch(1));
      if (!kill_at_call(cut_off, [] { KeyStore(3).run(batch(2)); })) cut_off = 100;  // it was earlier
      if (has_journal()) break;
    }
    std::thread third;
    const auto come = [&](uint32_t now) {
      if (now != call) return;
      third = std::thread(look);
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    };
    act_at_calls([] { KeyStore{3}; }, come);
    if (third.joinable()) third.join();
  }
}

TEST_F(KeyStoreCrashTest, ABackupHoldsNoHalfBatch) {
  for (const char* const key : kEys) KeyStore(3).set(key, KeyValue::number(0));
  Child writer([] {
    for (uint32_t number = 1;; ++number) KeyStore(3).run(batch(number));
    return 0;
  });
  const TempDir copy(place_in_memory());
  std::filesystem::create_directory(copy.file("registry"));
  for (int i = 0; i < 100; ++i) {
    EXPECT_EQ(std::vector<std::string>(), KeyStore(3).back_up(copy.file("registry/cluster")));
    ::setenv("QVX_STATE_DIR", copy.path().c_str(), 1);
    const auto found = KeyStore(3).read("VOREL.a");
    for (const char* const key : kEys) EXPECT_EQ(found, KeyStore(3).read(key)) << key;
    ::setenv("QVX_STATE_DIR", dir_.path().c_str(), 1);
    std::filesystem::remove_all(copy.file("registry/cluster"));
  }
}

/// Whether the cluster's registry can't be backed up because of a change that isn't over.
bool backup_is_refused(const KeyStore& store, const std::string& copy) try {
  store.back_up(copy);
  return false;
} catch (const KeyStoreError& error) {
  return error.system_error() == EBUSY && !std::filesystem::exists(copy);
}

UniqueFd lock_folder(const std::string& path, int operation) {
  UniqueFd folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  return ::flock(folder.get(), operation | LOCK_NB) == 0 ? std::move(folder) : UniqueFd();
}

TEST_F(KeyStoreCrashTest, ABackupThatCannotHoldUpBatchesFails) {
  const KeyStore store(3);
  for (const char* const key : kEys) store.set(key, KeyValue::number(0));
  const UniqueFd kept = lock_folder(own_work_folder(dir_.path()), LOCK_SH);
  const Child writer([] {
    for (uint32_t number = 1;; ++number) KeyStore(3).run(batch(number));
    return 0;
  });
  EXPECT_TRUE(backup_is_refused(store, dir_.file("copy")));
}

TEST_F(KeyStoreCutOffTest, ABackupThatABatchOvertakesFails) {
  const KeyStore store(3);
  for (const char* const key : kEys) store.set(key, KeyValue::number(0));
  constexpr int kWhileItReads = 50;
  int calls_with_lock = 0;
  const auto overtake = [&](uint32_t) {
    if (calls_with_lock == kWhileItReads || lock_folder(own_work_folder(dir_.path()), LOCK_SH)) return;
    if (++calls_with_lock < kWhileItReads) return;
    EXPECT_EQ(Child([] { return KeyStore(3).run(batch(1)), 0; }).wait(), 0);
  };
  const auto back_up = [&] {
    if (!backup_is_refused(store, dir_.file("copy"))) throw std::runtime_error("half a batch was backed up");
  };
  EXPECT_NO_THROW(act_at_calls(back_up, overtake));
  EXPECT_EQ(calls_with_lock, kWhileItReads);
  EXPECT_FALSE(backup_is_refused(store, dir_.file("copy"))) << "the next one has nothing in its way";
}

/// An owner can make any number of them, and backups read them all.
TEST_F(KeyStoreCutOffTest, ADamagedValueIsNotReadAgainAndAgain) {
  KeyStore(3).set("VOREL.a", value_of(0, 100'000));
  std::filesystem::resize_file(dir_.file("registry/cluster/VOREL/a/.value"), 4096);
  const auto read = [] { EXPECT_THROW(KeyStore(3).read("VOREL.a"), KeyStoreError); };
  EXPECT_LT(act_at_calls(read, [](uint32_t) {}), 150u);
}

TEST_F(KeyStoreCutOffTest, WhatIsWrittenAfterACutOffBatchStays) {
  const KeyStore held(3);
  for (const char* const key : kEys) held.set(key, KeyValue::number(1));
  const KeyValue later = KeyValue::text("later");
  for (uint32_t call = 1; kill_at_call(call, [] { KeyStore(3).run(batch(2)); }); call += 3) {
    held.set("VOREL.tree", later);
    held.set("VOREL.a", later);
    const KeyStore next(3);
    ASSERT_EQ(later, next.read("VOREL.tree")) << call;
    ASSERT_EQ(later, next.read("VOREL.a")) << call;
  }
}

TEST_F(KeyStoreCutOffTest, ALockedKeyHoldsUpACutOffBatchOnly) {
  for (const char* const key : kEys) KeyStore(3).set(key, KeyValue::number(1));
  for (uint32_t call = 1; kill_at_call(call, [] { KeyStore(3).run(batch(2)); }); call += 5) {
    {
      const std::string path = dir_.file("registry/cluster/VOREL/b/.lock");
      const UniqueFd lock(::open(path.c_str(), O_WRONLY | O_CLOEXEC));
      ASSERT_EQ(::flock(lock.get(), LOCK_EX), 0);
      KeyStore(3).set("VOREL.other", KeyValue::number(call));
    }
    const KeyStore store(3);
    const auto found = store.read("VOREL.tree");
    for (const char* const key : kEys) ASSERT_EQ(found, store.read(key)) << key << " " << call;
    ASSERT_TRUE(nothing_is_left(dir_.path())) << call;
    store.run(batch(1));
  }
}

TEST_F(KeyStoreCutOffTest, HalfMadeStoresDoNotStandInTheWay) {
  bool killed = true;
  for (uint32_t call = 1; killed; call += 5) {
    killed = kill_at_call(call, [] { KeyStore{3}; });
    EXPECT_TRUE(KeyStore(0x30000).contains("SYSTEM.css")) << call;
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
      EXPECT_EQ(KeyValue::number(1), KeyStore(3).read("VOREL.a")) << call;
    } catch (const KeyStoreError& error) {
      EXPECT_TRUE(killed && error.trouble() == KeyTrouble::unreachable) << error.what();
    }
    ::setenv("QVX_STATE_DIR", dir_.path().c_str(), 1);
    std::filesystem::remove_all(copy + "/registry/cluster");
  }
}

/// What a killed process left that was going to remove one key and to create another.
class CutOffBatch {
 public:
  CutOffBatch(const TempDir& dir, const std::string& removed, const std::string& created)
      : work_(own_work_folder(dir.path()) + "/1") {
    std::filesystem::create_directories(work_ + "/new-1");
    WireWriter journal;
    journal.number<uint32_t>(2).number<uint32_t>(0);
    add_move(journal, true, removed, "old-0");
    add_move(journal, false, created, "new-1");
    write_file(work_ + "/journal", journal.bytes());
  }

  const std::string& work() const { return work_; }

 private:
  static void add_move(WireWriter& out, bool removes, const std::string& path, const std::string& aside) {
    out.number<uint8_t>(removes);
    for (const std::string& text : {path, aside}) out.number<uint32_t>(uint32_t(text.size())).bytes(text);
  }

  std::string work_;
};

TEST_F(KeyStoreCrashTest, ABackupFailsWhileABatchIsHalfDone) {
  KeyStore(3).set("VOREL.a", KeyValue::number(1));
  const KeyStore store(3);
  const CutOffBatch batch(dir_, "VOREL/a", "VOREL/b");
  UniqueFd at_work = lock_folder(batch.work(), LOCK_EX);
  EXPECT_TRUE(backup_is_refused(store, dir_.file("copy")));
  at_work.reset();
  EXPECT_FALSE(backup_is_refused(store, dir_.file("copy")));
}

/// Who can't look for what was cut off must not take the rest for the whole.
TEST_F(KeyStoreCrashTest, WhoHasFewDescriptorsFindsNoHalfBatch) {
  KeyStore(3).set("VOREL.a", KeyValue::number(1));
  const CutOffBatch batch(dir_, "VOREL/a", "VOREL/b");
  for (rlim_t few = 1; few < 12; ++few) {
    const auto finds_old_key = [&] {
      const rlim_t most = rlim_t(::dup(0)) + few;
      const rlimit limit{most, most};
      ::setrlimit(RLIMIT_NOFILE, &limit);
      try {
        return int(KeyStore(3).contains("VOREL.a"));
      } catch (const KeyStoreError&) {
        return 0;
      }
    };
    EXPECT_EQ(Child(finds_old_key).wait(), 0) << few;
  }
}

/// Another thread may have used up the descriptors, and give them back at once.
TEST_F(KeyStoreCutOffTest, ABatchWhoseValuesWereWrittenIsNotUndoneForWantOfADescriptor) {
  KeyStore(3).set("VOREL.a", KeyValue::number(1));
  SharedCounter process;
  for (uint32_t call = 4, calls = call; call <= calls; ++call) {
    const CutOffBatch batch(dir_, "VOREL/a", "VOREL/b");
    std::filesystem::rename(dir_.file("registry/cluster/VOREL/a"), batch.work() + "/old-0");
    std::filesystem::rename(batch.work() + "/new-1", dir_.file("registry/cluster/VOREL/b"));
    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    const rlimit none{0, usual.rlim_max};
    const auto complete = [&] {
      *process = uint32_t(::getpid());
      try {
        KeyStore{3};
      } catch (const KeyStoreError&) {
      }
    };
    calls = act_at_calls(complete, [&](uint32_t now) {
      if (now >= 4) ::prlimit(pid_t(*process), RLIMIT_NOFILE, now == call ? &none : &usual, nullptr);
    });
    ASSERT_FALSE(KeyStore(3).contains("VOREL.a")) << call;
    std::filesystem::remove_all(dir_.file("registry/cluster/VOREL/b"));
    KeyStore(3).set("VOREL.a", KeyValue::number(1));
  }
}

TEST_F(KeyStoreCrashTest, CutOffBatchThatCannotHappenAnyMoreIsUndone) {
  KeyStore(3).set("VOREL.a", KeyValue::number(1));
  const CutOffBatch batch(dir_, "VOREL/a", "VOREL/gone/b");  // its parent was removed after the crash
  EXPECT_EQ(KeyValue::number(1), KeyStore(3).read("VOREL.a"));
  EXPECT_FALSE(std::filesystem::exists(batch.work()));
}

TEST_F(KeyStoreCrashTest, ADiskThatIsReadOnlyAfterACrashIsReadAsItIs) {
  if (!enter_mount_namespace()) GTEST_SKIP() << "only root can mount";
  KeyStore(3).set("VOREL.a", KeyValue::number(1));
  const CutOffBatch batch(dir_, "VOREL/a", "VOREL/b");
  const char* const disk = dir_.path().c_str();
  ASSERT_EQ(::mount(disk, disk, nullptr, MS_BIND, nullptr), 0);
  ASSERT_EQ(::mount(nullptr, disk, nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr), 0);
  EXPECT_EQ(KeyValue::number(1), KeyStore(3).read("VOREL.a"));
  try {
    KeyStore(3).write("VOREL.a", {});
    ADD_FAILURE() << "it was written";
  } catch (const KeyStoreError& error) {
    EXPECT_EQ(EROFS, error.system_error());
  }
  ASSERT_EQ(::umount(disk), 0);
  EXPECT_FALSE(KeyStore(3).contains("VOREL.a"));
}

TEST_F(KeyStoreCrashTest, WhatOthersCreatedInThePlaceOfACutOffKeyStays) {
  KeyStore(3).set("VOREL.a", KeyValue::number(1));
  const std::string folder = dir_.file("registry/cluster/VOREL/a");
  std::filesystem::rename(folder, dir_.file("old"));
  KeyStore(3).set("VOREL.a", KeyValue::number(2));
  const CutOffBatch batch(dir_, "VOREL/a", "VOREL/a");
  std::filesystem::rename(dir_.file("old"), batch.work() + "/old-0");
  EXPECT_EQ(KeyValue::number(2), KeyStore(3).read("VOREL.a"));
  EXPECT_FALSE(std::filesystem::exists(batch.work()));
}

TEST_F(KeyStoreCrashTest, TwoWritersLeaveOneOfTheTwoValuesWhole) {
  constexpr size_t kSize = 100'000;
  const KeyStore store(3);
  store.set("VOREL.shared", value_of(1, kSize));
  const auto writer = [&](uint32_t number) {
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

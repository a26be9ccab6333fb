#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <random>
#include <thread>

#include "platform/key_store.h"
#include "platform/wire.h"
#include "support/child.h"
#include "support/temp_dir.h"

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

/// Starts with the number, so that a torn value shows.
KeyValue value_of(uint32_t number, size_t size) {
  KeyValue value{KeyType::bytes, {}};
  while (value.data.size() < size) value.data += std::to_string(number) + ",";
  return value;
}

class KeyStoreCrashTest : public testing::Test {
 protected:
  KeyStoreCrashTest() { ::setenv("QVX_STATE_DIR", dir_.path().c_str(), 1); }

  /// Lets a process do step 1, 2, 3, … and kills it somewhere, again and again. `check` gets the number of
  /// the last step that reported success: what is found must be that step's or the next one's state.
  void kill_often(const std::function<void(uint32_t)>& step, const std::function<void(uint32_t)>& check) {
    SharedCounter done;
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
      Child writer([&] { return go_on(uint32_t(-1)); });
      std::this_thread::sleep_for(one_step * (random() % 1000) / 250);
      writer.kill(SIGKILL);
      ASSERT_EQ(128 + SIGKILL, writer.wait());
      check(*done);
    }
    EXPECT_GT(*done, 10u) << "no step ever ended";
  }

  TempDir dir_;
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
  const auto batch = [](uint32_t number) {
    KeyBatch changes;
    changes.remove("VOREL.tree");
    changes.create("VOREL.tree", KeyValue::number(number));
    changes.create("VOREL.tree.leaf", KeyValue::number(number));
    changes.write("VOREL.a", KeyValue::number(number));
    changes.write("VOREL.b", KeyValue::number(number));
    return changes;
  };
  const char* const keys[] = {"VOREL.tree", "VOREL.tree.leaf", "VOREL.a", "VOREL.b"};
  for (const char* const key : keys) KeyStore(3).set(key, KeyValue::number(0));

  kill_often([&](uint32_t number) { KeyStore(3).run(batch(number)); },
             [&](uint32_t done) {
               const KeyStore store(3);  // completes what was cut off
               const auto found = store.read("VOREL.a");
               EXPECT_TRUE(found == KeyValue::number(done) || found == KeyValue::number(done + 1)) << done;
               for (const char* const key : keys) EXPECT_EQ(found, store.read(key)) << key;
               EXPECT_TRUE(std::filesystem::is_empty(dir_.file("registry/cluster/.work")));
             });
}

TEST_F(KeyStoreCrashTest, CutOffBatchThatCannotHappenAnyMoreIsUndone) {
  KeyStore(3).set("VOREL.a", KeyValue::number(1));
  const std::string work = dir_.file("registry/cluster/.work/1");
  std::filesystem::create_directories(work + "/new-1");
  const auto text = [](WireWriter& out, const std::string& value) {
    out.number<uint32_t>(uint32_t(value.size())).bytes(value);
  };
  WireWriter journal;
  journal.number<uint32_t>(2).number<uint32_t>(0);
  journal.number<uint8_t>(true);
  text(journal, "VOREL/a");
  text(journal, "old-0");
  journal.number<uint8_t>(false);
  text(journal, "VOREL/gone/b");  // its parent was removed after the crash
  text(journal, "new-1");
  write_file(work + "/journal", journal.bytes());

  EXPECT_EQ(KeyValue::number(1), KeyStore(3).read("VOREL.a"));
  EXPECT_FALSE(std::filesystem::exists(work));
}

TEST_F(KeyStoreCrashTest, TwoWritersLeaveOneOfTheTwoValuesWhole) {
  constexpr size_t size = 100'000;
  const KeyStore store(3);
  store.set("VOREL.shared", value_of(1, size));
  const auto writer = [&](uint32_t number) {
    return [&, number] {
      for (int i = 0; i < 200; ++i) store.write("VOREL.shared", value_of(number, size));
      return 0;
    };
  };
  Child one(writer(1));
  Child two(writer(2));
  for (int i = 0; i < 2000; ++i) {
    const auto found = store.read("VOREL.shared");
    ASSERT_TRUE(found == value_of(1, size) || found == value_of(2, size));
  }
  EXPECT_EQ(0, one.wait());
  EXPECT_EQ(0, two.wait());
}

}  // namespace
}  // namespace qvx

/*
 * Exercises a table of numbered slots, each holding a pointer and a lock. clsgInit and clsgTerm
 * count references, and the contents last from the first to the last. Several tests let other
 * threads compete for a slot's lock or wait while the table ends. The last test gives each thread
 * a table of its own by a process attribute, which can't be set back for the rest of the process.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <list>
#include <thread>
#include <vector>

#include "qvx/clsg.h"
#include "qvx/scls_attribute.h"
#include "support/waiter.h"

namespace {

TEST(SlotTable, LivesFromTheFirstReferenceToTheLast) {
  int state = 0;
  // Without a table, set returns null and lock returns 0; neither creates one.
  EXPECT_EQ(clsgSet(20, &state), nullptr);
  EXPECT_EQ(clsgLock(20), 0);
  clsgInit();
  EXPECT_EQ(clsgGet(20), nullptr);
  EXPECT_NE(clsgSet(20, &state), nullptr);
  // Two references and one clsgTerm leave one, so the value has to survive.
  clsgInit();
  clsgTerm();
  EXPECT_EQ(clsgGet(20), &state);
  clsgTerm();
  EXPECT_EQ(clsgGet(20), nullptr);
  clsgTerm();  // one too many changes nothing
  clsgInit();
  EXPECT_EQ(clsgGet(20), nullptr);
  EXPECT_EQ(clsgGet(25), nullptr);
  EXPECT_EQ(clsgLock(-1), 0);
  clsgTerm();
}

TEST(SlotTable, OneSlotsLockDoesNotHoldAnother) {
  clsgInit();
  ASSERT_EQ(clsgLock(6), 1);
  ASSERT_EQ(clsgLock(7), 1);
  std::atomic<bool> taken{false};
  {
    // The waiter wants slot 6, which this thread holds together with slot 7. Giving back 6 alone
    // must let it through. Reading taken after the block relies on the waiter having ended with
    // it.
    const qvx::Waiter other([&] {
      EXPECT_EQ(clsgLock(6), 1);
      taken = true;
      clsgUnlock(6);
    });
    EXPECT_FALSE(taken);
    EXPECT_EQ(clsgUnlock(6), 1);
  }
  EXPECT_TRUE(taken);
  clsgTerm();
}

TEST(SlotTable, EndOfTheTableFreesItsWaiters) {
  clsgInit();
  ASSERT_EQ(clsgLock(6), 1);
  {
    std::list<qvx::Waiter> waiters;
    // The waiters get 0 and not the lock, because the last reference goes while they wait.
    for (int i = 0; i < 3; ++i) waiters.emplace_back([] { EXPECT_EQ(clsgLock(6), 0); });
    clsgTerm();
  }
  clsgInit();
  EXPECT_EQ(clsgLock(6), 1) << "a new table begins with free locks";
  clsgTerm();
}

TEST(SlotTable, EightThreadsMakeOneSingleton) {
  // A plain int is enough, since it changes only under the lock of slot 9.
  static int made;
  static std::atomic<int> users;
  const auto use = [] {
    clsgInit();
    ASSERT_EQ(clsgLock(9), 1);
    if (!clsgGet(9)) {
      ++made;
      clsgSet(9, new int(made));
    }
    ++users;
    clsgUnlock(9);
    EXPECT_EQ(*static_cast<int*>(clsgGet(9)), 1);
    clsgTerm();
  };
  // Holds a reference across all threads. Without it the table could end between two of them, and
  // a second value would be made.
  clsgInit();
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) threads.emplace_back(use);
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(made, 1);
  EXPECT_EQ(users, 8);
  // The table does not free its values, so this comes before the last reference goes.
  delete static_cast<int*>(clsgGet(9));
  clsgTerm();
}

TEST(ProcessAttributes, GiveEachThreadItsOwnTableAndThenStayFixed) {
  sclsProcessSetAttr(1, 1);
  int state = 0;
  clsgInit();
  clsgSet(20, &state);
  std::thread([] {
    EXPECT_EQ(clsgGet(20), nullptr);
    clsgInit();
    EXPECT_EQ(clsgGet(20), nullptr);
    clsgTerm();
  }).join();
  EXPECT_EQ(clsgGet(20), &state);
  clsgTerm();

  // Setting the same value again is allowed. Another value, a null result pointer and attribute 2
  // each end the process.
  sclsProcessSetAttr(1, 1);
  EXPECT_DEATH(sclsProcessSetAttr(1, 0), "");
  EXPECT_DEATH(sclsProcessGetAttr(1, nullptr), "");
  EXPECT_DEATH(sclsProcessSetAttr(2, 0), "");
}

}  // namespace

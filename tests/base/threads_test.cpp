/*
 * Covers thread numbers with the wrappers for threads, mutexes and conditions, then an exclusive
 * lock that knows its owner, and a condition that records who woke it. The thread wrappers need
 * the table from clsgInit and the context kept with it, and panic once that is gone. The lock
 * tests follow one pattern: take the lock, let Waiter threads queue inside a block, release or
 * destroy the lock, and look at the results after the block.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <list>
#include <string>
#include <thread>

#include "qvx/cls_thr.h"
#include "qvx/clsg.h"
#include "qvx/clst.h"
#include "support/waiter.h"

namespace qvx {
namespace {

TEST(Threads, EachHasItsOwnNumber) {
  clsgInit();
  void* const context = cls_thrInitctx();
  EXPECT_EQ(cls_thrInitctx(), context);
  // A thread has number 0 until it asks for one. The first to ask gets 1, and the spawned thread
  // below gets 2.
  EXPECT_EQ(cls_thrGetKey(), 0u);
  EXPECT_EQ(cls_thrSetKey(), 1u);
  cls_thrid id;
  cls_thrhandle handle;
  const auto body = [](void* seen) -> void* {
    cls_thrid own;
    static_cast<std::atomic<uint32_t>*>(seen)[0] = cls_thrGetid(&own)->thread;
    static_cast<std::atomic<uint32_t>*>(seen)[1] = cls_thrSetKey();
    return nullptr;
  };
  std::atomic<uint32_t> seen[2]{};
  ASSERT_EQ(cls_thrSpawn(body, seen, &id, &handle), 0);
  // The join comes first so that both values of the thread are written before they are compared.
  EXPECT_EQ(cls_thrJoin(&handle), 0);
  EXPECT_EQ(seen[0], id.thread);
  EXPECT_EQ(seen[1], 2u);
  EXPECT_EQ(cls_thrThreadIsCurrent(&id), 0);
  EXPECT_EQ(cls_thrGetKey(), 1u);

  pthread_mutex_t mutex;
  pthread_cond_t condition;
  cls_thrMxinit(&mutex);
  cls_thrCvtinit(&condition);
  cls_thrMxlock(&mutex);
  // Nobody signals the condition, so the wait runs out and returns 2. The mutex has to be held for
  // it.
  EXPECT_EQ(cls_thrCvttimewait(&condition, &mutex, 1), 2);
  cls_thrMxunlock(&mutex);
  EXPECT_DEATH(cls_thrJoin(nullptr), "tHnd");
  clsgTerm();
  // Even a plain mutex call needs the context, which ended with the table.
  EXPECT_DEATH(cls_thrMxlock(&mutex), "ctx");

  clsgInit();
  cls_thrInitctx();
  EXPECT_EQ(cls_thrGetKey(), 0u) << "the number of an earlier context";
  clsgTerm();
}

TEST(ExclusiveLock, KnowsItsOwner) {
  int context = 0;
  clstXLock* lock;
  ASSERT_EQ(clstXLockInit(&context, &lock), 0);
  ASSERT_EQ(clstXLockGet(lock), 0);
  // The lock is not recursive: a second get by its owner is refused at once and does not wait for
  // itself.
  EXPECT_EQ(clstXLockGet(lock), CLST_OWNER);
  // The refusal leaves the owner unchanged, as the release by this thread afterwards shows.
  std::thread([&] { EXPECT_EQ(clstXLockRelease(lock, 0), CLST_NOT_OWNER); }).join();
  EXPECT_EQ(clstXLockRelease(lock, 0), 0);
  EXPECT_EQ(clstXLockDestroy(lock), 0);
  // A destroyed lock still answers with a status.
  EXPECT_EQ(clstXLockGet(lock), CLST_BAD_ARGUMENT);
}

TEST(ExclusiveLock, LastComeIsServedFirst) {
  int context = 0;
  clstXLock* lock;
  ASSERT_EQ(clstXLockInit(&context, &lock), 0);
  ASSERT_EQ(clstXLockGet(lock), 0);
  std::string order;
  {
    std::list<Waiter> waiters;
    for (const char name : {'a', 'b', 'c'}) {
      waiters.emplace_back([&, name] {
        EXPECT_EQ(clstXLockGet(lock), 0);
        // Needs no protection of its own, because each thread appends while it holds the lock.
        order += name;
        EXPECT_EQ(clstXLockRelease(lock, 0), 0);
      });
    }
    // Starts the chain: c queued last and goes first, and its own release lets b in, then a.
    EXPECT_EQ(clstXLockRelease(lock, 0), 0);
  }
  EXPECT_EQ(order, "cba");
  EXPECT_EQ(clstXLockDestroy(lock), 0);
}

TEST(ExclusiveLock, AForcedReleaseAndTheEndSendAllWaitersAway) {
  // Both ways must send the waiters off with CLST_BAD_ARGUMENT and leave a lock that can't be
  // released. After the forced release it still has to be destroyed; after a destroy, a second one
  // is refused.
  for (const bool is_released : {true, false}) {
    int context = 0;
    clstXLock* lock;
    ASSERT_EQ(clstXLockInit(&context, &lock), 0);
    ASSERT_EQ(clstXLockGet(lock), 0);
    {
      std::list<Waiter> waiters;
      for (int i = 0; i < 3; ++i) {
        waiters.emplace_back([&] { EXPECT_EQ(clstXLockGet(lock), CLST_BAD_ARGUMENT); });
      }
      EXPECT_EQ(is_released ? clstXLockRelease(lock, 1) : clstXLockDestroy(lock), 0);
    }
    EXPECT_EQ(clstXLockRelease(lock, 0), CLST_BAD_ARGUMENT);
    EXPECT_EQ(clstXLockDestroy(lock), is_released ? 0 : CLST_BAD_ARGUMENT);
  }
}

TEST(WakingCondition, RemembersWhoWokeTheOthers) {
  clsucv condition{PTHREAD_COND_INITIALIZER, 0};
  pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
  ::pthread_mutex_lock(&mutex);
  EXPECT_EQ(clsucvwait(nullptr, &condition, &mutex), 0) << "also when nobody wakes it";
  // Without a wake-up the timed wait returns -1, which tells it from the 0 of a wait that was
  // woken.
  EXPECT_EQ(clsucvtimewait(nullptr, &condition, &mutex, 1), -1);
  ::pthread_mutex_unlock(&mutex);
  {
    const Waiter waiter([&] {
      ::pthread_mutex_lock(&mutex);
      EXPECT_EQ(clsucvtimewait(nullptr, &condition, &mutex, 60'000), 0);
      ::pthread_mutex_unlock(&mutex);
    });
    ::pthread_mutex_lock(&mutex);
    EXPECT_EQ(clsucvbroadcast(nullptr, &condition), 0);
    // The waker can be read here because this thread still holds the mutex: the waiter can't
    // return from its wait before the unlock. Once it has gone on, the field is 0 again.
    EXPECT_EQ(condition.waker, uint32_t(thread_id()));
    ::pthread_mutex_unlock(&mutex);
  }
  EXPECT_EQ(condition.waker, 0u);
}

}  // namespace
}  // namespace qvx

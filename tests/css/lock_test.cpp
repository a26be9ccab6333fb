#include <gtest/gtest.h>
#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <fstream>
#include <map>
#include <thread>

#include "css/scripted_peer.h"
#include "platform/thread_id.h"
#include "qvx/clssgs.h"
#include "qvx/clssls.h"
#include "qvx/clsss_config.h"
#include "support/child.h"
#include "support/waiter.h"

namespace qvx::css {
namespace {

constexpr uint32_t kFailed = CLSSRET_FAILURE, kComm = CLSSRET_COMM;

std::string event(uint32_t number) { return Bytes::reply(2, 60).u32(56, number); }

/// Grants each lock to one member after the other, and refuses those who only try.
class LockDaemon : public ScriptedPeer {
 public:
  LockDaemon() {
    const Answer let_in = first_answers()[6], let_go = first_answers()[7];
    answer(6, [=, this](const Sent& join) {
      const std::lock_guard lock(mutex_);
      auto& members = members_[join.bytes.substr(68, 256)];
      if (!members.empty() && join.bytes[60] & 0x10)
        return std::vector<std::string>{Bytes::reply(6, 56, -10)};
      members.push_back(join.link);
      std::vector<std::string> answers = let_in(join);
      answers.push_back(event(members.size() == 1 ? 1 : 2));
      return answers;
    });
    answer(7, [=, this](const Sent& exit) {
      const std::lock_guard lock(mutex_);
      for (auto& [name, members] : members_) {
        const bool was_first = !members.empty() && members.front() == exit.link;
        std::erase(members, exit.link);
        if (was_first && !members.empty()) say(members.front(), event(1));
      }
      return let_go(exit);
    });
  }

  size_t members(const std::string& name) {
    const std::lock_guard lock(mutex_);
    return members_[name + std::string(256 - name.size(), '\0')].size();
  }

 private:
  std::mutex mutex_;
  std::map<std::string, std::vector<size_t>> members_;
};

TEST(Lock, GoesFromOneClientToTheNext) {
  LockDaemon daemon;
  const TestContext first, second;
  EXPECT_EQ(clsslsmutexlock(nullptr, first, "a"), 0u);
  EXPECT_EQ(clsslstrylock(nullptr, second, "a", CLSSLS_SHARED), kFailed);
  EXPECT_EQ(clsslsunlock(nullptr, second, "a"), uint32_t(CLSSRET_9));
  EXPECT_EQ(clsslsunlock(nullptr, first, nullptr), uint32_t(CLSSRET_BADARG));
  {
    const Waiter waiter([&] {
      EXPECT_EQ(clsslsshrlock(nullptr, second, "a"), 0u);
      EXPECT_EQ(clsslsunlock(nullptr, second, "a"), 0u);
    });
    EXPECT_EQ(daemon.members("a"), 2u);
    EXPECT_EQ(clsslsunlock(nullptr, first, "a"), 0u);
  }
  EXPECT_EQ(daemon.members("a"), 0u);
  EXPECT_EQ(clsslstrylock(nullptr, second, "a", CLSSLS_EXCLUSIVE), 0u);
  std::jthread([&] { EXPECT_EQ(clsslsunlock(nullptr, second, "a"), uint32_t(CLSSRET_9)); }).join();
}

/// The daemon would have it wait behind somebody who waits for this very thread.
TEST(Lock, IsCountedForAThreadThatSharesItAgain) {
  LockDaemon daemon;
  const TestContext context, other;
  EXPECT_EQ(clsslsshrlock(nullptr, context, "a"), 0u);
  const Waiter waiter([&] { EXPECT_EQ(clsslsmutexlock(nullptr, other, "a"), 0u); });
  EXPECT_EQ(clsslsshrlock(nullptr, context, "a"), 0u);
  EXPECT_EQ(clsslstrylock(nullptr, context, "a", CLSSLS_SHARED), 0u);
  EXPECT_EQ(clsslstrylock(nullptr, context, "a", CLSSLS_EXCLUSIVE), kFailed);
  std::jthread([&] {
    EXPECT_EQ(clsslstrylock(nullptr, context, "a", CLSSLS_SHARED), kFailed);
    EXPECT_EQ(clsslsunlock(nullptr, context, "a"), uint32_t(CLSSRET_9));
  }).join();
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(daemon.members("a"), 2u);
    EXPECT_EQ(clsslsunlock(nullptr, context, "a"), 0u);
  }
  EXPECT_EQ(daemon.members("a"), 1u);
  EXPECT_EQ(clsslsunlock(nullptr, context, "a"), uint32_t(CLSSRET_9));
}

/// The kernel uses the numbers of threads again.
TEST(Lock, IsNotThatOfALaterThreadWithItsOwnersNumber) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can choose the numbers of threads";
  const auto use_number_twice = [] {
    const LockDaemon daemon;
    const TestContext context;
    pid_t number = 0;
    std::jthread([&] {
      number = thread_id();
      EXPECT_EQ(clsslsmutexlock(nullptr, context, "a"), 0u);
    }).join();
    std::ofstream("/proc/sys/kernel/ns_last_pid") << number - 1;
    std::jthread([&] {
      EXPECT_EQ(thread_id(), number);
      EXPECT_EQ(clsslsunlock(nullptr, context, "a"), uint32_t(CLSSRET_9));
    }).join();
    return int(testing::Test::HasFailure());
  };
  // Its children have numbers of their own, and it can have no further threads.
  Child parent([&] { return ::unshare(CLONE_NEWPID) == 0 ? Child(use_number_twice).wait() : 1; });
  EXPECT_EQ(parent.wait(), 0);
}

TEST(Lock, EndsWithTheDaemonHoweverOftenItIsHeld) {
  LockDaemon daemon;
  const TestContext context;
  for (int i = 0; i < 2; ++i) EXPECT_EQ(clsslsshrlock(nullptr, context, "a"), 0u);
  daemon.hang_up(1);
  daemon.set_running(false);
  EXPECT_NE(clsslsshrlock(nullptr, context, "a"), 0u);
  for (const uint32_t code : {kComm, kComm, uint32_t(CLSSRET_9)})
    EXPECT_EQ(clsslsunlock(nullptr, context, "a"), code);
}

TEST(Lock, EndsWithItsContextHeldOrNot) {
  LockDaemon daemon;
  TestContext holder, waiter;
  clsssctx* const waiting = waiter;
  EXPECT_EQ(clsslsmutexlock(nullptr, holder, "a"), 0u);
  {
    const Waiter thread([&] { EXPECT_EQ(clsslsmutexlock(nullptr, waiting, "a"), kComm); });
    waiter.end();
  }
  EXPECT_EQ(daemon.members("a"), 1u);
  holder.end();
  EXPECT_EQ(daemon.members("a"), 0u);
}

/// The daemon grants it before it reads that the context ends.
TEST(Lock, IsNotHadWhenItIsGrantedAsItsContextEnds) {
  ScriptedPeer daemon;
  daemon.answer(7, [](const auto&) { return std::vector<std::string>{event(1), Bytes::reply(7, 56)}; });
  TestContext context;
  clsssctx* const waiting = context;
  const Waiter thread([&] { EXPECT_EQ(clsslsmutexlock(nullptr, waiting, "a"), kComm); });
  context.end();
}

/// Then the connection is cut, so the daemon gives back what it may still grant.
TEST(Lock, WaitsForASilentDaemonUntilTheLastContextEnds) {
  LockDaemon daemon;
  surroundings.patience = 1;
  const auto silence = [](const auto&) { return std::vector<std::string>(); };
  daemon.answer(7, silence);
  TestContext context;
  clsssctx* const handle = context;
  EXPECT_EQ(clsslsmutexlock(nullptr, handle, "a"), 0u);
  const Waiter unlocking([&] {
    EXPECT_EQ(clsslsmutexlock(nullptr, handle, "b"), 0u);
    EXPECT_EQ(clsslsunlock(nullptr, handle, "b"), kComm);
  });
  daemon.answer(6, silence);
  const Waiter locking([&] { EXPECT_EQ(clsslsmutexlock(nullptr, handle, "c"), kComm); });
  const Waiter joining([&] {
    clssgsgrp* group = nullptr;
    uint32_t member = CLSSGS_ANY_MEMBER, size = 0;
    EXPECT_EQ(clssgsreg(nullptr, handle, &group, "d", &member, nullptr, 0, nullptr, 0, &size, 0), kComm);
  });
  context.end();
}

/// Nobody else would give back what the daemon grants when it listens again.
TEST(Lock, IsLeftWhenItIsGrantedAfterTheOneWhoTriedHasGone) {
  ScriptedPeer daemon;
  surroundings.patience = 20;
  daemon.answer(6, [](const auto&) { return std::vector<std::string>(); });
  const TestContext context;
  const auto try_lock = [&] { return clsslstrylock(nullptr, context, "a", CLSSLS_EXCLUSIVE); };
  for (int i = 0; i < 3; ++i) EXPECT_EQ(try_lock(), uint32_t(CLSSRET_NOMSG));
  EXPECT_EQ(daemon.sent(6).size(), 1u);  // a silent daemon isn't asked again and again

  daemon.say(1, Bytes::reply(6, 540).u32(56, 3).u32(60, 9));
  while (daemon.sent(7).empty()) std::this_thread::yield();
  EXPECT_EQ(daemon.sent(7)[0],
            std::string(Bytes::request(7, 80).u32(56, 3).u32(60, 9).u32(64, 0x10000).u16(68, 80).u16(70, 2)));
}

/// It answers each time: the limit is for a silent one.
TEST(Lock, IsTriedUntilTheDaemonIsActive) {
  ScriptedPeer daemon;
  surroundings.patience = 400;
  surroundings.sleep = [](uint32_t) { std::this_thread::sleep_for(std::chrono::milliseconds(50)); };
  const auto let_in = ScriptedPeer::first_answers()[6];
  int answers = 0;
  daemon.answer(6, [&](const ScriptedPeer::Sent& join) {
    if (++answers % 10 != 0) return std::vector<std::string>{Bytes::reply(6, 56, -17)};
    std::vector<std::string> granted = let_in(join);
    granted.push_back(event(1));
    return granted;
  });
  const TestContext context;
  EXPECT_EQ(clsslstrylock(nullptr, context, "a", CLSSLS_EXCLUSIVE), 0u);
  clsssConfigLock(context, CLSSS_LOCK_EXCLUSIVE | CLSSS_LOCK_TRY);
  EXPECT_EQ(answers, 20);
}

/// Somebody has to wait for the daemon's late answer, but not who tries.
TEST(Lock, IsTriedInTimeWithoutMemoryForThreads) {
  ScriptedPeer daemon;
  surroundings.patience = 20;
  daemon.answer(6, [](const auto&) { return std::vector<std::string>(); });
  const TestContext context;
  const auto try_lock = [&] { return clsslstrylock(nullptr, context, "a", CLSSLS_EXCLUSIVE); };
  EXPECT_EQ(try_lock(), uint32_t(CLSSRET_NOMSG));
  daemon.say(1, Bytes::reply(6, 56, -10));  // so the thread that waited for this has ended
  pthread_attr_t usual, greedy;
  ASSERT_EQ(::pthread_getattr_default_np(&usual), 0);
  ASSERT_EQ(::pthread_getattr_default_np(&greedy), 0);
  ASSERT_EQ(::pthread_attr_setstacksize(&greedy, size_t{1} << 47), 0);  // more than there are addresses
  ASSERT_EQ(::pthread_setattr_default_np(&greedy), 0);
  while (daemon.sent(6).size() < 2) EXPECT_EQ(try_lock(), uint32_t(CLSSRET_NOMSG));
  ASSERT_EQ(::pthread_setattr_default_np(&usual), 0);
}

TEST(Lock, RefusesWrongArgumentsBeforeItAsks) {
  ScriptedPeer daemon;
  const TestContext context;
  const auto try_mode = [&](uint32_t mode) { return clsslstrylock(nullptr, context, "a", mode); };
  for (const uint32_t mode : {0, 3, 9}) EXPECT_EQ(try_mode(mode), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(clsslsshrlock(nullptr, context, nullptr), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(clsslsshrlock(nullptr, nullptr, "a"), uint32_t(CLSSRET_BADARG));
  EXPECT_EQ(clsslsshrlock(nullptr, context, std::string(256, 'a').c_str()), uint32_t(CLSSRET_NAMELEN));
  EXPECT_EQ(daemon.links(), 1u);
}

TEST(Lock, NeedsTheDaemon) {
  ScriptedPeer daemon;
  daemon.set_running(false);
  const TestContext context(CLSSS_MAY_CONNECT);
  EXPECT_EQ(clsslsshrlock(nullptr, context, "a"), uint32_t(CLSSRET_11));
  EXPECT_EQ(clsslsunlock(nullptr, context, "a"), uint32_t(CLSSRET_11));
}

TEST(Lock, UnderstandsWhyItIsRefused) {
  struct Case {
    int32_t status;
    uint32_t code, code_of_try;
    std::vector<uint32_t> pauses;  ///< in which the daemon changes its mind
  };
  const Case cases[] = {
      {-17, 0, 0, {1000, 1000}},   {-16, CLSSRET_SHUTDOWN, CLSSRET_SHUTDOWN, {}},
      {-15, 0, kFailed, {250}},    {-12, CLSSRET_BUSY, CLSSRET_BUSY, {}},
      {-10, kFailed, kFailed, {}}, {-1, kFailed, kFailed, {}},
  };
  for (const Case& expected : cases) {
    ScriptedPeer daemon;
    const auto let_in = ScriptedPeer::first_answers()[6];
    int refusals = 0;
    daemon.answer(6, [&](const ScriptedPeer::Sent& join) {
      if (refusals++ % 2 == 0) return std::vector<std::string>{Bytes::reply(6, 56, expected.status)};
      std::vector<std::string> answers = let_in(join);
      answers.push_back(event(1));
      return answers;
    });
    const TestContext context;
    EXPECT_EQ(clsslsmutexlock(nullptr, context, "a"), expected.code) << expected.status;
    refusals = 0;
    EXPECT_EQ(clsslstrylock(nullptr, context, "a", CLSSLS_EXCLUSIVE), expected.code_of_try)
        << expected.status;
    EXPECT_EQ(daemon.slept(), expected.pauses);
  }
}

TEST(Lock, IsGivenBackWhenItsWaitFails) {
  const std::string name(255, 'n');
  const std::pair<std::string, uint32_t> cases[] = {
      {event(3), kComm}, {Bytes::reply(45, 56), kComm}, {Bytes::reply(2, 57), kComm}};
  for (const auto& [message, code] : cases) {
    ScriptedPeer daemon;
    const TestContext context;
    daemon.answer(7, Bytes::reply(7, 56, -1));  // also when the daemon doesn't like that
    const Waiter waiter([&] {
      EXPECT_EQ(clsslsmutexlock(nullptr, context, name.c_str()), code);
      EXPECT_EQ(clsslsunlock(nullptr, context, name.c_str()), uint32_t(CLSSRET_9));
      EXPECT_EQ(daemon.sent(7).size(), 1u);
    });
    daemon.say(1, event(2));
    daemon.say(1, message);
  }
}

TEST(Lock, FailsWhenTheDaemonIsGone) {
  ScriptedPeer daemon;
  const TestContext context;
  {
    const Waiter waiter([&] { EXPECT_EQ(clsslsmutexlock(nullptr, context, "a"), kComm); });
    daemon.hang_up(1);
  }
  daemon.set_running(false);
  EXPECT_EQ(clsslstrylock(nullptr, context, "a", CLSSLS_SHARED), kComm);
}

}  // namespace
}  // namespace qvx::css

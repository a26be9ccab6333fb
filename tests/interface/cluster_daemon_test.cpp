#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <cstring>
#include <latch>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "interface/example.h"
#include "msg/message_layer.h"
#include "qvx/clssgs.h"
#include "qvx/clssls.h"
#include "qvx/clsu.h"
#include "support/child.h"
#include "support/network_namespace.h"

namespace qvx {
namespace {

clsssctx* connect(uint32_t flags = CLSSS_CONNECT) {
  const uint16_t version[] = {2, 1};
  clsssinitrec record{};
  record.allocate = clsuslmmalloc;
  record.release = clsuslmfree;
  clsssctx* context = nullptr;
  EXPECT_EQ(clsssinit(nullptr, &context, version, &record, flags), 0u);
  return context;
}

class ClusterDaemon : public testing::Test {
 protected:
  void SetUp() override {
    if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
    daemon_.emplace("cluster_daemon");
    ASSERT_EQ(daemon_->line(), "ready\n");
  }

  std::optional<Example> daemon_;
};

TEST_F(ClusterDaemon, LetsTheNextOneWorkWhenTheFirstIsKilled) {
  Example first("standby", "printers");
  EXPECT_EQ(first.line(), "Member 0 stands by\n");
  EXPECT_EQ(first.line(), "Member 0 works\n");
  EXPECT_EQ(first.line(), "1 members: 0\n");
  Example second("standby", "printers");
  EXPECT_EQ(second.line(), "Member 1 stands by\n");
  EXPECT_EQ(first.line(), "2 members: 0 1\n");
  first.kill();
  EXPECT_EQ(second.line(), "Member 1 works\n");
}

/// Asks for lock "a" over the context's own connection. Answers the daemon's status, or 1 without an answer.
int32_t ask_for_lock(clsssctx* context, uint32_t member = CLSSGS_ANY_MEMBER) {
  struct {
    uint32_t size = sizeof *this;
    uint16_t type = 6;
    char header[50] = {};
    uint32_t kind = 3, flags = CLSSLS_EXCLUSIVE, member;
    char name[280] = "a";
  } join{.member = member};
  static_assert(sizeof join == 348);
  char reply[540];
  void* place = reply;
  uint32_t length = sizeof reply;
  int32_t status = 1;
  if (clsssServerRPC(context, nullptr, &join, join.type, &place, &length, 0xffffffff) == 0)
    std::memcpy(&status, reply + 52, sizeof status);
  return status;
}

TEST_F(ClusterDaemon, HangsUpOnWhomItRefuses) {
  clsssctx* const context = connect();
  EXPECT_EQ(ask_for_lock(context, 512), -15);
  EXPECT_EQ(ask_for_lock(context), 1);
  EXPECT_EQ(clsssterm(nullptr, context), 0u);
}

/// Who asks twice over one connection is a member once, and leaves nobody behind in the lock.
TEST_F(ClusterDaemon, LetsEachConnectionInOnce) {
  clsssctx* const asking_twice = connect();
  EXPECT_EQ(ask_for_lock(asking_twice), 0);
  EXPECT_EQ(ask_for_lock(asking_twice), -10);
  EXPECT_EQ(clsssterm(nullptr, asking_twice), 0u);
  clsssctx* const context = connect();
  EXPECT_EQ(clsslsmutexlock(nullptr, context, "a"), 0u);
  EXPECT_EQ(clsssterm(nullptr, context), 0u);
}

/// A member of "first" and of "second" over one connection. In the second group it asks for its data, 60,000
/// bytes, again and again, and doesn't read the answers.
class SlowMember {
 public:
  explicit SlowMember(int questions) {
    clsccon* const first = user_.connect(
        "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=" + std::to_string(clsutcpbase() + 100) + "))",
        CLSC_CON_AUTHENTICATE);
    EXPECT_EQ(clscconnectshr(first, nullptr, &second_, CLSC_CON_MARK_FIRST), 0u);
    join(first, "first", 0);
    std::string answer;
    EXPECT_EQ(receive(first, answer), 0u);
    join(second_, "second", 60'000);
    for (int i = 0; i < questions; ++i) EXPECT_EQ(send(second_, message(72, 10, '\0')), 0u);
  }

  /// How many answers there are until the connection ends, or that many.
  int read(int most) const {
    std::string answer;
    int count = 0;
    while (count < most && receive(second_, answer) == 0) ++count;
    return count;
  }

 private:
  static void join(clsccon* connection, const std::string& group, uint16_t data_size) {
    std::string join = message(348 + data_size, 6, '\0');
    group.copy(&join[68], group.size());
    std::memcpy(&join[324], &data_size, sizeof data_size);
    EXPECT_EQ(send(connection, join), 0u);
  }

  const LayerUser user_{1};  // reads only when it is asked to
  clsccon* second_ = nullptr;
};

TEST_F(ClusterDaemon, ServesOthersWhileAClientDoesNotRead) {
  constexpr int kQuestions = 90;
  const SlowMember slow(kQuestions);
  Child other([] {
    ::alarm(60);
    clsssctx* const context = connect();
    return clsslsmutexlock(nullptr, context, "a") == 0 && clsssterm(nullptr, context) == 0 ? 0 : 1;
  });
  EXPECT_EQ(other.wait(), 0);
  EXPECT_EQ(slow.read(1 + kQuestions), 1 + kQuestions) << "what waited arrives";
}

/// He must hear of it on all that he has there: he'd go on as a member whose number somebody else has.
TEST_F(ClusterDaemon, EndsTheWholeConnectionOfWhomItCannotTellAnyMore) {
  constexpr int kQuestions = 1500;  // for 90 MB
  const SlowMember slow(kQuestions);
  clsssctx* const context = connect();
  uint8_t members[64], *map = members;
  clssgsstatus status;
  for (const char* const group : {"first", "second"}) {
    while (clssgsqgrp(nullptr, context, group, &map, &status, 0) == 0) std::this_thread::yield();
  }
  EXPECT_LT(slow.read(1 + kQuestions), kQuestions);
  EXPECT_EQ(clsssterm(nullptr, context), 0u);
}

/// Each of them is told of all others, though nobody asks.
TEST_F(ClusterDaemon, LetsHundredsOfThreadsJoinAndLeaveOneGroup) {
  constexpr int kThreads = 300;
  std::latch all_in(kThreads);
  clsssctx* const context = connect(CLSSS_CONNECT | CLSSS_THREADED);
  std::vector<std::jthread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&] {
      clssgsgrp* group = nullptr;
      uint32_t member = CLSSGS_ANY_MEMBER, size = 0;
      EXPECT_EQ(clssgsreg(nullptr, context, &group, "all", &member, nullptr, 0, nullptr, 0, &size, 0), 0u);
      all_in.arrive_and_wait();
      EXPECT_EQ(clssgsdereg(nullptr, group), 0u);
    });
  }
  threads.clear();
  EXPECT_EQ(clsssterm(nullptr, context), 0u);
}

/// What a process has forked holds none of its locks, can't give them back, and keeps none from ending with
/// it.
TEST_F(ClusterDaemon, GivesForkedProcessesNoPartInLocks) {
  int ends[2], life[2];
  ASSERT_EQ(::pipe(ends) + ::pipe(life), 0);
  Child holder([&] {
    clsssctx* const context = connect();
    EXPECT_EQ(clsslsmutexlock(nullptr, context, "a"), 0u);
    if (::fork() == 0) {
      EXPECT_EQ(clsssterm(nullptr, context), uint32_t(CLSSRET_BADARG));
      clsssctx* const own = connect();
      EXPECT_EQ(clsslstrylock(nullptr, own, "a", CLSSLS_SHARED), uint32_t(CLSSRET_FAILURE));
      EXPECT_EQ(::write(ends[1], testing::Test::HasFailure() ? "-" : "+", 1), 1);
      ::close(life[1]);
      ::_exit(int(::read(life[0], &life, 1)));  // until the test has ended
    }
    ::pause();
    return 0;
  });
  char verdict = 0;
  ASSERT_EQ(::read(ends[0], &verdict, 1), 1);
  EXPECT_EQ(verdict, '+');
  clsssctx* const context = connect();
  EXPECT_EQ(clsslstrylock(nullptr, context, "a", CLSSLS_SHARED), uint32_t(CLSSRET_FAILURE));
  holder.kill(SIGKILL);
  EXPECT_EQ(clsslsmutexlock(nullptr, context, "a"), 0u);
  EXPECT_EQ(clsssterm(nullptr, context), 0u);
}

}  // namespace
}  // namespace qvx

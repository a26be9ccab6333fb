#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <cstring>
#include <optional>
#include <string>

#include "interface/example.h"
#include "msg/message_layer.h"
#include "qvx/clssgs.h"
#include "qvx/clssls.h"
#include "qvx/clsu.h"
#include "support/child.h"
#include "support/network_namespace.h"

namespace qvx {
namespace {

clsssctx* connect() {
  const uint16_t version[] = {2, 1};
  clsssinitrec record{};
  record.allocate = clsuslmmalloc;
  record.release = clsuslmfree;
  clsssctx* context = nullptr;
  EXPECT_EQ(clsssinit(nullptr, &context, version, &record, CLSSS_CONNECT), 0u);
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

TEST_F(ClusterDaemon, ServesOthersWhileAClientDoesNotRead) {
  constexpr uint16_t kJoin = 6, kReadPrivate = 10, kDataSize = 60'000;
  const LayerUser slow(1);  // reads only when it is asked to
  clsccon* const connection = slow.connect(
      "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=" + std::to_string(clsutcpbase() + 100) + "))",
      CLSC_CON_AUTHENTICATE);
  std::string join = message(348 + kDataSize, kJoin, '\0');
  std::memcpy(&join[68], "group", 5);
  std::memcpy(&join[324], &kDataSize, sizeof kDataSize);
  ASSERT_EQ(send(connection, join), 0u);
  for (int i = 0; i < 90; ++i) ASSERT_EQ(send(connection, message(72, kReadPrivate, '\0')), 0u);

  Child other([] {
    ::alarm(60);
    clsssctx* const context = connect();
    return clsslsmutexlock(nullptr, context, "a") == 0 && clsssterm(nullptr, context) == 0 ? 0 : 1;
  });
  EXPECT_EQ(other.wait(), 0);
  std::string answer;
  EXPECT_EQ(receive(connection, answer), 0u);
  for (int i = 0; i < 90; ++i) ASSERT_EQ(receive(connection, answer), 0u);
  EXPECT_EQ(answer.size(), 68u + kDataSize) << "what waited arrives";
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

#include <gmock/gmock.h>

#include <cstdlib>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/scripted_peer.h"
#include "css/synchronization_daemon.h"
#include "qvx/clssgs.h"
#include "qvx/clssgs_share.h"
#include "qvx/clssls.h"
#include "qvx/clssns.h"
#include "qvx/clssnsif.h"

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

namespace qvx::css {
namespace {

/// What those who look for a fault at a customer's read.
TEST(Trace, TellsWhatHappensToMessagesAndContexts) {
  ::setenv("QVX_CSS_TRACE_LVL", "3", 1);
  ScriptedPeer daemon;
  TestContext context;
  Connection& connection = look_up<Context>(context)->global->daemon();
  daemon.answer(101, [](const auto&) {
    return std::vector<std::string>{Bytes::reply(102, 57), Bytes::reply(101, 58)};
  });
  connection.call(Request(101));
  connection.receive(102, deadline_after(0));

  daemon.answer(8, Bytes::reply(8, 60));
  daemon.answer(9, Bytes::reply(9, 60));
  clssgsgrp* group = nullptr;
  clssgsshare* share = nullptr;
  uint32_t member = CLSSGS_ANY_MEMBER, size = 8;
  ASSERT_EQ(clssgsreg(nullptr, context, &group, "g", &member, nullptr, 0, nullptr, 0, &size, 0), 0u);
  ASSERT_EQ(clssgsXgrpSharedMbrReg(group, &share, "other", 3, 0), 0u);
  context.end();

  const std::string text = logged();
  for (const char* line : {"clsssQueueMsg: \\([^)]*\\) queueing msg type 102 size 57",
                           "clsssRecvMsg: \\([^)]*\\) returning msg type 101 size 58",
                           "clsssRecvMsg: \\([^)]*\\) dequeued msg type 102 size 57",
                           "clsssterm: terminating xgrpmbr share \\([^)]*\\) of group other, member number 3",
                           "clsss_gterm: destroying ZELK ctx"})
    EXPECT_THAT(text, ContainsRegex(line));
}

/// Who asks for the length of a name makes no mistake.
TEST(Trace, HasNoErrorForAQuestion) {
  ScriptedPeer daemon;
  TestContext context;
  uint32_t size = 0;
  uint64_t count = 0;
  EXPECT_EQ(clssnsqclname(nullptr, context, nullptr, &size), uint32_t(CLSSRET_TOOSMALL));
  EXPECT_EQ(clssnsifquery(context, 0, nullptr, &count, nullptr), uint32_t(CLSSRET_FAILURE));
  context.end();
  EXPECT_THAT(logged(), Not(HasSubstr("buffer too small")));
  EXPECT_THAT(logged(), HasSubstr("clssnsifquery: kiveo query init/getprf failed"));
}

TEST(Trace, HasNoErrorForAnOrdinaryEnd) {
  const SynchronizationDaemon daemon;
  TestContext context;
  EXPECT_EQ(clsslsmutexlock(nullptr, context, "a"), 0u);
  context.end();
  EXPECT_THAT(logged(), Not(HasSubstr("EXCEPTION")));
}

}  // namespace
}  // namespace qvx::css

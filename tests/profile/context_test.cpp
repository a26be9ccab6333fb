// Contexts of the profile service: starting, levels, alerts, and the context of tools.

#include <gmock/gmock.h>

#include <chrono>
#include <cstdlib>

#include "platform/clock.h"
#include "profile/profile_fixture.h"
#include "qvx/clscfp.h"
#include "qvx/clsd.h"
#include "qvx/clsk.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clskiveo_key.h"
#include "qvx/clskiveo_network.h"
#include "qvx/zelk.h"

using testing::HasSubstr;

namespace qvx::profile_test {
namespace {

constexpr uint32_t kAlone = CLSKIVEO_NO_ZELK | CLSKIVEO_NO_DISCOVERY;

TEST(ProfileStatus, has_names) {
  EXPECT_STREQ(clskiveo_getErrStr(0), "CLSKIVEO_OK");
  EXPECT_STREQ(clskiveo_getErrStr(96), "CLSKIVEO_VERSION");
  for (const uint32_t code : {18u, 34u, 55u, 97u}) EXPECT_STREQ(clskiveo_getErrStr(code), "CLSKIVEO_unknown");
}

/// What a context writes through its caller's own callbacks.
std::string written;

QVX_PRINTF(4, 5) void write_line(void*, void*, uint32_t, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  char line[12000];
  std::vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  written.append(line).append("\n");
}

/// Of a caller who has them written there.
struct OwnParameters : clskiveoinitparams {
  OwnParameters() : clskiveoinitparams{} {
    own.tracef = write_line;
    callbacks = &own;
  }
  OwnParameters(const OwnParameters&) = delete;
  clscb own = *clskgcbGetDefaultCallbacks();
};

TEST(ProfileContext, takes_its_trace_level_from_the_most_talkative) {
  const struct {
    const char *list, *own;
    int32_t argument;
    uint32_t level;
  } cases[] = {
      {nullptr, nullptr, -3, 0},      {nullptr, nullptr, 3004, 4}, {nullptr, nullptr, 2999, 2999},
      {nullptr, "5", 1, 5},           {nullptr, "x", 1, 1},        {nullptr, "12345678", 1, 1},
      {"KIVEO=2,VOREL=6", "5", 0, 2}, {"KIVEO=2", nullptr, 3, 3},
  };
  for (const auto& [list, own, argument, level] : cases) {
    SCOPED_TRACE(testing::Message() << (list ? list : "") << " " << (own ? own : "") << " " << argument);
    list ? ::setenv("QVX_DAEMON_LOGGING_LEVELS", list, 1) : ::unsetenv("QVX_DAEMON_LOGGING_LEVELS");
    own ? ::setenv("KIVEO_TRACELEVEL", own, 1) : ::unsetenv("KIVEO_TRACELEVEL");
    clskiveocx* context;
    ASSERT_EQ(clskiveo_Init(&context, kAlone, CLSKIVEO_PEER, argument, nullptr), 0u);
    EXPECT_EQ(clskiveo_getTraceLevel(context), level);
    EXPECT_EQ(clskiveo_setTraceLevel(context, 9), 0u);
    EXPECT_EQ(clskiveo_getTraceLevel(context), 6u);
    clskiveo_Term(context);
  }
}

TEST(ProfileContext, needs_a_home) {
  ::unsetenv("QVX_VOREL_HOME");
  ::unsetenv("QUARVEX_HOME");
  ::setenv("T_RUVO_WORK", "/nowhere", 1);  // only tests may say that
  written.clear();
  const OwnParameters parameters;
  auto* context = reinterpret_cast<clskiveocx*>(1);
  EXPECT_EQ(clskiveo_Init(&context, kAlone, CLSKIVEO_PEER, 0, &parameters), uint32_t(CLSKIVEO_INIT_FAILED));
  EXPECT_EQ(context, nullptr);
  EXPECT_THAT(written,
              HasSubstr("The profile service could not be started: CLSKIVEO_INIT_FAILED: Something"));

  written.clear();
  EXPECT_EQ(clskiveo_Init(&context, kAlone | CLSKIVEO_NO_ALERTS, CLSKIVEO_PEER, 0, &parameters),
            uint32_t(CLSKIVEO_INIT_FAILED));
  EXPECT_THAT(written, testing::Not(HasSubstr("could not be started")));
}

TEST(ProfileContext, works_without_a_log_and_ends_none_that_the_program_starts_later) {
  const std::string home = std::getenv("QUARVEX_HOME");
  ::unsetenv("QUARVEX_HOME");
  ::setenv("QVX_VOREL_HOME", home.c_str(), 1);
  written.clear();
  const OwnParameters parameters;
  clskiveocx* context;
  ASSERT_EQ(clskiveo_Init(&context, kAlone, CLSKIVEO_PEER, 3, &parameters), 0u);
  EXPECT_THAT(written, HasSubstr("in effect as Kiveo home base"));

  ::setenv("QUARVEX_HOME", home.c_str(), 1);
  EXPECT_EQ(clscfpinit("app", nullptr, nullptr, nullptr, 0, 0, nullptr), 0);
  clskiveo_Term(context);
  EXPECT_GT(clsdwrft("a line"), 0);
  clscfpterm(nullptr);
}

TEST(ProfileContext, leaves_what_it_shares_and_ends_what_it_started) {
  uint64_t zelk;
  ASSERT_EQ(zelkInitializeF(ZELK_HERE, nullptr, 1), 0u);
  ASSERT_EQ(zelkContextF(ZELK_HERE, &zelk, 1), 0u);
  clskvxctx record{};
  clskvxctx* tool = &record;
  ASSERT_EQ(clskvxInitialize(CLSKVX_STDERR, std::string(300, 'K').c_str(), nullptr, nullptr, &tool), 0u);
  EXPECT_EQ(record.log_name, std::string(259, 'k'));

  clskiveoinitparams parameters{};
  parameters.zelk = zelk;
  parameters.tool = tool;
  for (const uint32_t flags : {kAlone, uint32_t(CLSKIVEO_TOLERANT | CLSKIVEO_THREADED), kAlone}) {
    clskiveocx* context;
    ASSERT_EQ(clskiveo_Init(&context, flags, CLSKIVEO_PEER, 0, &parameters), 0u);
    uint64_t found;
    rd_cx* discovery;
    EXPECT_EQ(clskiveo_getZELKcx(context, &found), 0u);
    EXPECT_EQ(found, zelk);
    EXPECT_EQ(clskiveo_getRDcx(context, &discovery), flags & CLSKIVEO_NO_DISCOVERY ? 1u : 0u);
    clskiveo_Term(context);
  }
  uint64_t endpoint;
  EXPECT_EQ(zelkEndpointF(ZELK_HERE, zelk, &endpoint, nullptr, 0), 0u);
  EXPECT_EQ(clskvx_ctx_check(tool), tool);
  EXPECT_EQ(clskvxTerminate(tool), 0u);
  EXPECT_EQ(clskvxTerminate(tool), 0u);
  EXPECT_DEATH(clskvx_ctx_check(tool), "invalid clskvxctx context tag");
  zelkShutdownF(ZELK_HERE, 0);
  EXPECT_FALSE(clsdinited());
}

TEST(ProfileContext, writes_lines_to_the_console) {
  clskvxctx* tool = nullptr;
  ASSERT_EQ(clskvxInitialize(CLSKVX_CONSOLE, nullptr, nullptr, nullptr, &tool), 0u);
  const clscb& callbacks = tool->callbacks;
  testing::internal::CaptureStdout();
  callbacks.tracef(callbacks.tracectx, nullptr, 0, "%s", "first");
  callbacks.logf(callbacks.logctx, "%s", "second");
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "[trace] first\nsecond\n");
  clskvxTerminate(tool);

  tool = nullptr;
  ASSERT_EQ(clskvxInitialize(CLSKVX_STDERR, nullptr, nullptr, nullptr, &tool), 0u);
  testing::internal::CaptureStderr();
  tool->callbacks.logf(tool->callbacks.logctx, "%s", "third");
  tool->callbacks.logf(tool->callbacks.logctx, "%s", std::string(2000, 'x').c_str());
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "third\n" + std::string(1022, 'x') + "\n");
  clskvxTerminate(tool);
}

TEST(ProfileContext, is_refused_when_it_is_gone) {
  clskiveocx* context;
  ASSERT_EQ(clskiveo_Init(&context, kAlone, CLSKIVEO_PEER, 0, nullptr), 0u);
  pthread_mutex_t lock;
  EXPECT_EQ(clskiveoLockCreate(context, &lock), uint32_t(CLSKIVEO_INIT_FAILED));
  clskiveo_Term(context);
  EXPECT_DEATH(clskiveoAlloc(1, context), "invalid clskiveocx context tag");
}

/// Without a trace level that anybody asked for.
TEST(ProfileContext, says_what_failed) {
  ProfileHome home;
  home.add_wallets();
  const OwnParameters parameters;
  clskiveocx* context;
  ASSERT_EQ(clskiveo_Init(&context, CLSKIVEO_THREADED | CLSKIVEO_NO_DISCOVERY, CLSKIVEO_PEER, 0, &parameters),
            0u);
  const struct {
    uint32_t (*work)(clskiveocx*);
    const char* line;
  } cases[] = {
      {[](clskiveocx* context) {
         clsxsecCK* record;
         return clskiveokRLGetCK(context, "file:/nowhere", nullptr, CLSKIVEO_PEER, &record);
       },
       "(66) CLSKIVEO_WALLET_NONE. Cannot open wallet: 'file:/nowhere'\n"},
      {[](clskiveocx* context) {
         clsxsecCK* record;
         return clskiveokRLGetCK(context, "cw-lr:peer", nullptr, CLSKIVEO_PEER, &record);
       },
       "Cannot get CK from security key provider, id=1, cktyp=7\n"},
      {clskiveo_killServer, "Can't find Kiveo service - nothing to kill.\n"},
      {[](clskiveocx* context) {
         return clskiveo_profileCallUrl(context, nullptr, "ipc://NOBODY", nullptr, CLSKIVEOM_GET_PROFILE,
                                        nullptr);
       },
       "zelkConnect(ipc-ipc://NOBODY)\n"},
      {[](clskiveocx* context) {
         clskiveop* profile;
         clskiveoxhi* networks;
         clskiveo_makeProfile(context, &profile);
         clskiveo_profileSetXmlText(profile, profile_text().c_str());
         clskiveox_prfGetHostNetInfo(profile, nullptr, 1, &networks, nullptr, nullptr);
         const uint32_t status = clskiveox_prfDelNet(networks, 7);
         clskiveox_prfFreeHostNetInfo(networks);
         clskiveo_profileDestroy(profile);
         return status;
       },
       "failed to delete a network (requested index: 7, total nets: 0)\n"},
  };
  for (const auto& [work, line] : cases) {
    written.clear();
    EXPECT_NE(work(context), 0u);
    EXPECT_THAT(written, HasSubstr(line));
  }
  clskiveo_Term(context);
}

TEST(ProfileContext, writes_texts_as_they_are) {
  written.clear();
  const OwnParameters parameters;
  clskiveocx* context;
  ASSERT_EQ(clskiveo_Init(&context, kAlone, CLSKIVEO_PEER, 3, &parameters), 0u);
  written.clear();
  clskiveo_Tprintf(context, "here", 3, "%s", "100%s");
  clskiveo_Tprintf(context, nullptr, 4, "not wanted");
  clskiveo_Tprintf(context, nullptr, 0, "%s", std::string(20000, 'x').c_str());
  EXPECT_EQ(written, "here: 100%s\n" + std::string(10239, 'x') + "\n");
  clskiveo_Term(context);
}

}  // namespace
}  // namespace qvx::profile_test

#include <gmock/gmock.h>

#include <cstdlib>
#include <string>

#include "platform/environment.h"
#include "qvx/clsh.h"
#include "qvx/clsrd.h"
#include "support/temp_dir.h"
#include "support/work_folders.h"

using testing::HasSubstr;
using testing::Not;

namespace qvx {
namespace {

TEST(DiscoveryStartup, GivesCallbacksThatWriteLogs) {
  const TempDir home;
  set_env("QUARVEX_HOME", home.path().c_str());
  rdcb callbacks;
  clsrdctx* startup;
  ASSERT_EQ(clsrdInitialize(2, &callbacks, &startup), 0u);
  rd_cx* context;
  ASSERT_EQ(rd_cxInit(&context, nullptr, 0, 0, &callbacks, nullptr), 0u);
  rd_cxSetTraceLevel(context, 5);
  rd_cxTprintf(context, "here", 5, "%s\n", "100% traced");
  rd_cxTprintf(context, "here", 6, "too much\n");
  EXPECT_EQ(rd_cxEprintf(context, "here", "%s", std::string(5000, 'x').c_str()), 1017u);
  rd_cxTerm(context);
  EXPECT_EQ(clsrdTerminate(startup), 0u);

  std::string logs;
  for (const auto& file : std::filesystem::recursive_directory_iterator(home.path())) {
    if (file.is_regular_file()) logs += read_file(file.path());
  }
  EXPECT_THAT(logs, HasSubstr("here: 100% traced\n"));
  EXPECT_THAT(logs, Not(HasSubstr("100% traced\n\n")));
  EXPECT_THAT(logs, Not(HasSubstr("too much")));
  EXPECT_THAT(logs, HasSubstr("here: xxxx"));
}

TEST(DiscoveryStartup, TakesItsLevelFromTheEnvironment) {
  const TempDir home;
  set_env("QUARVEX_HOME", home.path().c_str());
  rdcb callbacks;
  clsrdctx* startup;
  ASSERT_EQ(clsrdInitialize(0, &callbacks, &startup), 0u);
  const struct {
    const char *levels, *level;
    uint32_t result;
  } cases[] = {{"RD=3", "5", 3}, {"", "5", 5}, {"RD=-1", "5", 0}, {"XY=1", "-1", 0}, {"", "", 0}};
  for (const auto& [levels, level, result] : cases) {
    set_env("QVX_DAEMON_LOGGING_LEVELS", levels);
    set_env("RD_TRACELEVEL", level);
    rd_cx* context;
    ASSERT_EQ(rd_cxInit(&context, nullptr, 0, 1, &callbacks, nullptr), 0u);
    uint32_t found;
    rd_cxGetTraceLevel(context, &found);
    EXPECT_EQ(found, result) << levels << " " << level;
    rd_cxTerm(context);
  }
  clsrdTerminate(startup);
}

/// Others go on with the exception layer that it has started.
TEST(DiscoveryStartup, TakesItsMemoryFunctionsAlongWhenItEnds) {
  static bool has_ended;
  static int late_calls;
  has_ended = false, late_calls = 0;
  rdcb own{};
  own.allocf = [](void*, size_t size) { return late_calls += has_ended, std::malloc(size); };
  own.freef = [](void*, void* memory) { late_calls += has_ended, std::free(memory); };
  rd_cx *first, *second;
  ASSERT_EQ(rd_cxInit(&first, nullptr, 0, 0, &own, nullptr), 0u);
  ASSERT_EQ(rd_cxInit(&second, nullptr, 0, 0, nullptr, nullptr), 0u);
  rd_cxTerm(first);
  has_ended = true;
  rdsi* none = nullptr;
  EXPECT_NE(rd_cxStringToSi(second, 0, "no provider", &none), 0u);
  rd_cxTerm(second);
  EXPECT_EQ(late_calls, 0);
}

}  // namespace
}  // namespace qvx

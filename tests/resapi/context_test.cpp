#include "resapi/context.h"

#include <cstring>
#include <memory>

#include "platform/environment.h"
#include "qvx/clsvorel_request.h"
#include "resapi/trace.h"
#include "support.h"

using namespace qvx::resapi;
using namespace qvx::resapi_test;

namespace {

TEST(Context, DebugLevelComesFromTheEnvironmentBeforeTheFlag) {
  struct {
    const char* setting;
    uint32_t flags;
    int32_t level;
  } cases[] = {{nullptr, 0, 0}, {nullptr, CLSVOREL_DEBUG, 3}, {"2", CLSVOREL_DEBUG, 2}, {"1", 0, 1}};
  for (const auto& [setting, flags, level] : cases) {
    setting ? (void)qvx::set_env("_QVX_CLSVOREL_DEBUG", setting) : qvx::unset_env("_QVX_CLSVOREL_DEBUG");
    TestContext context(flags);
    EXPECT_EQ(level, find(context)->debug_level);
  }
}

TEST(Context, EndsOnceAndCanBeginAgain) {
  clsvorel_ctx context = {};
  clsvorel_term(&context);
  EXPECT_EQ(nullptr, context.valid);
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(0u, clsvorel_init(&context, 0, nullptr));
    clsvorel_splist* list = nullptr;
    EXPECT_EQ(0u, clsvorel_splist_create(&context, &list));
    clsvorel_splist_destroy(&list);
    clsvorel_term(&context);
    clsvorel_term(&context);
    EXPECT_EQ(3u, clsvorel_splist_create(&context, &list));
  }
  clsvorel_ctx* none = nullptr;
  EXPECT_EQ(0u, clsvorel_term_vorel(&none));
}

// The message layer knows one trace function, that of the first context.
TEST(Context, MessageLayerTracesGoToTheContextThatIsUsed) {
  qvx::set_env("CLSC_TRACE_LVL", "3");
  qvx::set_env("QVX_VOREL_BASEPORT", "1");
  auto first = std::make_unique<TestContext>();
  TestContext second;
  const size_t texts_of_first = first->texts.size();
  second.texts.clear();
  EXPECT_EQ(184u, clsvorel_start_upgrade(second));
  EXPECT_FALSE(second.texts.empty());
  EXPECT_EQ(texts_of_first, first->texts.size());
  first.reset();
  EXPECT_EQ(184u, clsvorel_start_upgrade(second));
}

TEST(Context, ResultsFrom184OnHaveATextForPeople) {
  TestContext context;
  for (const uint32_t result :
       {CLSVOREL_UNREACHABLE, CLSVOREL_INVALID, CLSVOREL_WRONG_KIND, CLSVOREL_FAILED, CLSVOREL_NO_INPUT,
        CLSVOREL_OUT_OF_MEMORY, CLSVOREL_BAD_ENTITY, CLSVOREL_BAD_HOST, CLSVOREL_BAD_FLAGS, CLSVOREL_NO_GROUP,
        CLSVOREL_LIST_IN_USE, CLSVOREL_NO_HOST_NAME, CLSVOREL_NO_ADDRESS, CLSVOREL_KEY_TOO_LONG}) {
    char text[1024];
    clsvorelGetString(context, int32_t(result), "", text);
    EXPECT_EQ(nullptr, std::strstr(text, "entry is missing")) << text;
  }
}

TEST(Trace, PrintersCutAndObeyTheDebugLevel) {
  TestContext context;
  clsvorelDebugMsg(context, "%s", "hidden");
  EXPECT_TRUE(context.texts.empty());
  EXPECT_EQ(7, clsvorelMsgPrintf(context, "%s", std::string(600, 'x').c_str()));
  EXPECT_EQ(Texts{std::string(511, 'x')}, context.texts);
}

TEST(Trace, LineNamesUnitLineAndLevel) {
  TestContext context(CLSVOREL_DEBUG);
  context.texts.clear();
  clsvorelTrace(context, "unit", 12, 3, "%s", "seen");
  clsvorelTrace(context, "unit", 12, 4, "%s", "not seen");
  clsvorelTrace(context, "unit", 12, 1, "%s", std::string(2000, 'x').c_str());
  ASSERT_EQ(2u, context.texts.size());
  EXPECT_EQ("CLSVOREL DEBUG [File:unit] [Line:12] [Level:3] seen", context.texts[0]);
  EXPECT_EQ(1023u, context.texts[1].size());
}

}  // namespace

#include "resapi/pair_list.h"
#include "support.h"

using namespace qvx::resapi;
using namespace qvx::resapi_test;

namespace {

struct Lists : testing::Test {
  Lists() { clsvorel_splist_create(context, &list); }
  ~Lists() override { clsvorel_splist_destroy(&list); }

  TestContext context;
  clsvorel_splist* list = nullptr;
};

TEST_F(Lists, AppendReplacesAndKeepsTheOrder) {
  EXPECT_EQ(0u, clsvorel_splist_append(list, "A", "1"));
  EXPECT_EQ(0u, clsvorel_splist_append(list, "B", nullptr));
  EXPECT_EQ(0u, clsvorel_splist_append(list, "A", "2"));
  EXPECT_EQ(0u, clsvorel_splist_append(list, "", "empty"));
  EXPECT_EQ((Texts{"A=2", "B", "=empty"}), contents(list));
  EXPECT_EQ(5u, clsvorel_splist_replace(list, "C", "1"));
  EXPECT_EQ(0u, clsvorel_splist_replace(list, "A", nullptr));
  EXPECT_EQ((Texts{"A", "B", "=empty"}), contents(list));
}

TEST_F(Lists, RefuseCharactersThatSeparateTextsOnTheWire) {
  for (const char* bad : {"a^b", "a\1b", "a\2b", "a\tb", "a\nb", "\x7f"}) {
    EXPECT_EQ(4u, clsvorel_splist_append(list, bad, "1")) << bad;
    EXPECT_EQ(4u, clsvorel_splist_append(list, "A", bad)) << bad;
  }
  EXPECT_EQ(0u, clsvorel_splist_append(list, "( a_b != \"\xc3\xa9\" && !~{", "||"));
  EXPECT_EQ(1u, contents(list).size());
  clsvorel_splist* none = list;
  EXPECT_EQ(4u, clsvorel_splist_create_and_set(context, "a^b", nullptr, &none));
  EXPECT_EQ(nullptr, none);
}

// Long lists are indexed by name: both sizes must behave alike, with names that occur twice as well.
TEST_F(Lists, FindAndDeleteTakeTheFirstOfEqualNames) {
  for (int others : {0, 100}) {
    clsvorel_splist_destroy(&list);
    clsvorel_splist_create(context, &list);
    clsvorel_splist_append_dup(list, "A", "first");
    for (int i = 0; i < others; ++i) clsvorel_splist_append(list, std::to_string(i).c_str(), nullptr);
    clsvorel_splist_append_dup(list, "A", "second");
    const char* value = nullptr;
    EXPECT_EQ(0u, clsvorel_splist_find(list, "A", &value));
    EXPECT_STREQ("first", value);
    EXPECT_EQ(0u, clsvorel_splist_delete_sp(list, "A"));
    EXPECT_EQ(0u, clsvorel_splist_find(list, "A", &value));
    EXPECT_STREQ("second", value);
    EXPECT_EQ(0u, clsvorel_splist_delete_sp(list, "A"));
    EXPECT_EQ(5u, clsvorel_splist_delete_sp(list, "A"));
    uint32_t count = 0;
    clsvorel_splist_count(list, &count);
    EXPECT_EQ(uint32_t(others), count);
    EXPECT_EQ(size_t(others), contents(list).size());
  }
}

TEST_F(Lists, WalksEndWithTheirCodes) {
  clsvorel_sp* pair = nullptr;
  EXPECT_EQ(11u, clsvorel_splist_first(list, &pair));
  EXPECT_EQ(4u, clsvorel_splist_next(list, &pair));
  clsvorel_splist_append(list, "A", nullptr);
  EXPECT_EQ(0u, clsvorel_splist_first(list, &pair));
  EXPECT_EQ(6u, clsvorel_splist_next(list, &pair));
  EXPECT_EQ(nullptr, pair);
}

struct Filter {
  ~Filter() { clsvorel_filter_destroy(&tokens); }
  clsvorel_splist* tokens = nullptr;
};

TEST_F(Lists, FiltersAreParenthesised) {
  Filter state, type, both, none;
  EXPECT_EQ(0u, clsvorel_compfilter_create(context, "STATE", 1, "STATE", &state.tokens));
  EXPECT_EQ(0u, clsvorel_compfilter_create(context, "TYPE", 2, "app", &type.tokens));
  EXPECT_EQ(0u, clsvorel_exprfilter_create(state.tokens, 1, type.tokens, &both.tokens));
  testing::internal::CaptureStdout();
  clsvorel_filter_print(both.tokens);
  EXPECT_EQ("( ( STATE == STATE ) && ( TYPE != app ) ) \n", testing::internal::GetCapturedStdout());

  EXPECT_EQ(4u, clsvorel_compfilter_create(context, "A", 0, "1", &none.tokens));
  EXPECT_EQ(4u, clsvorel_compfilter_create(context, "A", 8, "1", &none.tokens));
  EXPECT_EQ(13u, clsvorel_compfilter_create(context, "A", 1, "^", &none.tokens));
  EXPECT_EQ(4u, clsvorel_exprfilter_create(state.tokens, 3, type.tokens, &none.tokens));
  EXPECT_EQ(4u, clsvorel_exprfilter_create(state.tokens, 1, nullptr, &none.tokens));
  EXPECT_EQ(nullptr, none.tokens);
}

TEST_F(Lists, EnvironmentsHandOverWholeLines) {
  clsvorel_env* environment = nullptr;
  ASSERT_EQ(0u, clsvorel_env_create(context, &environment));
  const std::string long_value(5000, 'x');
  EXPECT_EQ(0u, clsvorel_env_set(environment, "A", "1"));
  EXPECT_EQ(0u, clsvorel_env_set(environment, "A", long_value.c_str()));
  EXPECT_EQ(105u, clsvorel_env_set(environment, "A", nullptr));
  EXPECT_EQ(105u, clsvorel_env_set(environment, "A", "1\1another_resource"));
  EXPECT_EQ(104u, clsvorel_env_set(nullptr, "A", "1"));
  clsvorel_env_format(environment, TestContext::keep, &context.texts);
  EXPECT_EQ((Texts{"ATTRIBUTE=A\tVALUE=1\n", "ATTRIBUTE=A\tVALUE=" + long_value + "\n"}), context.texts);
  EXPECT_EQ(0u, clsvorel_env_delete(environment));
  EXPECT_EQ(104u, clsvorel_env_delete(nullptr));
}

}  // namespace

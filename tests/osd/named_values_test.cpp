#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "platform/registry/key_store.h"
#include "platform/state_dir.h"
#include "qvx/scls_scr.h"
#include "support/child.h"
#include "support/fork_at_work.h"

namespace qvx {
namespace {

class NamedValuesTest : public testing::Test {
 protected:
  NamedValuesTest() { scls_meta_ctx_init(&context_, &error_, 0); }

  void SetUp() override {
    if (::geteuid() != 0) GTEST_SKIP() << "only administrators can create named values";
  }

  int read(const char* id, uint32_t size = 300) {
    length_ = size;
    return scls_scr_getval(&context_, &error_, id, &length_, value_);
  }

  scls_meta_ctx context_;
  slosError error_ = {};
  uint32_t length_ = 0;
  char value_[300] = "";
};

TEST_F(NamedValuesTest, LiveFromCreateToDestroyForAllProcesses) {
  EXPECT_EQ(8, read("testmode"));
  ASSERT_EQ(0, scls_scr_create(&context_, &error_, "testmode"));
  EXPECT_EQ(5, read("testmode"));
  EXPECT_STREQ("No value yet set for the id", error_.other);

  Child setter([&] { return scls_scr_setval(&context_, &error_, "testmode", "two words"); });
  EXPECT_EQ(0, setter.wait());
  EXPECT_EQ(0, read("TestMode"));
  EXPECT_STREQ("two words", value_);
  EXPECT_EQ(9u, length_);
  EXPECT_EQ(2, read("testmode", 9));
  EXPECT_EQ(0, read("testmode", 10));

  EXPECT_EQ(8, scls_scr_create(&context_, &error_, "testmode"));
  EXPECT_STREQ("key exists", error_.other);
  EXPECT_EQ(0, read("testmode"));

  Child destroyer([&] { return scls_scr_destroy(&context_, &error_, "testmode"); });
  EXPECT_EQ(0, destroyer.wait());
  EXPECT_EQ(8, read("testmode"));
  EXPECT_EQ(8, scls_scr_destroy(&context_, &error_, "testmode"));
}

TEST_F(NamedValuesTest, AreReadInForkedProcesses) {
  Child setter([&] {  // so that this process hasn't used any yet
    return scls_scr_create(&context_, &error_, "forked") +
           scls_scr_setval(&context_, &error_, "forked", "value");
  });
  ASSERT_EQ(0, setter.wait());
  expect_children_can([] {
    scls_meta_ctx context;
    slosError error;
    scls_meta_ctx_init(&context, &error, 0);
    char value[300];
    uint32_t length = sizeof value;
    EXPECT_EQ(0, scls_scr_getval(&context, &error, "forked", &length, value));
  });
}

TEST_F(NamedValuesTest, ChecksIdsAndValues) {
  const struct {
    const char* id;
    int result;
  } ids[] = {{"abcdefgh", 0}, {"abcdefghi", 2}, {"abc1", 5}, {"Abc", 5}, {"", 5}, {nullptr, 5}};
  for (const auto& [id, result] : ids) {
    EXPECT_EQ(result, scls_scr_create(&context_, &error_, id)) << (id ? id : "null");
  }
  const struct {
    std::string value;
    int result;
  } values[] = {{std::string(255, 'v'), 0}, {std::string(256, 'v'), 2}, {"a\tb", 5}, {"", 0}};
  for (const auto& [value, result] : values) {
    EXPECT_EQ(result, scls_scr_setval(&context_, &error_, "abcdefgh", value.c_str())) << value;
  }
  EXPECT_EQ(0, read("abcdefgh"));
  EXPECT_STREQ("", value_);
  for (const char* const id : {"never", "", "view\\a", "muchtoolong"}) {
    EXPECT_EQ(8, scls_scr_setval(&context_, &error_, id, "1")) << id;
    EXPECT_STREQ("key not found", error_.other);
    EXPECT_EQ(8, read(id)) << id;
    EXPECT_EQ(8, scls_scr_destroy(&context_, &error_, id)) << id;
  }
}

TEST_F(NamedValuesTest, AreManagedByAdministratorsOnly) {
  ASSERT_EQ(0, scls_scr_create(&context_, &error_, "shared"));
  ASSERT_EQ(0, scls_scr_setval(&context_, &error_, "shared", "1"));
  const auto as_stranger = [](const std::function<int()>& call) { return Child(call, "nobody").wait(); };
  EXPECT_EQ(1, as_stranger([&] { return scls_scr_create(&context_, &error_, "theirs"); }));
  EXPECT_EQ(1, as_stranger([&] { return scls_scr_destroy(&context_, &error_, "shared"); }));
  EXPECT_EQ(1, as_stranger([&] { return scls_scr_setval(&context_, &error_, "shared", "2"); }));
  EXPECT_EQ(0, as_stranger([&] { return read("shared"); }));
  EXPECT_EQ(0, read("shared"));
  EXPECT_STREQ("1", value_);
}

TEST_F(NamedValuesTest, DevelopmentViewsHaveTheirOwn) {
  ::setenv("_SCLS_DEVELOPMENT", "true", 1);
  ::setenv("MURL_VIEW_NAME", "my.view", 1);
  ASSERT_EQ(0, scls_scr_create(&context_, &error_, "a"));
  EXPECT_TRUE(KeyStore::machine().contains("SOFTWARE\\QUARVEX\\SCR\\my.view\\a"));
}

TEST_F(NamedValuesTest, TellWhatFailedWithoutARegistry) {
  ASSERT_EQ(8, read("a"));  // makes the registry
  std::filesystem::remove_all(state_dir() + "/registry/machine");
  EXPECT_EQ(1, scls_scr_create(&context_, &error_, "a"));
  EXPECT_STREQ("cant create SCR reg root", error_.other);
  EXPECT_EQ(1, scls_scr_setval(&context_, &error_, "a", "1"));
  EXPECT_STREQ("RegOpenKeyEx failed [2]", error_.other);
}

}  // namespace
}  // namespace qvx

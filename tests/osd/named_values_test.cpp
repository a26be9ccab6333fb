#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "platform/key_store.h"
#include "qvx/scls_scr.h"
#include "support/child.h"
#include "support/temp_dir.h"

namespace qvx {
namespace {

class NamedValuesTest : public testing::Test {
 protected:
  NamedValuesTest() {
    ::setenv("QVX_STATE_DIR", dir_.path().c_str(), 1);
    scls_meta_ctx_init(&context_, &error_, 0);
  }

  int read(const char* id, uint32_t size = 300) {
    length_ = size;
    return scls_scr_getval(&context_, &error_, id, &length_, value_);
  }

  TempDir dir_;
  scls_meta_ctx context_;
  slosError error_ = {};
  uint32_t length_ = 0;
  char value_[300] = "";
};

TEST_F(NamedValuesTest, AreSharedByProcesses) {
  KeyStore::machine().set("SOFTWARE\\QUARVEX\\SCR\\testmode", KeyValue::text("0"));
  Child setter([&] { return scls_scr_setval(&context_, &error_, "TestMode", "1"); });
  EXPECT_EQ(0, setter.wait());
  EXPECT_EQ(0, read("testmode"));
  EXPECT_STREQ("1", value_);
  EXPECT_EQ(1u, length_);
  EXPECT_EQ(2, read("testmode", 1));
}

TEST_F(NamedValuesTest, LiveFromCreationToRemoval) {
  const auto create = [&](const char* id) { return scls_scr_create(&context_, &error_, id); };
  const auto set = [&](const std::string& value) {
    return scls_scr_setval(&context_, &error_, "abcdefgh", value.c_str());
  };
  for (const auto& [id, result] : {std::pair("abcdefghi", 2), std::pair("abc1", 5), std::pair("Abc", 5)}) {
    EXPECT_EQ(create(id), result) << id;
  }
  EXPECT_EQ(read("abcdefgh"), 8);
  EXPECT_EQ(set("x"), 8);
  EXPECT_EQ(create("abcdefgh"), 0);
  EXPECT_EQ(read("abcdefgh"), 5);
  EXPECT_EQ(set(std::string(256, 'x')), 2);
  EXPECT_EQ(set("a\tb"), 5);
  EXPECT_EQ(set(std::string(255, 'x')), 0);
  EXPECT_EQ(create("abcdefgh"), 8);
  EXPECT_EQ(read("abcdefgh"), 0);
  EXPECT_EQ(length_, 255u);
  EXPECT_EQ(scls_scr_destroy(&context_, &error_, "abcdefgh"), 0);
  EXPECT_EQ(scls_scr_destroy(&context_, &error_, "abcdefgh"), 8);
}

TEST_F(NamedValuesTest, OnlyAdministratorsAddAndRemoveIds) {
  if (::getuid() != 0) GTEST_SKIP() << "only root can become another user";
  ASSERT_EQ(scls_scr_create(&context_, &error_, "mine"), 0);
  ASSERT_EQ(scls_scr_setval(&context_, &error_, "mine", "1"), 0);
  Child stranger(
      [&] {
        const bool refused = scls_scr_create(&context_, &error_, "other") == 1 &&
                             scls_scr_destroy(&context_, &error_, "mine") == 1 &&
                             scls_scr_setval(&context_, &error_, "mine", "2") == 1;
        return refused ? read("mine") : 9;
      },
      "nobody");
  EXPECT_EQ(stranger.wait(), 0);
  EXPECT_EQ(read("mine"), 0);
  EXPECT_STREQ(value_, "1");
}

}  // namespace
}  // namespace qvx

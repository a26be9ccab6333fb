#include <gtest/gtest.h>

#include <cstdlib>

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

}  // namespace
}  // namespace qvx

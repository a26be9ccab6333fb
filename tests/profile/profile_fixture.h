#pragma once

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "qvx/clskiveo_profile.h"
#include "qvx/clskiveo_tools.h"
#include "support/profile_home.h"

namespace qvx::profile_test {

/// A test with a context that needs no communication, discovery or keys, unless it wants more.
class ProfileTest : public testing::Test {
 protected:
  static constexpr uint32_t kAlone = CLSKIVEO_NO_ZELK | CLSKIVEO_NO_DISCOVERY;

  explicit ProfileTest(uint32_t flags = kAlone, uint32_t identity = CLSKIVEO_PEER) {
    if (!(flags & CLSKIVEO_NO_ZELK)) home_.add_wallets();
    EXPECT_EQ(clskiveo_Init(&context_, flags, identity, 0, nullptr), 0u);
  }
  ~ProfileTest() override {
    for (clskiveop* profile : profiles_) clskiveo_profileDestroy(profile);
    clskiveo_Term(context_);
  }

  clskiveop* make(const std::string& text = "") {
    clskiveop* profile = nullptr;
    EXPECT_EQ(clskiveo_makeProfile(context_, &profile), 0u);
    EXPECT_EQ(clskiveo_profileSetXmlText(profile, text.c_str()), 0u);
    return keep(profile);
  }
  clskiveop* keep(clskiveop* profile) { return profiles_.emplace_back(profile); }

  /// Takes a text over and releases it.
  std::string taken(char* text) {
    const std::string copy = text ? text : "(null)";
    if (text) clskiveoFree(text, context_);
    return copy;
  }

  static std::string text_of(clskiveop* profile) {
    const char* text;
    uint32_t length;
    EXPECT_EQ(clskiveo_profileGetXmlTextRef(profile, &text, &length), 0u);
    return {text ? text : "", length};
  }

  ProfileHome home_;
  clskiveocx* context_ = nullptr;

 private:
  std::vector<clskiveop*> profiles_;
};

inline constexpr clsxutil_step kRoot{"Kiveo-Profile", 13, CLSKIVEO_PROFILE_URI, 0, 0};
inline constexpr clsxutil_step kCss{"CSS-Profile", 11, CLSKIVEO_SECTION_URI, 0, 0};

}  // namespace qvx::profile_test

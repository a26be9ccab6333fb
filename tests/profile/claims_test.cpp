// What messages claim of their sender.

#include "profile/daemon/claims.h"

#include "profile/core/calls.h"
#include "profile/profile_fixture.h"

namespace qvx::profile_test {
namespace {

struct ProfileClaims : ProfileTest {
  /// "host authority cluster version", or the result and that.
  std::string completed(profile::Claims claims, const char* text) {
    const auto context = profile::look_up<profile::Context>(context_);
    profile::Profile profile(context);
    if (text) profile.set_text(text);
    const uint32_t result =
        profile::result_of([&] { profile::complete(claims, *context, text ? &profile : nullptr); });
    const std::string host = claims.host == context->host ? "(host)" : claims.host;
    return (result ? std::to_string(result) + " " : "") + host + " " + claims.authority + " " +
           claims.cluster + " " + claims.version;
  }
};

TEST_F(ProfileClaims, come_from_the_caller_or_the_context_or_the_profile) {
  const std::string text = profile_text();
  EXPECT_EQ(completed({}, nullptr), "(host) CN=Kiveo_peer * *");
  EXPECT_EQ(completed({}, text.c_str()), "(host) CN=Kiveo_peer clu 7");
  EXPECT_EQ(completed({"h", "c", "a", "v"}, text.c_str()), "h a c v");
  EXPECT_EQ(completed({"h", "", "a", "v"}, "<a/>"), "27 h a  v");
  EXPECT_EQ(completed({"h", "c", "a", ""}, "<a/>"), "27 h a c ");
}

}  // namespace
}  // namespace qvx::profile_test

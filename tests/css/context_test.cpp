#include <gtest/gtest.h>

#include <thread>

#include "css/daemon_address.h"
#include "css/scripted_peer.h"

namespace qvx::css {
namespace {

using Types = std::vector<uint16_t>;

TEST(Context, IntroducesTheProcessOnce) {
  ScriptedPeer daemon;
  const std::string id = std::to_string(::getpid());
  const TestContext first(CLSSS_AGENT), second;
  EXPECT_EQ(daemon.types(), (Types{3, 30}));
  const size_t list = 92 + id.size();
  Bytes expected = Bytes::request(3, 168).u32(72, 92).u32(76, uint32_t(id.size())).u16(80, 92);
  expected.u16(84, uint16_t(list)).u16(86, 12).u16(88, 1).text(92, id);
  for (uint16_t i = 0; i < 6; ++i) expected.u16(list + 2 * i, i == 0 ? 5 : i);
  EXPECT_EQ(daemon.sent(3)[0], std::string(expected));
  EXPECT_EQ(daemon.sent(30)[0], std::string(Bytes::request(30, 80).u16(64, 4).u16(72, 80).u16(74, 80)));
}

}  // namespace
}  // namespace qvx::css

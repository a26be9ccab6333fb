#include <gmock/gmock.h>

#include "qvx/clsss_maintenance.h"
#include "scripted_peer.h"

using testing::ElementsAre;

namespace qvx::css {
namespace {

std::string maintenance(uint32_t group, uint32_t bits) {
  return Bytes::request(17, 64).u32(56, group).u32(60, bits);
}

TEST(Maintenance, TellsTheDaemon) {
  ScriptedPeer daemon;
  const TestContext context;
  for (const uint32_t flags : {0, 1, 2, 3}) EXPECT_EQ(clssshutdown(context, flags), 0u);
  for (const uint32_t flags : {0, 1, 4}) EXPECT_EQ(clsssdebug(context, flags), 0u);
  daemon.answer(17, Bytes::reply(17, 56, 0));
  EXPECT_EQ(clsssMaintOperation(context, 6, 0), 0u);
  daemon.answer(17, Bytes::reply(17, 56, 1));
  EXPECT_EQ(clsssMaintOperation(context, 6, 0), CLSSRET_FAILURE);
  EXPECT_THAT(daemon.sent(17), ElementsAre(maintenance(1, 0), maintenance(1, 1), maintenance(1, 8),
                                           maintenance(1, 1), maintenance(3, 4), maintenance(3, 2),
                                           maintenance(3, 0x20), maintenance(4, 0x10), maintenance(4, 0x10)));
  EXPECT_EQ(clssshutdown(nullptr, 0), CLSSRET_FAILURE);
}

TEST(Maintenance, InvalidatesNodes) {
  ScriptedPeer daemon;
  const TestContext context;
  uint8_t nodes[32] = {5};
  EXPECT_EQ(clsssinvalidate(context, nodes, 0x32), CLSSRET_BADARG);
  EXPECT_EQ(clsssinvalidate(context, nodes, 0x10), 0u);
  EXPECT_TRUE(daemon.sent(18).empty());
  daemon.answer(18, Bytes::reply(18, 56, -14));
  EXPECT_EQ(clsssinvalidate(context, nodes, 0x12), CLSSRET_BUSY);
  EXPECT_THAT(daemon.sent(18),
              ElementsAre(std::string(Bytes::request(18, 96).u32(56, 0x10).u32(60, 256).u32(64, 5))));
}

TEST(Maintenance, InjectsFaults) {
  ScriptedPeer daemon;
  const TestContext context;
  clsssfault fault{.kind = 7, .detail = 8, .data = {9}};
  EXPECT_EQ(clsssfaultinject(context, &fault), 0u);
  EXPECT_THAT(daemon.sent(23),
              ElementsAre(std::string(Bytes::request(23, 328).u32(56, 7).u32(60, 8).u32(64, 9))));
  fault = {.kind = 3, .detail = 1, .data = {}};
  EXPECT_EQ(clsssfaultinject(context, &fault), 0u);
  uint32_t value = 0;
  EXPECT_EQ(clsssgeticin(context, &value, 0), CLSSRET_COMM);
}

TEST(Attributes, AreTheLimitsOfTheClient) {
  ScriptedPeer daemon;
  const TestContext context;
  uint32_t value = 0;
  for (const auto& [attribute, limit] :
       {std::pair(1u, 256u), {3u, 256u}, {4u, 256u}, {5u, 512u}, {15u, 16u}}) {
    EXPECT_EQ(clsssattrib(nullptr, context, attribute, &value), 0u);
    EXPECT_EQ(value, limit) << attribute;
  }
  EXPECT_EQ(clsssattrib(nullptr, context, 0, &value), CLSSRET_FAILURE);
  EXPECT_EQ(clsssattrib(nullptr, context, 16, &value), CLSSRET_FAILURE);
  EXPECT_EQ(clsssattrib(nullptr, nullptr, 1, &value), CLSSRET_FAILURE);
  EXPECT_EQ(clsssattrib(nullptr, context, 1, nullptr), CLSSRET_BADARG);
}

TEST(Attributes, InterconnectInformationMayBeUnknown) {
  ScriptedPeer daemon;
  const TestContext context;
  uint32_t value = 0;
  for (const auto& [status, code] :
       {std::pair(0, CLSSRET_SUCCESS), {-1, CLSSRET_NOTSUPPORTED}, {-2, CLSSRET_COMM}}) {
    daemon.answer(24, Bytes::reply(24, 64, status).u32(60, 12));
    EXPECT_EQ(clsssgeticin(context, &value, 0), uint32_t(code));
  }
  EXPECT_EQ(value, 12u);
}

TEST(LanguageData, IsHandedOutWhenItHasCome) {
  ScriptedPeer daemon;
  const TestContext context;
  void* data = nullptr;
  EXPECT_EQ(clsssGetNLSData(context, &data), CLSSRET_NOMSG);
  const auto message = [](uint32_t length) {
    return Bytes::reply(43, 92).u32(72, 80).u32(80, length).u32(84, 7).text(88, "text");
  };
  for (const uint32_t length : {12u, 13u, 0xffffffffu}) {  // what is cut off has the length that is there
    daemon.say(0, message(length));
    ASSERT_EQ(clsssGetNLSData(context, &data), 0u);
    EXPECT_EQ(std::memcmp(data, "\x0c\0\0\0\x07\0\0\0text", 12), 0);
    EXPECT_EQ(clsssDestroyNLSData(context, data), 0u);
  }
  daemon.say(0, Bytes::reply(43, 92).u32(72, 88));
  EXPECT_EQ(clsssGetNLSData(context, &data), CLSSRET_COMM);
  EXPECT_EQ(data, nullptr);
}

}  // namespace
}  // namespace qvx::css

#include "css/groups/group_requests.h"

#include <gtest/gtest.h>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/scripted_peer.h"

namespace qvx::css {
namespace {

struct GroupRequests : testing::Test {
  uint32_t join(uint32_t member = Registration::kAnyMember) {
    group->member = member;
    return code_of([&] { clssgsGroupJoin(*group, 0); });
  }

  ScriptedPeer daemon;
  TestContext context;
  std::shared_ptr<Registration> group =
      std::make_shared<Registration>(look_up<Context>(context), Registration::Kind::group, "name");
};

TEST_F(GroupRequests, WaitUntilTheDaemonIsActive) {
  int attempts = 0;
  daemon.answer(6, [&](const ScriptedPeer::Sent&) {
    return std::vector<std::string>{Bytes::reply(6, 540, ++attempts < 3 ? -17 : 0).u32(56, 2)};
  });
  EXPECT_EQ(join(), 0u);
  EXPECT_EQ(daemon.slept(), (std::vector<uint32_t>{1000, 1000}));
}

TEST_F(GroupRequests, SayWhyNobodyIsLetIn) {
  const std::pair<int32_t, uint32_t> rows[] = {{-16, CLSSRET_SHUTDOWN},
                                               {-15, CLSSRET_RANGE},
                                               {-12, CLSSRET_BUSY},
                                               {-10, CLSSRET_INUSE},
                                               {-1, CLSSRET_FAILURE}};
  for (const auto& [status, code] : rows) {
    daemon.answer(6, Bytes::reply(6, 540, status));
    EXPECT_EQ(join(), code);
    EXPECT_EQ(join(3), code);
  }
}

TEST_F(GroupRequests, SayWhyAPropertyStays) {
  const std::pair<int32_t, uint32_t> rows[] = {{0, 0},
                                               {-3, CLSSRET_NOTSUPPORTED},
                                               {-7, CLSSRET_NOTFOUND},
                                               {-16, CLSSRET_SHUTDOWN},
                                               {-1, CLSSRET_COMM}};
  ASSERT_EQ(join(), 0u);
  for (const auto& [status, code] : rows) {
    daemon.answer(42, Bytes::reply(42, 56, status));
    EXPECT_EQ(code_of([&] { clssgsUpdateGroupProperty(*group, GroupProperty::master, member_value(3, 0)); }),
              code);
  }
  const std::string longest(65'451, 'x');
  daemon.answer(42, Bytes::reply(42, 56));
  const auto write = [&](const std::string& data) {
    return code_of([&] { clssgsUpdateGroupProperty(*group, GroupProperty::public_data, data_value(data)); });
  };
  EXPECT_EQ(write(longest), 0u);
  EXPECT_EQ(write(longest + "x"), uint32_t(CLSSRET_BADARG));
}

}  // namespace
}  // namespace qvx::css

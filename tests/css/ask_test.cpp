#include "css/daemon/ask.h"

#include <gmock/gmock.h>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/scripted_peer.h"

namespace qvx::css {
namespace {

/// A text takes as much of the subject as it has places for.
TEST(Ask, TracesWhyThereIsNoAnswer) {
  static constexpr Question kWhole{99, "whole: %s of %s, rc %d", {}};
  static constexpr Question kPart{99, "part: %s, rc %d", {}};
  static constexpr Question kCode{99, "code: rc %d", {}};
  ScriptedPeer daemon;
  TestContext context;
  const auto found = look_up<Context>(context);
  daemon.hang_up(0);
  for (const Question& question : {kWhole, kPart, kCode}) {
    EXPECT_THROW(ask(found->global->daemon(), question, Request(99), {"lid", "pot"}), Failure);
  }
  context.end();
  const std::string text = logged();
  for (const char* line : {"whole: lid of pot, rc 3", "part: lid, rc 3", "code: rc 3"})
    EXPECT_THAT(text, testing::HasSubstr(line));
}

}  // namespace
}  // namespace qvx::css

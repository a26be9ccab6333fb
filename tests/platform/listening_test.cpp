#include "platform/listening.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <chrono>
#include <thread>

#include "platform/unique_fd.h"

namespace qvx {
namespace {

/// Each look costs a server time, so only a signal makes it look once more without a reason.
TEST(Listening, LetsAServerWaitWithoutALimitAfterEventsButNotAfterASignal) {
  const UniqueFd socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const sockaddr nameless{AF_UNIX, {}};  // the kernel finds a name
  ASSERT_EQ(::bind(socket.get(), &nameless, sizeof nameless.sa_family), 0);
  const Listening listening(socket.get());
  using LastWait = Listening::LastWait;
  for (const auto last : {LastWait::in_time, LastWait::with_events, LastWait::interrupted}) {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // until the coarse clock has gone on
    EXPECT_EQ(Listening::renew_all(last).is_never(), last != LastWait::interrupted) << int(last);
  }
}

}  // namespace
}  // namespace qvx

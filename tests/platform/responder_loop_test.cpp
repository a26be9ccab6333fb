#include "platform/responder_loop.h"

#include <avahi-common/timeval.h>
#include <gtest/gtest.h>
#include <poll.h>

namespace qvx {
namespace {

/// Something that wants to be called again at once, as libdbus does for each message.
struct Messages {
  int left, calls = 0;

  static void next(AvahiTimeout* timeout, void* argument) {
    auto* self = static_cast<Messages*>(argument);
    ++self->calls;
    const timeval at_once{};
    if (--self->left > 0) self->poll->timeout_update(timeout, &at_once);
  }
  const AvahiPoll* poll = nullptr;
};

bool is_readable(ResponderLoop& loop) {
  pollfd socket = {loop.fd(), POLLIN, 0};
  return ::poll(&socket, 1, 1000) == 1;
}

TEST(ResponderLoop, TakesAllMessagesInOneRunButLeavesAnEndlessStreamForTheNext) {
  for (const auto& [messages, first_run] : {std::pair(40, 40), std::pair(1'000'000, 100)}) {
    ResponderLoop loop;
    Messages stream{.left = messages, .poll = loop.poll()};
    const timeval at_once{};
    AvahiTimeout* const timeout = loop.poll()->timeout_new(loop.poll(), &at_once, Messages::next, &stream);
    ASSERT_TRUE(is_readable(loop));
    loop.run();
    EXPECT_EQ(stream.calls, first_run);
    if (stream.left > 0) {
      EXPECT_TRUE(is_readable(loop));
    }
    loop.poll()->timeout_free(timeout);
  }
}

}  // namespace
}  // namespace qvx

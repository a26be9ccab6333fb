#include "platform/responder_loop.h"

#include <avahi-common/timeval.h>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>

#include <cerrno>

#include "platform/unique_fd.h"

static int refusals = 0;  ///< how many descriptors the kernel has no room for

extern "C" int epoll_ctl(int epoll, int change, int fd, epoll_event* event) noexcept {
  static const auto real = reinterpret_cast<decltype(&::epoll_ctl)>(::dlsym(RTLD_NEXT, "epoll_ctl"));
  if (change != EPOLL_CTL_ADD || refusals == 0) return real(epoll, change, fd, event);
  --refusals;
  errno = ENOSPC;
  return -1;
}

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

TEST(ResponderLoop, WatchesWhatTheKernelHadNoRoomForAtFirst) {
  ResponderLoop loop;
  const UniqueFd answer(::eventfd(1, EFD_CLOEXEC));
  int calls = 0;
  refusals = 2;
  AvahiWatch* const watch = loop.poll()->watch_new(
      loop.poll(), answer.get(), AVAHI_WATCH_IN,
      [](AvahiWatch*, int fd, AvahiWatchEvent, void* calls) {
        eventfd_t count;
        *static_cast<int*>(calls) += ::eventfd_read(fd, &count) == 0;
      },
      &calls);
  for (int look = 1; look <= 2; ++look) {
    EXPECT_EQ(calls, 0);
    ASSERT_TRUE(is_readable(loop));
    loop.run();
  }
  EXPECT_EQ(calls, 1);
  loop.poll()->watch_free(watch);
}

}  // namespace
}  // namespace qvx

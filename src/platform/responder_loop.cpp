#include "platform/responder_loop.h"

#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>

#include <algorithm>
#include <new>
#include <optional>

#include "platform/error.h"

// The types that Avahi leaves to whoever runs its clients.

struct AvahiWatch {
  qvx::ResponderLoop* loop;
  int fd;
  uint32_t wanted;
  uint32_t happened;
  AvahiWatchCallback callback;
  void* argument;
  bool freed = false;
};

struct AvahiTimeout {
  qvx::ResponderLoop* loop;
  std::optional<int64_t> due;  // microseconds of the wall clock, which is Avahi's
  AvahiTimeoutCallback callback;
  void* argument;
  bool freed = false;
};

namespace qvx {
namespace {

static_assert(int(AVAHI_WATCH_IN) == int(EPOLLIN) && int(AVAHI_WATCH_OUT) == int(EPOLLOUT) &&
              int(AVAHI_WATCH_ERR) == int(EPOLLERR) && int(AVAHI_WATCH_HUP) == int(EPOLLHUP));

constexpr int64_t kSecond = 1'000'000;

std::optional<int64_t> time_of(const timeval* time) {
  if (!time) return std::nullopt;
  return time->tv_sec * kSecond + time->tv_usec;
}

int64_t wall_clock() {
  timespec now;
  ::clock_gettime(CLOCK_REALTIME, &now);
  return now.tv_sec * kSecond + now.tv_nsec / 1000;
}

}  // namespace

struct ResponderLoop::Hooks {
  static AvahiWatch* watch_new(const AvahiPoll* poll, int fd, AvahiWatchEvent events,
                               AvahiWatchCallback callback, void* argument) {
    auto* loop = static_cast<ResponderLoop*>(poll->userdata);
    try {
      loop->watches_.push_back(std::unique_ptr<AvahiWatch>(
          new AvahiWatch{loop, fd, static_cast<uint32_t>(events), 0, callback, argument}));
    } catch (const std::bad_alloc&) {
      return nullptr;
    }
    loop->watch_descriptor(fd);
    return loop->watches_.back().get();
  }
  static void watch_update(AvahiWatch* watch, AvahiWatchEvent events) {
    watch->wanted = events;
    watch->loop->watch_descriptor(watch->fd);
  }
  static AvahiWatchEvent watch_get_events(AvahiWatch* watch) {
    return static_cast<AvahiWatchEvent>(watch->happened);
  }
  static void watch_free(AvahiWatch* watch) {
    watch->freed = true;
    watch->loop->watch_descriptor(watch->fd);
  }

  static AvahiTimeout* timeout_new(const AvahiPoll* poll, const timeval* time, AvahiTimeoutCallback callback,
                                   void* argument) {
    auto* loop = static_cast<ResponderLoop*>(poll->userdata);
    try {
      loop->timeouts_.push_back(
          std::unique_ptr<AvahiTimeout>(new AvahiTimeout{loop, time_of(time), callback, argument}));
    } catch (const std::bad_alloc&) {
      return nullptr;
    }
    loop->set_timer();
    return loop->timeouts_.back().get();
  }
  static void timeout_update(AvahiTimeout* timeout, const timeval* time) {
    timeout->due = time_of(time);
    timeout->loop->set_timer();
  }
  static void timeout_free(AvahiTimeout* timeout) {
    timeout->freed = true;
    timeout->due.reset();
    timeout->loop->set_timer();
  }
};

ResponderLoop::ResponderLoop()
    : poll_{this,
            Hooks::watch_new,
            Hooks::watch_update,
            Hooks::watch_get_events,
            Hooks::watch_free,
            Hooks::timeout_new,
            Hooks::timeout_update,
            Hooks::timeout_free},
      epoll_(::epoll_create1(EPOLL_CLOEXEC)),
      timer_(::timerfd_create(CLOCK_REALTIME, TFD_CLOEXEC | TFD_NONBLOCK)),
      flag_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  if (!epoll_ || !timer_ || !flag_) throw_system_error("epoll_create1");
  for (const int fd : {timer_.get(), flag_.get()}) {
    epoll_event event = {.events = EPOLLIN, .data = {.fd = fd}};
    if (::epoll_ctl(epoll_.get(), EPOLL_CTL_ADD, fd, &event) < 0) throw_system_error("epoll_ctl");
  }
}

ResponderLoop::~ResponderLoop() = default;

/// The kernel knows a descriptor once, however many watches there are for it.
void ResponderLoop::watch_descriptor(int fd) {
  uint32_t events = 0;
  for (const auto& watch : watches_) {
    if (watch->fd == fd && !watch->freed) events |= watch->wanted;
  }
  epoll_event event = {.events = events, .data = {.fd = fd}};
  if (events == 0) {
    ::epoll_ctl(epoll_.get(), EPOLL_CTL_DEL, fd, &event);
  } else if (::epoll_ctl(epoll_.get(), EPOLL_CTL_MOD, fd, &event) < 0) {
    ::epoll_ctl(epoll_.get(), EPOLL_CTL_ADD, fd, &event);
  }
}

void ResponderLoop::set_timer() {
  std::optional<int64_t> first;
  for (const auto& timeout : timeouts_) {
    if (timeout->due && (!first || *timeout->due < *first)) first = timeout->due;
  }
  itimerspec time = {};  // switches the timer off, so "at once" must be another time than 0
  if (first) {
    const int64_t due = std::max<int64_t>(*first, 1);
    time.it_value = {due / kSecond, due % kSecond * 1000};
  }
  ::timerfd_settime(timer_.get(), TFD_TIMER_ABSTIME, &time, nullptr);
}

void ResponderLoop::run() {
  epoll_event ready[8];
  const int count = ::epoll_wait(epoll_.get(), ready, std::size(ready), 0);
  for (int i = 0; i < count; ++i) {
    for (const auto& watch : watches_) {
      if (watch->fd != ready[i].data.fd || watch->freed) continue;
      watch->happened = ready[i].events & (watch->wanted | EPOLLERR | EPOLLHUP);
      if (watch->happened == 0) continue;
      watch->callback(watch.get(), watch->fd, static_cast<AvahiWatchEvent>(watch->happened), watch->argument);
      watch->happened = 0;
    }
  }

  const int64_t now = wall_clock();
  for (const auto& timeout : timeouts_) {
    if (!timeout->due || *timeout->due > now) continue;
    timeout->due.reset();
    timeout->callback(timeout.get(), timeout->argument);
  }

  watches_.remove_if([](const auto& watch) { return watch->freed; });
  timeouts_.remove_if([](const auto& timeout) { return timeout->freed; });
  set_timer();
}

void ResponderLoop::raise() noexcept { ::eventfd_write(flag_.get(), 1); }

void ResponderLoop::lower() noexcept {
  eventfd_t count;
  ::eventfd_read(flag_.get(), &count);
}

}  // namespace qvx

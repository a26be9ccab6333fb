#include "platform/responder_loop.h"

#include <fcntl.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/timerfd.h>

#include <algorithm>
#include <cerrno>
#include <new>
#include <optional>

#include "platform/error.h"
#include "platform/file_mark.h"
#include "platform/fork.h"

// The types that Avahi leaves to whoever runs its clients.

struct AvahiWatch {
  qvx::ResponderLoop* loop;
  int fd;
  qvx::FileMark file;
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
constexpr int64_t kPause = kSecond / 10;  // before the kernel is asked again for what it had no room for
constexpr size_t kSpare = 8;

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
  /// Moves one that is free to those in use. More than a client's usual few need memory; null without.
  template <class Item>
  static Item* take(std::list<Item>& spare, std::list<Item>& used) {
    try {
      if (spare.empty()) spare.emplace_back();
    } catch (const std::bad_alloc&) {
      return nullptr;
    }
    used.splice(used.end(), spare, spare.begin());
    return &used.back();
  }

  template <class Item>
  static void collect(std::list<Item>& used, std::list<Item>& spare) {
    for (auto item = used.begin(); item != used.end();) {
      const auto next = std::next(item);
      if (item->freed) spare.splice(spare.end(), used, item);
      item = next;
    }
  }

  static AvahiWatch* watch_new(const AvahiPoll* poll, int fd, AvahiWatchEvent events,
                               AvahiWatchCallback callback, void* argument) {
    auto* loop = static_cast<ResponderLoop*>(poll->userdata);
    AvahiWatch* watch = take(loop->spare_watches_, loop->watches_);
    if (!watch) return nullptr;
    *watch = {loop, fd, FileMark(fd), static_cast<uint32_t>(events), 0, callback, argument};
    loop->watch_descriptor(fd);
    return watch;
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
    watch->loop->give_back();
  }

  static AvahiTimeout* timeout_new(const AvahiPoll* poll, const timeval* time, AvahiTimeoutCallback callback,
                                   void* argument) {
    auto* loop = static_cast<ResponderLoop*>(poll->userdata);
    AvahiTimeout* timeout = take(loop->spare_timeouts_, loop->timeouts_);
    if (!timeout) return nullptr;
    *timeout = {loop, time_of(time), callback, argument};
    loop->set_timer();
    return timeout;
  }
  static void timeout_update(AvahiTimeout* timeout, const timeval* time) {
    timeout->due = time_of(time);
    timeout->loop->set_timer();
  }
  static void timeout_free(AvahiTimeout* timeout) {
    timeout->freed = true;
    timeout->due.reset();
    timeout->loop->set_timer();
    timeout->loop->give_back();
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
      spare_watches_(kSpare),
      spare_timeouts_(kSpare),
      process_(fork_depth()) {
  if (!open()) throw_system_error("epoll_create1");
}

ResponderLoop::~ResponderLoop() = default;

int ResponderLoop::fd() noexcept {
  take_over();
  return epoll_.get();
}

/// Says no, with the reason in errno, when one of the descriptors is missing.
bool ResponderLoop::open() {
  epoll_.reset(::epoll_create1(EPOLL_CLOEXEC));
  timer_.reset(::timerfd_create(CLOCK_REALTIME, TFD_CLOEXEC | TFD_NONBLOCK));
  flag_.reset(::eventfd(is_raised_, EFD_CLOEXEC | EFD_NONBLOCK));
  if (!epoll_ || !timer_ || !flag_) return false;
  for (const int fd : {timer_.get(), flag_.get()}) {
    epoll_event event = {.events = EPOLLIN, .data = {.fd = fd}};
    if (::epoll_ctl(epoll_.get(), EPOLL_CTL_ADD, fd, &event) < 0) return false;
  }
  return true;
}

/// A forked process shares its parent's descriptors, and would change what the parent waits for. From now on
/// it has its own, under the same number for callers.
void ResponderLoop::take_over() noexcept {
  if (process_ == fork_depth()) return;
  process_ = fork_depth();
  UniqueFd parents(epoll_.release());
  if (open() && ::dup3(epoll_.get(), parents.get(), O_CLOEXEC) >= 0) epoll_ = std::move(parents);
  watch_all();
  set_timer();
}

bool ResponderLoop::has_lost_client() noexcept {
  const auto is_lost = [](const AvahiWatch& watch) { return !watch.freed && !watch.file.is_on(watch.fd); };
  if (std::none_of(watches_.begin(), watches_.end(), is_lost)) return false;
  watches_.clear();
  timeouts_.clear();
  for (UniqueFd* const closed : {&epoll_, &timer_, &flag_}) closed->release();
  process_ = fork_depth();
  open();
  return true;
}

/// The kernel knows a descriptor once, however many watches there are for it.
void ResponderLoop::watch_descriptor(int fd) {
  take_over();
  uint32_t events = 0;
  for (const AvahiWatch& watch : watches_) {
    if (watch.fd == fd && !watch.freed) events |= watch.wanted;
  }
  epoll_event event = {.events = events, .data = {.fd = fd}};
  if (events == 0) {
    ::epoll_ctl(epoll_.get(), EPOLL_CTL_DEL, fd, &event);
  } else if (::epoll_ctl(epoll_.get(), EPOLL_CTL_MOD, fd, &event) < 0 &&
             ::epoll_ctl(epoll_.get(), EPOLL_CTL_ADD, fd, &event) < 0 &&
             (errno == ENOMEM || errno == ENOSPC)) {
    lacks_watches_ = true;
    set_timer();
  }
}

void ResponderLoop::watch_all() {
  lacks_watches_ = false;
  for (const AvahiWatch& watch : watches_) watch_descriptor(watch.fd);
}

void ResponderLoop::set_timer() {
  take_over();
  std::optional<int64_t> first;
  if (lacks_watches_) first = wall_clock() + kPause;
  for (const AvahiTimeout& timeout : timeouts_) {
    if (timeout.due && (!first || *timeout.due < *first)) first = timeout.due;
  }
  itimerspec time = {};  // switches the timer off, so "at once" must be another time than 0
  if (first) {
    const int64_t due = std::max<int64_t>(*first, 1);
    time.it_value = {due / kSecond, due % kSecond * 1000};
  }
  ::timerfd_settime(timer_.get(), TFD_TIMER_ABSTIME, &time, nullptr);
}

void ResponderLoop::give_back() {
  if (in_pass_) return;
  Hooks::collect(watches_, spare_watches_);
  Hooks::collect(timeouts_, spare_timeouts_);
}

void ResponderLoop::run() {
  constexpr int kMostPasses = 100;  // libdbus hands out one message in each
  for (int i = 0; i < kMostPasses && run_once(); ++i) {
  }
}

/// Says whether there was anything to do.
bool ResponderLoop::run_once() {
  take_over();
  if (lacks_watches_) watch_all();
  bool called = false;
  in_pass_ = true;
  epoll_event ready[8];
  const int count = ::epoll_wait(epoll_.get(), ready, std::size(ready), 0);
  for (int i = 0; i < count; ++i) {
    for (AvahiWatch& watch : watches_) {
      if (watch.fd != ready[i].data.fd || watch.freed) continue;
      watch.happened = ready[i].events & (watch.wanted | EPOLLERR | EPOLLHUP);
      if (watch.happened == 0) continue;
      called = true;
      watch.callback(&watch, watch.fd, static_cast<AvahiWatchEvent>(watch.happened), watch.argument);
      watch.happened = 0;
    }
  }

  const int64_t now = wall_clock();
  for (AvahiTimeout& timeout : timeouts_) {
    if (!timeout.due || *timeout.due > now) continue;
    called = true;
    timeout.due.reset();
    timeout.callback(&timeout, timeout.argument);
  }

  in_pass_ = false;
  give_back();
  set_timer();
  return called;
}

void ResponderLoop::raise() noexcept {
  take_over();
  is_raised_ = true;
  ::eventfd_write(flag_.get(), 1);
}

void ResponderLoop::lower() noexcept {
  take_over();
  is_raised_ = false;
  eventfd_t count;
  ::eventfd_read(flag_.get(), &count);
}

}  // namespace qvx

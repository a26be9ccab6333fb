#include "platform/poller.h"

#include <sys/epoll.h>
#include <sys/eventfd.h>

#include <algorithm>

#include "platform/error.h"

namespace qvx {
namespace {

constexpr uint64_t kWaker = UINT64_MAX;
constexpr size_t kMostEvents = 64;

}  // namespace

Poller::Poller() : epoll_(::epoll_create1(EPOLL_CLOEXEC)), waker_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  if (!epoll_ || !waker_) throw_system_error("poller");
  watch(waker_.get(), kWaker, true, false);
}

void Poller::watch(int fd, uint64_t number, bool readable, bool writable) {
  epoll_event event{};
  event.events = (readable ? uint32_t(EPOLLIN | EPOLLRDHUP) : 0u) | (writable ? uint32_t(EPOLLOUT) : 0u);
  event.data.u64 = number;
  if (::epoll_ctl(epoll_.get(), EPOLL_CTL_MOD, fd, &event) == 0) return;
  if (errno != ENOENT || ::epoll_ctl(epoll_.get(), EPOLL_CTL_ADD, fd, &event) != 0)
    throw_system_error("epoll_ctl");
}

void Poller::forget(int fd) { ::epoll_ctl(epoll_.get(), EPOLL_CTL_DEL, fd, nullptr); }

size_t Poller::wait(std::span<Event> events, Deadline deadline) {
  epoll_event found[kMostEvents];
  const int most = int(std::min(events.size(), kMostEvents));
  const int count = ::epoll_wait(epoll_.get(), found, most, deadline.poll_timeout());
  if (count < 0 && errno != EINTR) throw_system_error("epoll_wait");
  size_t filled = 0;
  for (int i = 0; i < count; ++i) {
    if (found[i].data.u64 == kWaker) {
      uint64_t calls;
      [[maybe_unused]] const ssize_t read = ::read(waker_.get(), &calls, sizeof calls);
      continue;
    }
    const bool broken = found[i].events & (EPOLLHUP | EPOLLERR);
    events[filled++] = {found[i].data.u64, broken || found[i].events & (EPOLLIN | EPOLLRDHUP),
                        broken || found[i].events & EPOLLOUT};
  }
  return filled;
}

void Poller::wake() {
  const uint64_t one = 1;
  [[maybe_unused]] const ssize_t written = ::write(waker_.get(), &one, sizeof one);
}

void Poller::leave_to_parent() {
  epoll_.reset();
  waker_.reset();
}

void Poller::begin_anew() {
  if (!epoll_) *this = Poller();
}

}  // namespace qvx

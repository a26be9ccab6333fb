#include "platform/poller.h"

#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/stat.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>

#include "platform/error.h"
#include "platform/fork.h"
#include "platform/kernel_file.h"
#include "platform/split.h"
#include "platform/text.h"

namespace qvx {
namespace {

constexpr uint64_t kWaker = UINT64_MAX;
constexpr size_t kMostEvents = 64;

}  // namespace

Poller::Poller()
    : epoll_(::epoll_create1(EPOLL_CLOEXEC)),
      waker_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      process_(fork_depth()) {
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

void Poller::take_over() {
  if (process_ == fork_depth()) return;
  Poller own;
  const std::string watched = read_kernel_file(format("/proc/self/fdinfo/%d", epoll_.get()));
  for (const std::string& line : split(watched, "\n")) {
    int fd;
    uint32_t events;
    uint64_t number;
    unsigned long file;
    constexpr const char* kForm = "tfd: %d events: %" SCNx32 " data: %" SCNx64 " pos:%*d ino:%lx";
    if (std::sscanf(line.c_str(), kForm, &fd, &events, &number, &file) != 4) continue;
    // The parent may have other files by now.
    struct stat found;
    if (number == kWaker || ::fstat(fd, &found) != 0 || found.st_ino != file) continue;
    own.watch(fd, number, events & EPOLLIN, events & EPOLLOUT);
  }
  *this = std::move(own);
}

}  // namespace qvx

#include "platform/stop_sign.h"

#include <limits.h>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace qvx {

void StopSign::give() {
  is_given_ = true;
  ::syscall(SYS_futex, &is_given_, FUTEX_WAKE_PRIVATE, INT_MAX, nullptr, nullptr, 0);
}

bool StopSign::await(Deadline deadline) const {
  using std::chrono::nanoseconds, std::chrono::seconds;
  while (!is_given_ && !deadline.passed()) {
    const nanoseconds left = deadline.time() - Clock::now();
    const auto whole = std::chrono::floor<seconds>(left);
    const timespec limit{time_t(whole.count()), long((left - whole).count())};
    ::syscall(SYS_futex, &is_given_, FUTEX_WAIT_PRIVATE, 0, &limit, nullptr, 0);
  }
  return is_given_;
}

}  // namespace qvx

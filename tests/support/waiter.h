#pragma once

#include <atomic>
#include <fstream>
#include <functional>
#include <string>
#include <thread>

#include "platform/thread_id.h"

namespace qvx {

/// Whether a thread, of which this is the folder below /proc, sleeps or has ended.
inline bool sleeps(const std::string& thread) {
  std::ifstream file(thread + "/stat");
  std::string line;
  return !std::getline(file, line) || line.compare(line.rfind(')') + 2, 1, "S") == 0;
}

/// A thread that runs `body`, which is to wait for something. The constructor returns when it sleeps there.
/// Joined when it goes out of scope.
class Waiter {
 public:
  explicit Waiter(std::function<void()> body)
      : thread_([this, body = std::move(body)] {
          number_ = thread_id();
          body();
        }) {
    while (number_ == 0 || !sleeps("/proc/self/task/" + std::to_string(number_))) std::this_thread::yield();
  }

 private:
  std::atomic<pid_t> number_{0};
  std::jthread thread_;
};

}  // namespace qvx

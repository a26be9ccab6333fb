#pragma once

#include <atomic>
#include <fstream>
#include <functional>
#include <string>
#include <thread>

#include "platform/thread_id.h"

namespace qvx {

/// A thread that runs `body`, which is to wait for something. The constructor returns when it sleeps there.
/// Joined when it goes out of scope.
class Waiter {
 public:
  explicit Waiter(std::function<void()> body)
      : thread_([this, body = std::move(body)] {
          number_ = thread_id();
          body();
        }) {
    while (number_ == 0 || !sleeps()) std::this_thread::yield();
  }

 private:
  bool sleeps() const {
    std::ifstream file("/proc/self/task/" + std::to_string(number_) + "/stat");
    std::string line;
    if (!std::getline(file, line)) return true;  // it has ended: the test sees what came of it
    return line.compare(line.rfind(')') + 2, 1, "S") == 0;
  }

  std::atomic<pid_t> number_{0};
  std::jthread thread_;
};

}  // namespace qvx

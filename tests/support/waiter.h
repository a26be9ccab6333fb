#pragma once

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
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

/// Whether all other threads of this process sleep. One that waits for a processor doesn't.
inline bool other_threads_sleep() {
  const auto is_awake = [](const std::filesystem::path& thread) {
    return std::stoi(thread.filename()) != ::gettid() && !sleeps(thread);
  };
  return std::none_of(std::filesystem::directory_iterator("/proc/self/task"), {}, is_awake);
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

#pragma once

#include <mutex>
#include <string>
#include <vector>

namespace qvx {

/// What went wrong in the service since it last reported something; clsdfinalize names it.
class OwnErrors {
 public:
  enum Code { open_failed = 103, text_too_long = 104, write_failed = 105 };

  void add(Code code, const char* where) {
    const std::lock_guard lock(mutex_);
    if (errors_.size() < kMost) errors_.push_back("[" + std::to_string(code) + "] [" + where + "]");
  }
  void clear() {
    const std::lock_guard lock(mutex_);
    errors_.clear();
  }
  std::vector<std::string> all() const {
    const std::lock_guard lock(mutex_);
    return errors_;
  }

 private:
  static constexpr size_t kMost = 64;

  mutable std::mutex mutex_;
  std::vector<std::string> errors_;
};

}  // namespace qvx

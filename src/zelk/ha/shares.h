#pragma once

#include <cstddef>
#include <map>
#include <string>

namespace qvx::zelk::ha {

/// Counts what each host has of something that is limited. No host gets more than it leaves to all others.
class Shares {
 public:
  bool has_room(const std::string& host, size_t most) const {
    const auto found = taken_.find(host);
    return total_ + (found == taken_.end() ? 0 : found->second) < most;
  }
  void take(const std::string& host) {
    ++taken_[host];
    ++total_;
  }
  void give_back(const std::string& host) {
    const auto found = taken_.find(host);
    if (--found->second == 0) taken_.erase(found);
    --total_;
  }

 private:
  std::map<std::string, size_t> taken_;
  size_t total_ = 0;
};

}  // namespace qvx::zelk::ha

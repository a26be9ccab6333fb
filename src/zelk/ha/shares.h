#pragma once

#include <cstddef>
#include <map>
#include <string>

namespace qvx::zelk::ha {

/// Counts what each one has of something that is limited. Nobody gets more than he leaves to all others.
class Shares {
 public:
  bool has_room(const std::string& whose, size_t most) const {
    const auto found = taken_.find(whose);
    return total_ + (found == taken_.end() ? 0 : found->second) < most;
  }
  void take(const std::string& whose) {
    ++taken_[whose];
    ++total_;
  }
  void give_back(const std::string& whose) {
    const auto found = taken_.find(whose);
    if (--found->second == 0) taken_.erase(found);
    --total_;
  }

 private:
  std::map<std::string, size_t> taken_;
  size_t total_ = 0;
};

}  // namespace qvx::zelk::ha

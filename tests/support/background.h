#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <functional>

#include "support/child.h"

namespace qvx {

/// A daemon that goes into the background: `prepare` runs in its first process, then `serve` in a fork of
/// that, whose parent has ended or soon will. What they share is never destroyed.
class Background {
 public:
  Background(const std::function<void()>& prepare, const std::function<void()>& serve) {
    EXPECT_EQ(::pipe(verdict_), 0);
    Child first([&] {
      prepare();
      if (::fork() > 0) return int(testing::Test::HasFailure());
      constexpr unsigned kSeconds = 60;
      ::alarm(kSeconds);
      serve();
      const bool is_well = !testing::Test::HasFailure();
      return int(::write(verdict_[1], &is_well, 1) != 1);
    });
    EXPECT_EQ(first.wait(), 0);
    ::close(verdict_[1]);
  }
  Background(const Background&) = delete;
  ~Background() { ::close(verdict_[0]); }

  /// Waits for its end.
  bool ends_well() {
    bool is_well = false;
    return ::read(verdict_[0], &is_well, 1) == 1 && is_well;
  }

 private:
  int verdict_[2];
};

}  // namespace qvx

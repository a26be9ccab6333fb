#pragma once

#include <atomic>
#include <cstdint>

#include "platform/clock.h"

namespace qvx {

/// Ends the waits of any number of threads, for good. It has neither a lock nor a count of who waits, which a
/// forked process would find as its parent's threads left them.
class StopSign {
 public:
  void give();
  bool is_given() const { return is_given_; }

  /// Waits until it's given. Says whether that was in time.
  bool await(Deadline deadline) const;

 private:
  std::atomic<uint32_t> is_given_ = false;
};

}  // namespace qvx

#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

namespace qvx::profile {

/// The endpoints at which a context's calls may be waiting for a daemon. Threads may share it.
class OpenCalls {
 public:
  /// False when the context has ended: nobody would end the call.
  bool add(uint64_t endpoint);
  void remove(uint64_t endpoint);

  /// Ends the waits of all calls.
  void end();

 private:
  std::mutex mutex_;
  std::vector<uint64_t> endpoints_;
  bool has_ended_ = false;
};

}  // namespace qvx::profile

#pragma once

#include <sys/types.h>

#include <cstdint>
#include <memory>
#include <mutex>

#include "qvx/clsss.h"

namespace qvx::css {

/// The vendor's cluster manager as all contexts of the process use it (qvx/skgxn.h).
class Vendor {
 public:
  /// Whether there is one that can be used.
  static bool is_there();

  /// Throws Failure.
  Vendor(slosError* error, const clsssfunctions& functions, void* functions_context);
  Vendor(const Vendor&) = delete;
  ~Vendor();

  void* context() const { return context_.get(); }

  std::mutex mutex;  ///< held during every call of the cluster manager
  size_t member_context_size = 0;
  uint32_t member_limit = 0;  ///< of a group

 private:
  std::unique_ptr<const clsssfunctions> functions_;  ///< in use as long as the context
  std::unique_ptr<char[]> context_;
  pid_t maker_;
};

}  // namespace qvx::css

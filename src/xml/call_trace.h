#pragma once

#include <cstdint>

#include "qvx/clsxutil.h"

namespace qvx {

/// Where a call writes its traces.
struct TraceTarget {
  const clscb* cb;
  void* component;
  uint32_t level;  ///< that the caller wants; entry and exit lines are written from 4 on
};

/// Writes the entry line of a call now and its exit line at `exit`.
class CallTrace {
 public:
  CallTrace(const TraceTarget& target, const char* function, const char* source, int line);

  /// Passes `result` on.
  uint64_t exit(uint64_t result, int line) const;

 private:
  const TraceTarget target_;
  const char* const function_;
  const char* const source_;
};

}  // namespace qvx

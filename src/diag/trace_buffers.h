/*
 * Maps each component to its own ring of records and numbers the records across all components;
 * the map is guarded by a mutex, the counter is atomic.
 */
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "qvx/clsd_component.h"

namespace qvx {

class TraceBuffer;

/// The binary trace records of a service's components.
class TraceBuffers {
 public:
  std::shared_ptr<TraceBuffer> find(const clsdcid* component);
  std::shared_ptr<TraceBuffer> find_or_make(const clsdcid* component);
  uint32_t next_sequence() { return sequence_++; }
  void clear();

 private:
  std::mutex mutex_;
  // Keyed by address, not by name.
  std::map<const clsdcid*, std::shared_ptr<TraceBuffer>> buffers_;
  std::atomic<uint32_t> sequence_{0};
};

}  // namespace qvx

#pragma once

#include "platform/shared_memory.h"
#include "zelk/engine/module.h"

namespace qvx::zelk {

constexpr uint64_t kNoBlock = UINT64_MAX;

// A segment as it lies in memory: its header, a region for its users, and blocks one behind the other.

struct SharedSegHeader {
  char magic[8];  ///< "zelkSSeg"
  uint32_t version;
  uint32_t valid;         ///< 1 once all the rest is there
  uint64_t lock;          ///< 1 free, 2 held
  uint32_t continuation;  ///< the next segment of the chain; its own number in the last one
  uint32_t num;
  uint64_t len, full_len, hdr_len;
  uint64_t hdr_offset, data_offset, data_offset_max;  ///< no block begins there or behind
};
static_assert(sizeof(SharedSegHeader) == 80);

struct SharedBlock {
  char magic[8];        ///< "zelkSBlk"
  uint32_t state;       ///< 1 allocated
  uint32_t turn;        ///< in the first block: whose turn it is to take the lock; 0 nobody's
  uint64_t len;         ///< behind this header
  uint64_t next, prev;  ///< offsets in the segment, or kNoBlock
};
static_assert(sizeof(SharedBlock) == 40);

/// A segment that this process has open. Others may write anywhere in it, so its bounds are known from here,
/// and blocks are looked at before they are believed.
class Segment {
 public:
  /// Fills new memory, `valid` last, and gives it its name: others find whole segments only.
  Segment(SharedMemory memory, uint32_t number, uint64_t length, uint64_t header_length);

  /// Memory that another process has filled. Refused when that is not a whole segment.
  Segment(const Work& work, SharedMemory memory, uint32_t number);

  /// The size of a segment's memory; 0 when ids could not name all of it.
  static uint64_t size_for(uint64_t length, uint64_t header_length);

  char* data() const { return memory_.data(); }
  uint64_t size() const { return memory_.size(); }
  SharedSegHeader& header() const { return *reinterpret_cast<SharedSegHeader*>(data()); }
  uint64_t first_block() const { return first_block_; }

  /// Null when no block begins there.
  SharedBlock* any_block(uint64_t offset) const;

  /// Null also when the next one doesn't follow it.
  SharedBlock* block(uint64_t offset) const;

  uint32_t number() const { return number_; }
  SharedMemory& memory() { return memory_; }

 private:
  SharedMemory memory_;
  uint32_t number_;
  uint64_t first_block_;
};

// What the module does in a segment. All but the dump take its lock.
char* zelkmodSharedSegAlloc(Work& work, const Module& module, Segment& segment, uint64_t length);
void zelkmodSharedSegFree(Work& work, Module& module, Segment& segment, uint32_t offset);
void zelkmodSharedSegDump(const Work& work, const Segment& segment);

}  // namespace qvx::zelk

#pragma once

#include <cstdint>

#include "platform/registry/key_store.h"

namespace qvx {

// The file that holds a key's value has two slots. A writer fills the older one, so a reader always finds one
// that is whole, also after a crash in the middle of a write.

struct KeySlot {
  uint64_t sequence = 0;  // counts the writes and may pass its largest value
  KeyValue value;
};

/// The newest whole slot. Throws KeyStoreError when there is none.
KeySlot read_newest_slot(int file);

/// The number for the next write. A file without a whole slot begins with the time, so that its writes are
/// later than those of a key that was there before.
uint64_t next_sequence(int file);

inline bool is_before(uint64_t sequence, uint64_t other) { return int64_t(sequence - other) < 0; }

/// Writes a slot over the one before the last. Only one writer at a time.
void write_slot(int file, const KeySlot& slot);

/// The same, and waits until it is on disk.
void save_slot(int file, const KeySlot& slot);

}  // namespace qvx

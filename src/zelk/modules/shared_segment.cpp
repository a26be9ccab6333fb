#include "zelk/modules/shared_segment.h"

#include <atomic>
#include <cstring>

#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/dump.h"

namespace qvx::zelk {
namespace {

constexpr char kSegment[] = "zelkSSeg", kBlock[] = "zelkSBlk";
constexpr uint32_t kVersion = 0x0b100000;
constexpr uint64_t kFree = 1, kHeld = 2;  ///< the lock
constexpr uint32_t kAllocated = 1;        ///< a block

constexpr uint64_t round_up(uint64_t length) { return (length + 7) & ~uint64_t(7); }

void begin_block(Segment& segment, uint64_t offset, uint64_t length, uint64_t next, uint64_t previous) {
  SharedBlock block{{}, 0, 0, length, next, previous};
  std::memcpy(block.magic, kBlock, sizeof block.magic);
  std::memcpy(segment.data() + offset, &block, sizeof block);
}

std::atomic_ref<uint64_t> lock_of(const Segment& segment) {
  return std::atomic_ref<uint64_t>(segment.header().lock);
}

/// The half of the lock that changes.
uint32_t* lock_word(const Segment& segment) {
  static_assert(__BYTE_ORDER__ == __ORDER_LITTLE_ENDIAN__);
  return reinterpret_cast<uint32_t*>(&segment.header().lock);
}

/// Whose turn it is, by his number among those that share the memory.
uint32_t* turn_word(const Segment& segment) {
  return &reinterpret_cast<SharedBlock*>(segment.data() + segment.first_block())->turn;
}

constexpr int kPatience = 50;  ///< with somebody who may be gone: so many times a tenth of a second

[[noreturn]] void refuse_silence(const Work& work, const Module& module, const Segment& segment) {
  refuse(work, zelkretFail, "lock is held by nobody seg %u, mem %s", segment.number(),
         module.owner.text().c_str());
}

/// Says whether it was the turn of somebody who has been killed.
bool take_turn(const Work& work, const Module& module, Segment& segment) {
  const uint32_t own = segment.memory().own_number();
  const std::atomic_ref<uint32_t> turn(*turn_word(segment));
  for (int silence = 0; silence < kPatience;) {
    uint32_t other = 0;
    if (turn.compare_exchange_strong(other, own)) return false;
    if (sleep_on(turn_word(segment), other)) {
      silence = 0;
      continue;
    }
    const std::optional<bool> has_ended = segment.memory().has_ended(other);
    if (has_ended == true && turn.compare_exchange_strong(other, own)) return true;
    if (!has_ended) ++silence;
  }
  refuse_silence(work, module, segment);
}

void end_turn(const Segment& segment) {
  std::atomic_ref<uint32_t>(*turn_word(segment)).store(0);
  wake_one(turn_word(segment));
}

/// The lengths of blocks are right at any moment. Whoever is killed may leave the links between them half
/// done.
void link_again(const Segment& segment) {
  uint64_t before = kNoBlock;
  for (uint64_t offset = segment.first_block(); offset != kNoBlock;) {
    SharedBlock* const block = segment.any_block(offset);
    if (!block || block->len > segment.size() - offset - sizeof(SharedBlock)) return;
    const uint64_t end = offset + sizeof(SharedBlock) + block->len;
    block->prev = std::exchange(before, offset);
    block->next = end < segment.size() ? end : kNoBlock;
    offset = block->next;
  }
}

/// The lock doesn't tell who holds it, and processes of earlier releases know only the lock. So the others
/// take turns in front of it: when one of them is killed, the next one inherits the lock.
void zelkmodSharedSegLock(const Work& work, const Module& module, Segment& segment) {
  const bool is_heir = take_turn(work, module, segment);
  for (int silence = 0;;) {
    uint64_t found = kFree;
    if (lock_of(segment).compare_exchange_strong(found, kHeld)) break;
    if (found != kFree && found != kHeld) {
      end_turn(segment);
      refuse(work, zelkretFail, "lock state invalid seg %u, old %u, mem %s", segment.number(),
             uint32_t(found), module.owner.text().c_str());
    }
    if (sleep_on(lock_word(segment), uint32_t(kHeld))) {
      silence = 0;
    } else if (is_heir) {
      break;
    } else if (++silence == kPatience) {  // a process of an earlier release was killed
      end_turn(segment);
      refuse_silence(work, module, segment);
    }
  }
  if (is_heir) link_again(segment);
}

void zelkmodSharedSegUnlock(const Work& work, const Module& module, const Segment& segment) {
  uint64_t found = kHeld;
  const bool was_held = lock_of(segment).compare_exchange_strong(found, kFree);
  end_turn(segment);  // which wakes no process of an earlier release: those look again by themselves
  if (was_held) return;
  refuse(work, zelkretFail, "failed to unlock seg %u, old %u, mem %s", segment.number(), uint32_t(found),
         module.owner.text().c_str());
}

template <class Step>
void with_lock(const Work& work, const Module& module, Segment& segment, const Step& step) {
  zelkmodSharedSegLock(work, module, segment);
  try {
    step();
  } catch (...) {
    attempt([&] { zelkmodSharedSegUnlock(work, module, segment); });
    throw;
  }
  zelkmodSharedSegUnlock(work, module, segment);
}

/// After all that was written before: the process may be killed at any moment.
template <class Number>
void write_last(Number& field, Number value) {
  std::atomic_ref<Number>(field).store(value, std::memory_order_release);
}

std::string magic_at(const Segment& segment, uint64_t offset) {
  return magic_text(offset + sizeof kBlock <= segment.size() ? segment.data() + offset : "\0\0\0\0\0\0\0");
}

/// Makes one block of two free ones. `second` follows `first`.
void zelkmodSharedSegMerge(Segment& segment, uint64_t first_offset, SharedBlock& first, SharedBlock& second) {
  if (first.state == kAllocated || second.state == kAllocated) return;
  if (SharedBlock* const behind = segment.block(second.next)) behind->prev = first_offset;
  write_last(first.len, first.len + second.len + sizeof(SharedBlock));
  first.next = second.next;
}

}  // namespace

uint64_t Segment::size_for(uint64_t length, uint64_t header_length) {
  if (length > UINT32_MAX || header_length > UINT32_MAX) return 0;
  const uint64_t size = sizeof(SharedSegHeader) + round_up(header_length) + sizeof(SharedBlock) + length;
  return size > UINT32_MAX ? 0 : size;
}

Segment::Segment(SharedMemory memory, uint32_t number, uint64_t length, uint64_t header_length)
    : memory_(std::move(memory)),
      number_(number),
      first_block_(sizeof(SharedSegHeader) + round_up(header_length)) {
  SharedSegHeader& header = this->header();
  std::memcpy(header.magic, kSegment, sizeof header.magic);
  header.version = kVersion;
  header.continuation = header.num = number;
  header.len = length;
  header.full_len = size();
  header.hdr_len = header_length;
  header.hdr_offset = sizeof header;
  header.data_offset = first_block_;
  header.data_offset_max = first_block_ + length;
  begin_block(*this, first_block_, length, kNoBlock, kNoBlock);
  lock_of(*this).store(kFree);
  std::atomic_ref<uint32_t>(header.valid).store(1, std::memory_order_release);
  memory_.publish();
}

Segment::Segment(const Work& work, SharedMemory memory, uint32_t number)
    : memory_(std::move(memory)), number_(number), first_block_(0) {
  SharedSegHeader header{};
  if (size() >= sizeof header) {
    header.valid = std::atomic_ref<uint32_t>(this->header().valid).load(std::memory_order_acquire);
    if (header.valid == 1) header = this->header();
  }
  first_block_ = sizeof header + round_up(header.hdr_len);
  const bool is_whole = !std::memcmp(header.magic, kSegment, sizeof header.magic) &&
                        header.version == kVersion && header.num == number &&
                        size_for(header.len, header.hdr_len) == size() && header.data_offset == first_block_;
  if (is_whole) return;
  refuse(work, zelkretFail,
         "segment %u invalid:  seg->magic %s, exp magic %s, seg->version 0x%x, exp version 0x%x", number,
         magic_text(header.magic).c_str(), magic_text(kSegment).c_str(), header.version, kVersion);
}

SharedBlock* Segment::any_block(uint64_t offset) const {
  if (offset < first_block_ || offset > size() - sizeof(SharedBlock) || offset % 8 != 0) return nullptr;
  auto* const block = reinterpret_cast<SharedBlock*>(data() + offset);
  return std::memcmp(block->magic, kBlock, sizeof block->magic) == 0 ? block : nullptr;
}

SharedBlock* Segment::block(uint64_t offset) const {
  SharedBlock* const block = any_block(offset);
  if (!block || block->len > size() - offset - sizeof(SharedBlock)) return nullptr;
  const uint64_t end = offset + sizeof(SharedBlock) + block->len;
  return block->next == (end < size() ? end : kNoBlock) ? block : nullptr;
}

char* zelkmodSharedSegAlloc(Work& work, const Module& module, Segment& segment, uint64_t length) try {
  constexpr uint64_t kHeader = sizeof(SharedBlock);
  char* found = nullptr;
  with_lock(work, module, segment, [&] {
    for (uint64_t offset = segment.first_block(); offset != kNoBlock;) {
      SharedBlock* const block = segment.block(offset);
      if (!block) {
        refuse(work, zelkretFail, "invalid block magic %s != expect %s, seg %u, smem %s",
               magic_at(segment, offset).c_str(), magic_text(kBlock).c_str(), segment.number(),
               module.owner.text().c_str());
      }
      if (block->state == kAllocated || block->len < length) {
        offset = block->next;
        continue;
      }
      const uint64_t taken = round_up(length), rest = offset + kHeader + taken;
      if (block->len > taken + kHeader) {
        begin_block(segment, rest, block->len - taken - kHeader, block->next, offset);
        if (SharedBlock* const behind = segment.block(block->next)) behind->prev = rest;
        write_last(block->len, taken);
        block->next = rest;
      }
      write_last(block->state, kAllocated);
      found = segment.data() + offset + kHeader;
      return;
    }
  });
  return found;
} catch (const Failure& failure) {
  ZELK_TRACE_CODE(work, kFieldException, 2, failure.code,
                  "exception during memory allocation, len %u, smem %s", uint32_t(length),
                  module.owner.text().c_str());
  throw;
}

void zelkmodSharedSegFree(Work& work, Module& module, Segment& segment, uint32_t offset) try {
  constexpr uint64_t kHeader = sizeof(SharedBlock);
  if (offset > segment.size() || offset < segment.first_block() + kHeader) {
    refuse(work, zelkretFail, "offset exceeds segment off %u, max %u, seg %u, smem %s", offset,
           uint32_t(segment.size()), segment.number(), module.owner.text().c_str());
  }
  with_lock(work, module, segment, [&] {
    const uint64_t at = offset - kHeader;
    SharedBlock* const block = segment.block(at);
    SharedBlock* const next = block ? segment.block(block->next) : nullptr;
    SharedBlock* const previous = block ? segment.block(block->prev) : nullptr;
    const bool is_linked = block && bool(next) == (block->next != kNoBlock) &&
                           (previous ? previous->next == at : at == segment.first_block());
    if (!is_linked) {
      refuse(work, zelkretFail, "invalid block for off %u, seg %u, magic %s, smem %s", offset,
             segment.number(), magic_at(segment, at).c_str(), module.owner.text().c_str());
    }
    if (block->state != kAllocated) {
      module.owner.dump(work, 0);
      refuse(work, zelkretFail, "cannot free a non-alloc block, off %u, seg %u, smem %s", offset,
             segment.number(), module.owner.text().c_str());
    }
    block->state = 0;
    if (next) zelkmodSharedSegMerge(segment, at, *block, *next);
    if (previous) zelkmodSharedSegMerge(segment, block->prev, *previous, *block);
  });
} catch (const Failure& failure) {
  ZELK_TRACE_CODE(work, kFieldException, 2, failure.code,
                  "exception during memory free off %u, seg %u, smem %s", offset, segment.number(),
                  module.owner.text().c_str());
  throw;
}

void zelkmodSharedSegDump(const Work& work, const Segment& segment) {
  const SharedSegHeader& header = segment.header();
  const auto number = [&](const char* name, uint64_t value) {
    dump_line(work, "%-13s:  %u", name, uint32_t(value));
  };
  dump_line(work, "-- Shared Segment %p dump", static_cast<const void*>(&segment));
  dump_line(work, "hdr     : %p", static_cast<const void*>(&header));
  dump_line(work, "osd mem : %p", static_cast<const void*>(segment.data()));
  dump_line(work, "flags   : 0x%x", 0u);
  dump_line(work, "-- Shared Header %p dump", static_cast<const void*>(&header));
  dump_line(work, "magic        :  %s", magic_text(header.magic).c_str());
  dump_line(work, "version      :  0x%x", header.version);
  dump_line(work, "valid        :  %s", header.valid ? "true" : "false");
  number("continuation", header.continuation);
  number("num", header.num);
  number("len", header.len);
  number("fullLen", header.full_len);
  number("hdrLen", header.hdr_len);
  number("hdrOffset", header.hdr_offset);
  number("dataOffset", header.data_offset);
  number("dataOffsetMax", header.data_offset_max);
  dump_line(work, "-- Shared Data %p dump", static_cast<const void*>(segment.data() + segment.first_block()));

  const auto halves = [](uint64_t value) {
    return format("%08x%08x", uint32_t(value >> 32), uint32_t(value));
  };
  uint64_t before = kNoBlock;
  for (uint64_t offset = segment.first_block(); offset != kNoBlock;) {
    const SharedBlock* const block = segment.any_block(offset);
    if (!block) {
      dump_line(work, "[%s - %s]  invalid block", halves(offset).c_str(), halves(offset).c_str());
      return;
    }
    const char* const state = block->state == 0 ? "FREE" : block->state == kAllocated ? "ALLOC" : "UNKNOWN";
    dump_line(work, "[%s - %s]  next %s, prev %s, state %s%s%s", halves(offset).c_str(),
              halves(offset + block->len).c_str(), halves(block->next).c_str(), halves(block->prev).c_str(),
              state, block->prev == before ? "" : ", prev error",
              segment.block(offset) ? "" : ", len mismatch");
    if (block->next <= offset) return;  // round and round
    before = offset;
    offset = block->next;
  }
}

}  // namespace qvx::zelk

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "qvx/clsk_records.h"
#include "qvx/clsk_try.h"

namespace qvx {

/// A record as it is to be written to an error stack.
struct ErrorRecord {
  const clskFac* facility;
  uint32_t code;
  std::span<const clskParm> parameters;
};

constexpr char kNotice[] = "RUVO:CLSU:ERR:ERRSPACE";  // the name of the error that tells of lost ones
constexpr size_t kMostText = 8192;                    // of a stack as text, with the zero byte
constexpr uint32_t kNamedError = 910;                 // of facility "CLSU"
constexpr uint32_t kOsError = 912;                    // of product "ruvo", facility "CLSU"

}  // namespace qvx

/// An error stack lives in one block of memory that never grows, so recording allocates nothing. Records are
/// written from one end of the block and the bytes of their parameters from the other. The space that they
/// share is counted as it always was: 120 bytes for a record and each parameter's bytes, without what aligns
/// them.
struct clskErr {
  /// The block's size for a stack that takes `capacity` bytes.
  static size_t size_for(uint32_t capacity);

  /// Makes an empty stack at the start of a block of that size. When it is a thread's own, `frames` leads to
  /// the innermost try frame: no frame keeps records that were dropped.
  static clskErr* make(void* block, uint32_t capacity, clskFrame* const* frames = nullptr);

  clskErr(const clskErr&) = delete;

  uint32_t capacity() const { return capacity_; }
  int count() const { return count_; }

  /// Adds a record. When there's no room, the newest records give way to one that says so, and further ones
  /// are lost until the stack is cut back.
  void push(const qvx::ErrorRecord& record);

  /// Adds records that must not get lost: older ones give way, and what is too long for the whole stack is
  /// cut.
  void place(std::span<const qvx::ErrorRecord> records) noexcept;

  /// Keeps the `count` oldest records.
  void truncate(int count);

  /// Takes over all records of a stack of the same capacity.
  void copy(const clskErr& source);

  // Records count from 1, the newest; null or nothing when there is none.
  const clskFac* facility(int record) const;
  uint32_t code(int record) const;
  int parameter_count(int record) const;

  /// A parameter with the length as stored. Bytes of a text are followed by a zero byte, which counts.
  std::optional<clskParm> parameter(int record, int number) const;

  /// The name of the newest record's exception; empty without a record or when it is too long.
  const char* exception_name() const;

  /// What follows "word=" in a text of the record, from its second parameter on; null when there is none.
  const char* labelled(int record, const char* word) const;

 private:
  struct Slot;

  clskErr(uint32_t capacity, clskFrame* const* frames) : frames_(frames), capacity_(capacity) {}

  Slot* slots() const;
  std::byte* bytes() const;
  const Slot* slot(int record) const;
  int64_t room(int records) const;
  bool append(const qvx::ErrorRecord& record);
  bool append(Slot& slot, const clskParm& parameter);
  void clskNoSpace();
  bool ends_with_notice() const;
  bool ends_with_thrown() const;

  clskFrame* const* frames_;
  uint32_t capacity_;
  uint32_t used_ = 0;  // bytes of parameters, without what aligns them
  uint32_t end_ = 0;   // where the next parameter's bytes go
  int count_ = 0;
  bool full_ = false;  // records are being lost
  mutable char name_[80] = "";
};

#pragma once

#include <array>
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

constexpr uint32_t kMostParameters = 8;               // of a record
constexpr char kNotice[] = "RUVO:CLSU:ERR:ERRSPACE";  // the name of the error that tells of lost ones
constexpr size_t kMostText = 8192;                    // of a stack as text, with the zero byte
constexpr uint32_t kNamedError = 910;                 // of facility "CLSU"
constexpr uint32_t kOsError = 912;                    // of product "ruvo", facility "CLSU"

}  // namespace qvx

/// An error stack lives in one block of memory that never grows, so recording allocates nothing. Records are
/// written from one end of the block and the bytes of their parameters from the other. Callers choose the
/// size by how many errors have to fit: 120 bytes for a record and each parameter's bytes. What aligns those
/// isn't counted.
///
/// When there's no room, records get lost, but never those that a try frame still needs: the newest one of
/// each error that is being handled or on its way.
struct clskErr {
  /// The block's size for a stack that takes `capacity` bytes.
  static size_t size_for(uint32_t capacity);

  /// Makes an empty stack at the start of a block of that size. When it is a thread's own, `frames` leads to
  /// the innermost try frame.
  static clskErr* make(void* block, uint32_t capacity, clskFrame* const* frames = nullptr);

  clskErr(const clskErr&) = delete;

  uint32_t capacity() const { return capacity_; }
  int count() const { return count_; }

  /// Adds a record. When there's no room, the newest records give way to one that says so, and further ones
  /// are lost until `truncate`.
  void push(const qvx::ErrorRecord& record);

  /// Adds the records of an error that is about to be thrown, the oldest first. Older ones give way, and long
  /// texts are cut when that isn't enough.
  void place(std::span<const qvx::ErrorRecord> records) noexcept;

  /// Keeps the `count` oldest records. A full stack takes new ones again then, also when none was removed.
  void truncate(int count);

  /// Takes over all records of a stack of the same capacity.
  void copy(const clskErr& source);

  // Records count from 1, the newest; null or nothing when there is none.
  const clskFac* facility(int record) const;
  uint32_t code(int record) const;
  int parameter_count(int record) const;

  /// A parameter with the length as stored. Bytes of a text are followed by a zero byte, which counts.
  std::optional<clskParm> parameter(int record, int number) const;

  /// A record as it can be written again. It refers to the stack and to `parameters`.
  using Parameters = std::array<clskParm, qvx::kMostParameters>;
  qvx::ErrorRecord copy_of(int record, Parameters& parameters) const;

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
  void make_room(std::span<const qvx::ErrorRecord> records);
  void clskNoSpace();
  bool ends_with_notice() const;
  bool is_needed(int place) const;

  clskFrame* const* frames_;  // null in a caller's own stack
  uint32_t capacity_;
  uint32_t used_ = 0;  // bytes of parameters, without what aligns them
  uint32_t end_ = 0;   // where the next parameter's bytes go
  int count_ = 0;
  bool is_full_ = false;  // further records are lost
  mutable char name_[80] = "";
};

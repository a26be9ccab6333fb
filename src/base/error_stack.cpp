#include "base/error_stack.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <new>
#include <vector>

#include "platform/text.h"
#include "qvx/slos.h"

namespace {

using qvx::ErrorRecord, qvx::kNotice;

constexpr uint32_t kMostParameters = 8;
constexpr uint32_t kAlignment = 8;
constexpr int64_t kRoomForNotice = 208;

constexpr uint32_t align(uint32_t size) { return (size + kAlignment - 1) / kAlignment * kAlignment; }

bool is_text(uint32_t type) { return type == CLSK_RAW || type == CLSK_ZSTR; }

/// How many bytes a parameter takes; nothing when its type is unknown.
std::optional<uint64_t> stored_length(const clskParm& parameter) {
  switch (parameter.type) {
    case CLSK_RAW:
    case CLSK_ZSTR:
      return uint64_t(parameter.length) + 1;
    case CLSK_PTR:
    case CLSK_SB8:
      return sizeof parameter.value;
    case CLSK_SLOS:
      return sizeof(slosError);
    default:
      return std::nullopt;
  }
}

uint64_t stored_length(std::span<const clskParm> parameters) {
  uint64_t sum = 0;
  for (const clskParm& parameter : parameters) sum += stored_length(parameter).value_or(0);
  return sum;
}

clskParm text_parameter(const char* text) {
  return {CLSK_ZSTR, uint32_t(std::strlen(text)), reinterpret_cast<uint64_t>(text)};
}

/// A record with copies of its texts, which may stand in the very records that are to give way to it.
class OwnRecord {
 public:
  explicit OwnRecord(const ErrorRecord& record)
      : facility_(record.facility),
        code_(record.code),
        parameters_(record.parameters.begin(), record.parameters.end()) {
    if (parameters_.size() > kMostParameters) parameters_.resize(kMostParameters);
    for (clskParm& parameter : parameters_) {
      if (parameter.type == CLSK_PTR || parameter.type == CLSK_SB8 || !stored_length(parameter)) continue;
      const size_t length = parameter.type == CLSK_SLOS ? sizeof(slosError) : parameter.length;
      const auto* bytes = reinterpret_cast<const std::byte*>(parameter.value);
      const auto& copy = copies_.emplace_back(bytes, bytes + length);
      parameter.value = reinterpret_cast<uint64_t>(copy.data());
    }
  }

  OwnRecord(OwnRecord&&) = default;

  /// Takes that many bytes off the texts, from the last one on.
  void shorten(int64_t excess) {
    for (auto parameter = parameters_.rbegin(); parameter != parameters_.rend() && excess > 0; ++parameter) {
      if (!is_text(parameter->type)) continue;
      const auto cut = std::min<int64_t>(excess, parameter->length);
      parameter->length -= uint32_t(cut);
      excess -= cut;
    }
  }

  ErrorRecord view() const { return {facility_, code_, parameters_}; }

 private:
  const clskFac* facility_;
  uint32_t code_;
  std::vector<clskParm> parameters_;
  std::vector<std::vector<std::byte>> copies_;
};

}  // namespace

struct clskErr::Slot {
  struct Parameter {
    uint32_t type, length, offset;
  };

  const clskFac* facility;
  uint32_t code;
  uint32_t used, end;  // what the stack had before this record
  uint16_t count;
  uint16_t thrown;
  std::array<Parameter, kMostParameters> parameters;
};

static_assert(std::is_trivially_destructible_v<clskErr>, "a stack is released as memory");

size_t clskErr::size_for(uint32_t capacity) {
  const size_t records = (capacity + 8) / sizeof(Slot);
  return sizeof(clskErr) + records * (sizeof(Slot) + kMostParameters * kAlignment) + align(capacity + 8);
}

clskErr* clskErr::make(void* block, uint32_t capacity, clskFrame* const* frames) {
  static_assert(sizeof(Slot) == 120);
  return new (block) clskErr(capacity, frames);
}

clskErr::Slot* clskErr::slots() const { return reinterpret_cast<Slot*>(const_cast<clskErr*>(this) + 1); }

std::byte* clskErr::bytes() const {
  return reinterpret_cast<std::byte*>(slots() + (capacity_ + 8) / sizeof(Slot));
}

const clskErr::Slot* clskErr::slot(int record) const {
  return record >= 1 && record <= count_ ? slots() + (count_ - record) : nullptr;
}

/// What would be left for parameters with that many records; below 1 there is no place for the last of them.
int64_t clskErr::room(int records) const {
  return int64_t(capacity_) + 8 - int64_t(sizeof(Slot)) * records - used_;
}

void clskErr::push(const ErrorRecord& record) {
  if (full_) return;
  if (!append(record)) clskNoSpace();
}

void clskErr::place(std::span<const ErrorRecord> records) noexcept {
  const int added = int(records.size());
  int64_t needed = 0;
  for (const ErrorRecord& record : records) needed += int64_t(stored_length(record.parameters));
  if (room(count_ + added) > needed) {
    for (const ErrorRecord& record : records) append(record);
  } else {
    std::vector<OwnRecord> own(records.begin(), records.end());
    while (count_ > 0 && room(count_ + added) <= needed) truncate(count_ - 1);
    own.back().shorten(needed - room(count_ + added) + 1);
    for (const OwnRecord& record : own) append(record.view());
  }
  slots()[count_ - 1].thrown = 1;
  full_ = false;
}

bool clskErr::append(const ErrorRecord& record) {
  bool complete = room(count_ + 1) > 0;
  if (complete) {
    Slot& slot = slots()[count_++];
    slot = {record.facility, record.code, used_, end_, 0, 0, {}};
    for (const clskParm& parameter : record.parameters) {
      if (!stored_length(parameter)) break;
      complete = append(slot, parameter);
      if (!complete) break;
    }
  }
  name_[0] = 0;  // not earlier: the name may itself be a parameter
  return complete;
}

bool clskErr::append(Slot& slot, const clskParm& parameter) {
  const uint64_t length = *stored_length(parameter);
  if (slot.count == kMostParameters || int64_t(length) >= room(count_)) return false;

  std::byte* const place = bytes() + end_;
  if (is_text(parameter.type)) {
    std::copy_n(reinterpret_cast<const std::byte*>(parameter.value), parameter.length, place);
    place[parameter.length] = {};
  } else if (parameter.type == CLSK_SLOS) {
    std::memcpy(place, reinterpret_cast<const void*>(parameter.value), sizeof(slosError));
  } else {
    std::memcpy(place, &parameter.value, sizeof parameter.value);
  }
  slot.parameters[slot.count++] = {parameter.type, uint32_t(length), end_};
  used_ += uint32_t(length);
  end_ += align(uint32_t(length));
  return true;
}

/// Makes room for a record that says that records are being lost, and loses them from now on.
void clskErr::clskNoSpace() {
  static constexpr clskFac kFacility = {"ruvo", "CLSU"};
  const clskParm notice[] = {text_parameter(kNotice), text_parameter("mod=clskNoSpace"),
                             text_parameter("loc=(:CLSK00001:)"),
                             text_parameter("msg=out of space in clskErr, losing new errors")};
  // A thrown error stays on top while it is handled, even if nothing then tells of the loss.
  while (!ends_with_notice() && !ends_with_thrown()) {
    do {
      truncate(count_ - 1);
    } while (ends_with_notice());
    if (room(count_) > kRoomForNotice && !ends_with_thrown()) append({&kFacility, qvx::kNamedError, notice});
  }
  full_ = true;
}

bool clskErr::ends_with_notice() const { return qvx::iequals(exception_name(), kNotice); }
bool clskErr::ends_with_thrown() const { return count_ > 0 && slots()[count_ - 1].thrown; }

void clskErr::truncate(int count) {
  name_[0] = 0;
  full_ = false;
  count = std::max(count, 0);
  if (count >= count_) return;
  used_ = slots()[count].used;
  end_ = slots()[count].end;
  count_ = count;
  if (!frames_) return;
  for (clskFrame* frame = *frames_; frame && frame->mark > uint32_t(count); frame = frame->prev) {
    frame->mark = uint32_t(count);
  }
}

void clskErr::copy(const clskErr& source) {
  if (&source == this) return;
  truncate(0);
  std::copy_n(source.slots(), source.count_, slots());
  for (int i = 0; i < source.count_; ++i) slots()[i].thrown = 0;  // nobody is handling the copy
  std::copy_n(source.bytes(), source.end_, bytes());
  used_ = source.used_;
  end_ = source.end_;
  count_ = source.count_;
  full_ = source.full_;
}

const clskFac* clskErr::facility(int record) const {
  const Slot* found = slot(record);
  return found ? found->facility : nullptr;
}

uint32_t clskErr::code(int record) const {
  const Slot* found = slot(record);
  return found ? found->code : 0;
}

int clskErr::parameter_count(int record) const {
  const Slot* found = slot(record);
  return found ? int(found->count) : 0;
}

std::optional<clskParm> clskErr::parameter(int record, int number) const {
  if (number < 1 || number > parameter_count(record)) return std::nullopt;
  const auto& [type, length, offset] = slot(record)->parameters[size_t(number - 1)];
  const std::byte* const place = bytes() + offset;
  clskParm result{type, length, reinterpret_cast<uint64_t>(place)};
  if (type == CLSK_PTR || type == CLSK_SB8) std::memcpy(&result.value, place, sizeof result.value);
  return result;
}

const char* clskErr::exception_name() const {
  if (name_[0] || count_ == 0) return name_;
  const clskFac* from = facility(1);
  if (code(1) != qvx::kNamedError || std::strcmp(from->facility, "CLSU") != 0) {
    return clskMakeExBuf(from->product, from->facility, int(code(1)), name_, sizeof name_);
  }
  const auto name = parameter(1, 1);
  if (name && is_text(name->type) && name->length <= sizeof name_) {
    std::strcpy(name_, reinterpret_cast<const char*>(name->value));
  }
  return name_;
}

const char* clskErr::labelled(int record, const char* word) const {
  const size_t length = std::strlen(word);
  for (int i = 2; i <= parameter_count(record); ++i) {
    const clskParm found = *parameter(record, i);
    const char* text = reinterpret_cast<const char*>(found.value);
    if (found.type == CLSK_ZSTR && std::strncmp(text, word, length) == 0 && text[length] == '=') {
      return text + length + 1;
    }
  }
  return nullptr;
}

#include "base/error_stack.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <new>
#include <vector>

#include "platform/text.h"
#include "qvx/slos.h"

namespace {

using qvx::ErrorRecord, qvx::kMostParameters, qvx::kNotice;

constexpr int64_t kRecordSize = 120;
constexpr uint32_t kAlignment = 8;
constexpr int64_t kRoomForNotice = 208;
constexpr uint32_t kLongestName = 79;  // of an error; such texts are never cut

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

enum class Use {
  past,     // nobody handles its error any more
  cause,    // lies below the record of an error that is being thrown
  handled,  // a try frame needs it, or will
};

/// A record with copies of its texts, while the stack that holds them is written anew.
class MovedRecord {
 public:
  /// `place` is where it stood, counted from the oldest record; 0 for a new one.
  MovedRecord(const ErrorRecord& record, Use use, int place = 0)
      : use(use),
        place(uint32_t(place)),
        facility_(record.facility),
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

  MovedRecord(MovedRecord&&) = default;
  MovedRecord& operator=(MovedRecord&&) = default;

  ErrorRecord view() const { return {facility_, code_, parameters_}; }
  int64_t size() const { return kRecordSize + int64_t(stored_length(parameters_)); }

  /// The longest text; null when there is none.
  clskParm* longest() {
    clskParm* found = nullptr;
    for (clskParm& parameter : parameters_) {
      if (is_text(parameter.type) && (!found || parameter.length > found->length)) found = &parameter;
    }
    return found;
  }

  Use use;
  uint32_t place;

 private:
  const clskFac* facility_;
  uint32_t code_;
  std::vector<clskParm> parameters_;
  std::vector<std::vector<std::byte>> copies_;
};

/// Leaves out records and cuts texts until the rest fits into the space.
void shrink_to(int64_t space, std::vector<MovedRecord>& records) {
  const auto excess = [&] {
    int64_t sum = 1;  // the space is never used up to the last byte
    for (const MovedRecord& record : records) sum += record.size();
    return sum - space;
  };
  for (size_t i = records.size(); i-- > 0 && excess() > 0;) {
    if (records[i].use == Use::past) records.erase(records.begin() + std::ptrdiff_t(i));
  }
  while (excess() > 0) {
    clskParm* longest = nullptr;
    for (MovedRecord& record : records) {
      clskParm* const text = record.longest();
      if (text && (!longest || text->length > longest->length)) longest = text;
    }
    if (longest && longest->length > kLongestName) {
      longest->length -= uint32_t(std::min<int64_t>(excess(), longest->length / 2));
    } else if (records.size() > 1) {
      // More errors are being handled inside each other than there is room for, or one has too many causes.
      const auto cause = std::ranges::find(records, Use::cause, &MovedRecord::use);
      records.erase(cause == records.end() ? records.begin() : cause);
    } else {
      return;
    }
  }
}

}  // namespace

struct clskErr::Slot {
  struct Parameter {
    uint32_t type, length, offset;
  };

  const clskFac* facility;
  uint32_t code;
  uint32_t used, end;  // what the stack had before this record
  uint32_t count;
  std::array<Parameter, kMostParameters> parameters;
};

static_assert(std::is_trivially_destructible_v<clskErr>, "a stack is released as memory");

size_t clskErr::size_for(uint32_t capacity) {
  const size_t records = (capacity + 8) / sizeof(Slot);
  return sizeof(clskErr) + records * (sizeof(Slot) + kMostParameters * kAlignment) + align(capacity + 8);
}

clskErr* clskErr::make(void* block, uint32_t capacity, clskFrame* const* frames) {
  static_assert(sizeof(Slot) == kRecordSize);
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
int64_t clskErr::room(int records) const { return int64_t(capacity_) + 8 - kRecordSize * records - used_; }

void clskErr::push(const ErrorRecord& record) {
  if (!is_full_ && !append(record)) clskNoSpace();
}

void clskErr::place(std::span<const ErrorRecord> records) noexcept {
  int64_t needed = 0;
  for (const ErrorRecord& record : records) needed += int64_t(stored_length(record.parameters));
  if (room(count_ + int(records.size())) > needed) {
    for (const ErrorRecord& record : records) append(record);
  } else {
    make_room(records);
  }
  if (frames_ && *frames_) (*frames_)->error = uint32_t(count_);
}

/// Writes the stack anew, with the records on top and without what there is no room for.
void clskErr::make_room(std::span<const ErrorRecord> records) {
  std::vector<MovedRecord> all;
  for (int place = 1; place <= count_; ++place) {
    Parameters parameters;
    all.emplace_back(copy_of(count_ + 1 - place, parameters), is_needed(place) ? Use::handled : Use::past,
                     place);
  }
  for (const ErrorRecord& record : records) all.emplace_back(record, Use::cause);
  all.back().use = Use::handled;
  shrink_to(int64_t(capacity_) + 8, all);

  const auto moved = [&](uint32_t place) {
    return uint32_t(std::ranges::count_if(
        all, [&](const MovedRecord& record) { return record.place > 0 && record.place <= place; }));
  };
  for (clskFrame* frame = frames_ ? *frames_ : nullptr; frame; frame = frame->prev) {
    frame->mark = moved(frame->mark);
    frame->error = moved(frame->error);
  }
  count_ = 0;
  used_ = end_ = 0;
  for (const MovedRecord& record : all) append(record.view());
}

bool clskErr::append(const ErrorRecord& record) {
  bool complete = room(count_ + 1) > 0;
  if (complete) {
    Slot& slot = slots()[count_++];
    slot = {record.facility, record.code, used_, end_, 0, {}};
    for (const clskParm& parameter : record.parameters) {
      if (!stored_length(parameter)) break;
      complete = append(slot, parameter);
      if (!complete) break;
    }
  }
  name_[0] = 0;  // not earlier: the name may itself be a parameter
  is_full_ = false;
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

/// Makes room for a record that says that records are being lost.
void clskErr::clskNoSpace() {
  static constexpr clskFac kFacility = {"ruvo", "CLSU"};
  const clskParm notice[] = {text_parameter(kNotice), text_parameter("mod=clskNoSpace"),
                             text_parameter("loc=(:CLSK00001:)"),
                             text_parameter("msg=out of space in clskErr, losing new errors")};
  // An error that is being handled stays on top, even if nothing then tells of the loss.
  while (!ends_with_notice() && !is_needed(count_)) {
    do {
      truncate(count_ - 1);
    } while (ends_with_notice() && !is_needed(count_));
    if (room(count_) > kRoomForNotice && !is_needed(count_)) append({&kFacility, qvx::kNamedError, notice});
  }
  is_full_ = ends_with_notice();
}

bool clskErr::ends_with_notice() const {
  return code(1) == qvx::kNamedError && qvx::iequals(exception_name(), kNotice);
}

/// Whether a try frame was given the record at that place, counted from the oldest.
bool clskErr::is_needed(int place) const {
  if (!frames_ || place == 0) return false;
  for (const clskFrame* frame = *frames_; frame; frame = frame->prev) {
    if (frame->error == uint32_t(place)) return true;
  }
  return false;
}

void clskErr::truncate(int count) {
  name_[0] = 0;
  is_full_ = false;
  count = std::max(count, 0);
  if (count >= count_) return;
  used_ = slots()[count].used;
  end_ = slots()[count].end;
  count_ = count;
  if (!frames_) return;
  for (clskFrame* frame = *frames_; frame; frame = frame->prev) {
    if (std::max(frame->mark, frame->error) <= uint32_t(count)) break;  // so do the enclosing ones
    frame->mark = std::min(frame->mark, uint32_t(count));
    if (frame->error > uint32_t(count)) frame->error = 0;
  }
}

void clskErr::copy(const clskErr& source) {
  if (&source == this) return;
  truncate(0);
  std::copy_n(source.slots(), source.count_, slots());
  std::copy_n(source.bytes(), source.end_, bytes());
  used_ = source.used_;
  end_ = source.end_;
  count_ = source.count_;
  is_full_ = source.is_full_;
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

ErrorRecord clskErr::copy_of(int record, Parameters& parameters) const {
  const int count = parameter_count(record);
  for (int i = 0; i < count; ++i) {
    parameters[size_t(i)] = *parameter(record, i + 1);
    if (is_text(parameters[size_t(i)].type)) --parameters[size_t(i)].length;  // its zero byte is added anew
  }
  return {facility(record), code(record), {parameters.data(), size_t(count)}};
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

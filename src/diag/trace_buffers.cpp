/*
 * Takes binary trace records and either hands them at once to the caller's callback or keeps them
 * in memory until a flush writes them to the trace file as text. clsdtrace filters by flags and
 * level, then adds a record to the ring of its component; clsdflush copies the rings and formats
 * the copies. A flush removes nothing, so a later one writes the same records again unless newer
 * ones have replaced them. Both entry points do nothing when tracing_service returns null.
 */
#include "diag/trace_buffers.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <stdexcept>
#include <utility>
#include <vector>

#include "diag/alerts.h"
#include "diag/service.h"
#include "diag/thread_role.h"
#include "platform/clock.h"
#include "platform/text.h"
#include "qvx/clsd_trace.h"

using namespace qvx;

namespace {

constexpr size_t kDataSize = 48;
// Lines are collected until they exceed kEnoughText. A new line therefore starts with at least
// 1024 - 768 = 256 bytes of room.
constexpr size_t kMostText = 1024, kEnoughText = 768;  // handed over at once

struct TraceRecord {
  enum Kind : uint16_t { data_record = 0, time_record = 1 };

  uint32_t time;
  uint32_t sequence;
  uint16_t id;
  // The length the caller gave, which may exceed what is kept: 100 is stored as 100, though data
  // holds only the first 48 bytes.
  uint16_t length;
  Kind kind;
  uint16_t reserved;
  uint8_t data[kDataSize];
};
static_assert(sizeof(TraceRecord) == 64);

}  // namespace

namespace qvx {

/// The latest records of one component. When the end is reached they begin anew, with a record of the local
/// time.
class TraceBuffer {
 public:
  // At least two records, since a round begins with a time record and add() writes the real one
  // right behind it. 1000 bytes make 15 records.
  explicit TraceBuffer(uint64_t bytes) : records_(std::max<uint64_t>(bytes / sizeof(TraceRecord), 2)) {}

  void add(const TraceRecord& record) {
    const std::lock_guard lock(mutex_);
    if (next_ == 0) records_[next_++] = time_record(record);
    records_[next_++] = record;
    if (next_ < records_.size()) return;
    // Wraps at once, so next_ is a valid index whenever the lock is free.
    next_ = 0;
    has_wrapped_ = true;
  }

  /// The records, the oldest first.
  std::vector<TraceRecord> all() const {
    // From next_ to the end lies what is left of the round before. With 4 places, T a b c and then
    // a new round T d, next_ is 2 and the result is b c T d.
    const std::lock_guard lock(mutex_);
    const auto middle = records_.begin() + std::ptrdiff_t(next_);
    std::vector<TraceRecord> result;
    if (has_wrapped_) result.assign(middle, records_.end());
    result.insert(result.end(), records_.begin(), middle);
    return result;
  }

 private:
  // Borrows time and sequence from the record that follows it. line_of reads the fields back in
  // this order, so both must change together.
  static TraceRecord time_record(const TraceRecord& before) {
    const DateStamp now = local_now();
    const uint16_t fields[] = {
        uint16_t(now.year),   uint16_t(now.month),  uint16_t(now.day),         uint16_t(now.hour),
        uint16_t(now.minute), uint16_t(now.second), uint16_t(now.millisecond), 0};
    TraceRecord record{before.time, before.sequence, 0, sizeof fields, TraceRecord::time_record, 0, {}};
    std::memcpy(record.data, fields, sizeof fields);
    return record;
  }

  mutable std::mutex mutex_;
  std::vector<TraceRecord> records_;
  size_t next_ = 0;
  bool has_wrapped_ = false;
};

// The caller shares the ownership, so a buffer in use survives a clear() from another thread.
std::shared_ptr<TraceBuffer> TraceBuffers::find(const clsdcid* component) {
  const std::lock_guard lock(mutex_);
  const auto found = buffers_.find(component);
  return found == buffers_.end() ? nullptr : found->second;
}

std::shared_ptr<TraceBuffer> TraceBuffers::find_or_make(const clsdcid* component) {
  const std::lock_guard lock(mutex_);
  auto& buffer = buffers_[component];
  // The size is read only when the buffer is made; a later change has no effect until clear(). If
  // making it fails, the empty entry stays and the next call tries again.
  if (!buffer) buffer = std::make_shared<TraceBuffer>(load(component->trace_buffer_size));
  return buffer;
}

void TraceBuffers::clear() {
  const std::lock_guard lock(mutex_);
  buffers_.clear();
}

}  // namespace qvx

namespace {

// Shows all 12 words in the byte order of the machine, whatever the length of the record; unused
// bytes appear as zeros.
std::string words_of(const TraceRecord& record) {
  std::string text;
  for (size_t at = 0; at < kDataSize; at += sizeof(uint32_t)) {
    uint32_t word;
    std::memcpy(&word, record.data + at, sizeof word);
    text += format("%s%x", at == 0 ? "" : " ", word);
  }
  return text;
}

/// A formatter of the caller gets what is left of `room` bytes.
std::string line_of(const clsdcid& component, const TraceRecord& record, size_t room) {
  std::string line = format("%08X:%08X %8s %3u ", record.time, record.sequence, component.name, record.id);
  if (record.kind == TraceRecord::time_record) {
    uint16_t now[8];
    std::memcpy(now, record.data, sizeof now);
    line += format("%04d-%02d-%02d %02d:%02d:%02d (%d msec)", now[0], now[1], now[2], now[3], now[4], now[5],
                   now[6]);
  } else if (const auto formatter = reinterpret_cast<clsdformatter>(load(component.caller_value))) {
    // A formatter may itself trace or flush. The scope lets that happen once; from the second
    // level on tracing_service refuses, which ends the recursion.
    const ServingScope scope(CLSD_OUTPUT_TRACE);
    char text[kMostText] = "";
    formatter(record.id, record.data, text, uint32_t(room - line.size()));
    line += text;
  } else {
    line += words_of(record);
  }
  return line + "\n";
}

/// Writes the records of a component; false when they could not be written.
bool dump(Service& service, const clsdcid& component) {
  const auto buffer = service.traces.find(&component);
  // Nothing to write, or no open trace file, is no failure here and raises no alert.
  if (!buffer || service.outputs().open_trace() != LogFile::State::open) return true;
  std::string lines;
  // Works on a copy, so the buffer isn't locked while the formatter runs; one that traces to the
  // same component would otherwise lock the mutex twice.
  for (const TraceRecord& record : buffer->all()) {
    lines += line_of(component, record, kMostText - lines.size());
    if (lines.size() > kEnoughText && !service.outputs().write_trace(std::exchange(lines, {}))) return false;
  }
  return lines.empty() || service.outputs().write_trace(std::move(lines));
}

/// The running service, unless it lacks an output for binary traces that its caller asked for, or this thread
/// has come back to a function of his that takes them.
Service* tracing_service() {
  Service* const service = Service::running();
  if (!service || service->outputs().lack(CLSD_OUTPUT_TRACE) || refusing_outputs & CLSD_OUTPUT_TRACE) {
    return nullptr;
  }
  return service;
}

}  // namespace

void clsdtrace(clsdcid* component, uint32_t id, uint32_t level, const void* data, int32_t length) try {
  Service* const service = tracing_service();
  if (!service) return;
  const clsdcid* const all = service->components.all();
  if (!component) component = service->components.standard();
  if (component == all || !is_component(component)) return;
  // The switch must be on in the component and in the one for all, so the latter can silence every
  // component at once.
  const bool is_on = load(component->flags) & load(all->flags) & CLSD_COMPONENT_TRACE;
  if (!is_on || load(component->trace_level) < uint16_t(level)) return;
  // With a callback nothing is kept here, which is why clsdflush then has no records to write and
  // only calls the flush callback.
  if (const auto take = service->outputs().callbacks->binary_trace) {
    const ServingScope scope(CLSD_OUTPUT_TRACE);
    return take(component->name, id, level, data, length);
  }
  TraceRecord record{uint32_t(std::time(nullptr)),
                     service->traces.next_sequence(),
                     uint16_t(id),
                     uint16_t(length),
                     TraceRecord::data_record,
                     0,
                     {}};
  if (data && length > 0) std::memcpy(record.data, data, std::min(size_t(length), kDataSize));
  service->traces.find_or_make(component)->add(record);
} catch (const std::bad_alloc&) {
  // The record is lost.
} catch (const std::length_error&) {
  // So is one for a buffer that no memory could hold.
}

void clsdflush(clsdcid* component) try {
  Service* const service = tracing_service();
  if (!service) return;
  const clsdcid* const all = service->components.all();
  if (!component) component = service->components.standard();
  if (!is_component(component)) return;
  const Callbacks& callbacks = service->outputs().callbacks;
  if (callbacks->binary_trace) {
    const ServingScope scope(CLSD_OUTPUT_TRACE);
    if (const auto flush = callbacks->flush) flush(component->name, clsdget_regcomp());
    return;
  }
  if (component != all) {
    if (!dump(*service, *component)) raise_alert(1, {component->name});
    return;
  }
  // The components are gathered first, so formatters and file writes run after for_each has
  // returned.
  std::vector<const clsdcid*> registered;
  service->components.for_each([&](const clsdcid& one) { registered.push_back(&one); });
  for (const clsdcid* const one : registered) {
    // The first failure ends the flush, with one alert for all components instead of one for each.
    if (!dump(*service, *one)) return void(raise_alert(1, {"allcomp"}));
  }
} catch (const std::bad_alloc&) {
  // As when the file fails: the records stay.
}

#include "diag/components.h"

#include <optional>

#include "platform/text.h"

namespace qvx {
namespace {

constexpr size_t kLongestName = sizeof(clsdcid::name) - 1;
constexpr uint64_t kSmallestTraceBuffer = 640;
constexpr uint64_t kTraceRecordSize = 64;

/// The level of `name` in a text of entries "NAME:level" that are separated by semicolons.
std::optional<uint32_t> level_of(std::string_view name, std::string_view entries) {
  while (!entries.empty()) {
    const std::string_view entry = take_field(entries, ';');
    const size_t colon = entry.find(':');
    if (colon == entry.npos || trim(entry.substr(0, colon)).substr(0, kLongestName) != name) continue;
    if (const auto level = to_number<uint32_t>(trim(entry.substr(colon + 1)))) return level;
  }
  return std::nullopt;
}

}  // namespace

bool is_component(const clsdcid* component) {
  constexpr uint16_t kKnown =
      CLSD_COMPONENT_MARKS | CLSD_COMPONENT_TRACE | CLSD_COMPONENT_ARCHIVE | CLSD_COMPONENT_LOG;
  const uint16_t flags = load(component->flags);
  return (flags & CLSD_COMPONENT_MARKS) && !(flags & ~kKnown);
}

uint64_t trace_buffer_size(uint64_t size) {
  if (size <= kSmallestTraceBuffer) return kSmallestTraceBuffer;
  const uint64_t whole = size / kTraceRecordSize * kTraceRecordSize;
  return whole == size || whole > UINT64_MAX - kTraceRecordSize ? whole : whole + kTraceRecordSize;
}

Components::Components() {
  begin_run();
  all_ = registered_[0];
  standard_ = registered_[1];
}

void Components::begin_run() {
  const std::lock_guard lock(mutex_);
  for (auto& [name, record] : records_) record.registered = false;
  registered_.clear();
  file_log_levels_.clear();
  file_trace_levels_.clear();
  add_locked("ID for all components", "allcomp", 3200, {}, 0);
  add_locked("CLSD default component", "default", 3200, {}, 0);
}

void Components::set_file_levels(std::string log, std::string trace) {
  const std::lock_guard lock(mutex_);
  file_log_levels_ = std::move(log);
  file_trace_levels_ = std::move(trace);
}

void Components::take_file_levels() {
  const std::lock_guard lock(mutex_);
  for (clsdcid* const component : registered_) {
    if (component != all_ && component != standard_) take_file_levels(*component);
  }
}

void Components::take_file_levels(clsdcid& component) const {
  if (const auto level = level_of(component.name, file_log_levels_)) {
    store(component.log_level, *level);
    store(component.buffer_level, *level);
  }
  if (const auto level = level_of(component.name, file_trace_levels_)) {
    store(component.trace_level, uint16_t(*level));
  }
}

clsdcid* Components::add(const char* description, std::string_view name, uint64_t buffer_size, Levels levels,
                         uint64_t caller_value) {
  const std::lock_guard lock(mutex_);
  return add_locked(description, name, buffer_size, levels, caller_value);
}

clsdcid* Components::add_locked(const char* description, std::string_view name, uint64_t buffer_size,
                                Levels levels, uint64_t caller_value) {
  name = name.substr(0, kLongestName);
  const auto [entry, is_new] = records_.try_emplace(std::string(name));
  Record& record = entry->second;
  if (record.registered) return &record;
  if (is_new) put(record.name, sizeof record.name, name);
  const char* kept_description = description ? descriptions_.insert(description).first->c_str() : nullptr;

  store(record.description, kept_description);
  store(record.caller_value, caller_value);
  store(record.log_level, levels.log);
  store(record.buffer_level, levels.log);
  store(record.trace_level, uint16_t(levels.trace));
  take_file_levels(record);
  store(record.trace_buffer_size, trace_buffer_size(buffer_size));
  uint16_t switches = CLSD_COMPONENT_LOG | CLSD_COMPONENT_TRACE;
  if (!registered_.empty()) switches &= load(registered_.front()->flags);  // as "allcomp" has them
  store(record.flags, uint16_t(CLSD_COMPONENT_MARKS | switches));
  registered_.push_back(&record);
  record.registered = true;
  return &record;
}

clsdcid* Components::find(std::string_view name) {
  const std::lock_guard lock(mutex_);
  const auto entry = records_.find(name.substr(0, kLongestName));
  return entry != records_.end() && entry->second.registered ? &entry->second : nullptr;
}

}  // namespace qvx

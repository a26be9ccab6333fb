#pragma once

#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>

#include "qvx/clsd_component.h"

namespace qvx {

// Log calls read levels and flags of a component without a lock while others change them.
template <class Field>
Field load(const Field& field) {
  return __atomic_load_n(&field, __ATOMIC_RELAXED);
}
template <class Field>
void store(Field& field, Field value) {
  __atomic_store_n(&field, value, __ATOMIC_RELAXED);
}

bool is_component(const clsdcid* component);

/// The size that a binary trace buffer gets when `size` bytes are asked for.
uint64_t trace_buffer_size(uint64_t size);

/// The components of a service. Their records are never freed; each run of the service registers them anew.
class Components {
 public:
  struct Levels {
    uint32_t trace, log;
  };

  Components();

  /// Forgets registrations and levels of the last run, and registers "allcomp" and "default".
  void begin_run();

  /// Levels by component from the initialisation file, "NAME:level;NAME:level".
  void set_file_levels(std::string log, std::string trace);
  /// Gives these levels to components that were registered before the file was read, too.
  void take_file_levels();

  clsdcid* add(const char* description, std::string_view name, uint64_t buffer_size, Levels levels,
               uint64_t caller_value);
  clsdcid* find(std::string_view name);
  /// Calls `use` with each component that is registered, in that order.
  template <class Use>
  void for_each(Use use) const {
    const std::lock_guard lock(mutex_);
    for (clsdcid* const component : registered_) use(*component);
  }

  clsdcid* all() const { return all_; }
  clsdcid* standard() const { return standard_; }

 private:
  struct Record : clsdcid {
    bool registered = false;
  };

  clsdcid* add_locked(const char* description, std::string_view name, uint64_t buffer_size, Levels levels,
                      uint64_t caller_value);
  void take_file_levels(clsdcid& component) const;

  mutable std::mutex mutex_;
  std::map<std::string, Record, std::less<>> records_;  // by name
  std::deque<clsdcid*> registered_;
  std::set<std::string> descriptions_;
  std::string file_log_levels_, file_trace_levels_;
  clsdcid* all_ = nullptr;
  clsdcid* standard_ = nullptr;
};

}  // namespace qvx

/*
 * Turns lists of component levels in environment variables into numbers, either to look up one
 * module or to register each component that the logging and tracing lists name. Both ways parse a
 * whole variable with entries_of and then search the result with level_of, so they agree on
 * separators, on cut names and on which duplicate counts. Nothing is kept between calls: the
 * variables are read anew each time.
 */
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "platform/environment.h"
#include "platform/text.h"
#include "qvx/clsd.h"
#include "qvx/clsd_service.h"
#include "qvx/clsu_level.h"

using namespace qvx;

namespace {

constexpr size_t kLongestList = 511;
constexpr size_t kLongestName = 8;  // of a component

struct Entry {
  std::string module;
  // Empty when no number follows the name; level_of then passes over the entry.
  std::optional<int> level;
};

/// The number that a text begins with.
std::optional<int> leading_number(std::string_view text) {
  // The search starts behind a leading minus, so "-2x" yields "-2" and "3abc" yields "3".
  return to_number<int>(text.substr(0, text.find_first_not_of("0123456789", text.starts_with('-'))));
}

/// The entries of a list "NAME=level,NAME=level"; an apostrophe or a colon may stand for the "=". A name may
/// itself hold a colon.
std::vector<Entry> entries_of(const char* variable) {
  const std::string list = env(variable, kLongestList).value_or("");
  std::vector<Entry> entries;
  for (std::string_view rest = list; !rest.empty();) {
    const std::string_view entry = take_field(rest, ',');
    // The colon separates only when the entry has neither "=" nor an apostrophe: "A:B=3" names
    // "A:B" with level 3, while "A:3" names "A".
    const size_t end = entry.find_first_of(entry.find_first_of("='") == entry.npos ? ":" : "='");
    const std::string_view name = trim(entry.substr(0, end)).substr(0, kLongestName);
    if (name.empty()) continue;
    const std::string_view level = end == entry.npos ? "" : trim(entry.substr(end + 1));
    entries.push_back({std::string(name), leading_number(level)});
  }
  return entries;
}

// The last entry with a number wins: "A=1,A=4,A=x" gives 4. The module is cut as the entries were,
// so "LONGNAME1" finds an entry written as "LONGNAME2".
std::optional<int> level_of(const std::vector<Entry>& entries, std::string_view module) {
  std::optional<int> level;
  for (const Entry& entry : entries) {
    if (entry.module == module.substr(0, kLongestName) && entry.level) level = entry.level;
  }
  return level;
}

uint32_t usable_level(clsdcid* log, const std::vector<Entry>& entries, const std::string& module,
                      const char* kind) {
  // No level counts as zero silently; only a negative one is reported.
  const int level = level_of(entries, module).value_or(0);
  if (level >= 0) return uint32_t(level);
  clsdprintft(log, 2, "clsu_load_ENV_levels: Module %s's %s level is out of range. Defaulting to zero.",
              module.c_str(), kind);
  return 0;
}

}  // namespace

// Returns 1 both when no level is found, with *level set to 0, and when memory runs out, with
// *level untouched.
int clsu_get_ENV_level(const char* variable, const char* module, uint32_t* level) try {
  if (!variable || !module || !level) return 3;
  const auto found = level_of(entries_of(variable), module);
  *level = found ? uint32_t(*found) : 0;
  return found ? 0 : 1;
} catch (const std::bad_alloc&) {
  return 1;
}

int clsu_load_ENV_levels(clsdcid* log) try {
  const std::vector<Entry> log_levels = entries_of("QVX_DAEMON_LOGGING_LEVELS");
  const std::vector<Entry> trace_levels = entries_of("QVX_DAEMON_TRACING_LEVELS");
  std::set<std::string> done;
  int result = 0;
  for (const auto* const list : {&log_levels, &trace_levels}) {
    for (const Entry& entry : *list) {
      // A component in both lists is handled once, with both its levels; the second list adds only
      // names that the first lacks.
      if (!done.insert(entry.module).second) continue;
      const uint32_t log_level = usable_level(log, log_levels, entry.module, "log");
      const uint32_t trace_level = usable_level(log, trace_levels, entry.module, "trace");
      clsdcid* const component = clsdcompreg(nullptr, entry.module.c_str(), 1024, trace_level, log_level, 0);
      if (!component) {
        // The other components still get their turn, and the result is kept for the end.
        result = clsdinited();  // then there was no memory
        continue;
      }
      clsdset_loglvl(component, log_level);
      clsdset_tracelvl(component, uint16_t(trace_level));
      clsdprintft(log, 2, "clsu_load_ENV_levels: Module = %s, LogLevel = %d, TraceLevel = %d",
                  entry.module.c_str(), int(log_level), int(trace_level));
    }
  }
  return result;
} catch (const std::bad_alloc&) {
  return 1;
}

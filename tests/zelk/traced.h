#pragma once

#include <cstdarg>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "platform/environment.h"
#include "platform/text.h"
#include "support/temp_dir.h"
#include "zelk/zelk_fixture.h"

namespace qvx::zelk {

struct TracedLines {
  std::mutex mutex;
  std::string text;
};
inline TracedLines traced_lines;

QVX_PRINTF(4, 5) inline void keep_line(void*, void*, uint32_t, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::lock_guard guard(traced_lines.mutex);
  traced_lines.text += vformat(format, arguments) + "\n";
  va_end(arguments);
}

inline bool has_traced(const char* part) {
  const std::lock_guard guard(traced_lines.mutex);
  return traced_lines.text.find(part) != std::string::npos;
}

/// What the library reads in the environment when it starts, as long as this lives.
class TraceSettings {
 public:
  explicit TraceSettings(const char* level, const char* mask = nullptr, const char* components = nullptr) {
    set_env("QUARVEX_HOME", home_.path().c_str());
    set_env("ZELK_TRACE_LEVEL", level);
    if (mask) set_env("ZELK_FIELD_LEVEL", mask);
    if (components) set_env("ZELK_COMPONENT_TRACE", components);
  }
  TraceSettings(const TraceSettings&) = delete;
  ~TraceSettings() {
    for (const char* const name :
         {"QUARVEX_HOME", "ZELK_TRACE_LEVEL", "ZELK_FIELD_LEVEL", "ZELK_COMPONENT_TRACE"})
      unset_env(name);
  }

 private:
  const TempDir home_;
};

/// What the library traces while `action` runs, with these settings.
inline std::string traced(const char* level, const char* mask, const char* components,
                          const std::function<void()>& action) {
  const TraceSettings settings(level, mask, components);
  clscb callbacks{};
  callbacks.tracef = keep_line;
  traced_lines.text.clear();
  EXPECT_EQ(zelkInitializeF(ZELK_HERE, &callbacks, ZELK_THREADED), 0u);
  action();
  EXPECT_EQ(zelkShutdownF(ZELK_HERE, 0), 0u);
  const std::lock_guard guard(traced_lines.mutex);
  return traced_lines.text;
}

/// Each part must stand behind the one before.
inline void expect_in_order(const std::string& lines, const std::vector<std::string>& parts) {
  size_t end = 0;
  for (const std::string& part : parts) {
    const size_t found = lines.find(part, end);
    ASSERT_NE(found, lines.npos) << part << "\n" << lines;
    end = found + part.size();
  }
}

}  // namespace qvx::zelk

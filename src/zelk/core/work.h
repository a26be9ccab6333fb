#pragma once

#include <cstdint>

#include "platform/stranger.h"
#include "zelk/core/library_context.h"

namespace qvx::zelk {

/// A place in a program. The texts live for ever, as literals do.
struct Site {
  static Site here(const char* func = __builtin_FUNCTION(), const char* file = __builtin_FILE(),
                   uint32_t line = __builtin_LINE()) {
    return {func, file, line};
  }

  const char* func = nullptr;
  const char* file = nullptr;
  uint32_t line = 0;
};

/// What every inner function takes first: for whom it works, and where its traces go.
struct Work {
  /// Further objects in a full dump are shown by one line each.
  static constexpr uint32_t kDumpsObjects = 4;

  explicit Work(const LibraryContext& library, const Site& caller = {}) : library(&library), caller(caller) {}

  const LibraryContext* library;
  Site caller;  ///< of the public call
  uint32_t flags = 0;

  /// Whose connection it is about, if the log has to leave room for others; else null.
  const Stranger* stranger = nullptr;
};

}  // namespace qvx::zelk

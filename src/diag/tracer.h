#pragma once

#include <atomic>
#include <cstdint>

#include "qvx/clsd.h"

namespace qvx {

/// The trace output of a subsystem that has a level of its own and a writer that its caller can replace.
/// Writer and context are set before other threads trace; the level may change at any time.
struct Tracer {
  using Writer = void (*)(void* context, uint32_t level, const char* text);

  std::atomic<uint32_t> level{0};
  Writer writer = nullptr;  ///< null: the diagnostic service
  void* context =
      nullptr;  ///< the first argument of the writer; without one, the clsdcid that writes the lines
};

inline bool wants(const Tracer& tracer, uint32_t level) {
  return level <= tracer.level.load(std::memory_order_relaxed);
}
inline bool wants(const clsdcid* component, uint32_t level) {
  return !component || level <= __atomic_load_n(&component->buffer_level, __ATOMIC_RELAXED);
}

/// Up to which level a component's lines are logged. Without one, the diagnostic service isn't running.
inline uint32_t log_level_of(const clsdcid* component, uint32_t without_component = 0) {
  return component ? __atomic_load_n(&component->log_level, __ATOMIC_RELAXED) : without_component;
}

void trace(const Tracer& tracer, uint32_t level, const char* format, ...) QVX_PRINTF(3, 4);
void trace(clsdcid* component, uint32_t level, const char* format, ...) QVX_PRINTF(3, 4);

}  // namespace qvx

/// Writes a printf-like line to a Tracer or a component (`clsdcid*`, null for the default one). The arguments
/// are evaluated only when the level is wanted.
#define QVX_TRACE(to, level, ...)                                                      \
  do {                                                                                 \
    auto&& qvx_to = (to);                                                              \
    const uint32_t qvx_level = (level);                                                \
    if (::qvx::wants(qvx_to, qvx_level)) ::qvx::trace(qvx_to, qvx_level, __VA_ARGS__); \
  } while (0)

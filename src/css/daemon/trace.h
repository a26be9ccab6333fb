#pragma once

#include <atomic>

#include "diag/tracer.h"

namespace qvx::css {

/// The component "CSSCLNT", to which all lines of the client belong. Null until a context has started the
/// diagnostic service; then nothing is traced.
inline constinit std::atomic<clsdcid*> trace_component = nullptr;

inline bool wants(uint32_t level) {
  const clsdcid* const component = trace_component.load(std::memory_order_relaxed);
  return component && qvx::wants(component, level);
}

}  // namespace qvx::css

/// Writes a printf-like line, which begins with the name of the exported function. Levels: 0 errors, 1 what
/// ended well but may surprise, 2 messages, 3 details. The arguments are evaluated only when somebody wants
/// the level.
#define CSS_TRACE(level, ...)                                                   \
  do {                                                                          \
    const uint32_t css_level = (level);                                         \
    if (::qvx::css::wants(css_level))                                           \
      ::qvx::trace(::qvx::css::trace_component.load(), css_level, __VA_ARGS__); \
  } while (0)

/// Traces why a call fails, and throws its code.
#define CSS_FAIL(code, ...)          \
  do {                               \
    CSS_TRACE(0, __VA_ARGS__);       \
    throw ::qvx::css::Failure(code); \
  } while (0)

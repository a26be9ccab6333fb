#pragma once

#include "profile/core/context.h"

// Trace lines of the profile service begin with the function and the place that write them.

/// Writes a printf-like line. The arguments are evaluated only when somebody wants the level.
#define KIVEO_TRACE(context, level, format, ...)                                \
  do {                                                                          \
    const ::qvx::profile::Context& kiveo_context = (context);                   \
    if (kiveo_context.wants(level)) {                                           \
      kiveo_context.trace(__func__, level, "[at %s:%d] " format, __FILE_NAME__, \
                          __LINE__ __VA_OPT__(, ) __VA_ARGS__);                 \
    }                                                                           \
  } while (0)

/// The same with a result in front.
#define KIVEO_TRACE_RESULT(context, level, status, format, ...)               \
  do {                                                                        \
    const uint32_t kiveo_status = (status);                                   \
    KIVEO_TRACE(context, level, "Result: (%u) %s. " format, kiveo_status,     \
                clskiveo_getErrStr(kiveo_status) __VA_OPT__(, ) __VA_ARGS__); \
  } while (0)

/// Traces why a call fails, and throws its result.
#define KIVEO_FAIL(context, status, ...)                        \
  do {                                                          \
    const uint32_t kiveo_failure = (status);                    \
    KIVEO_TRACE_RESULT(context, 0, kiveo_failure, __VA_ARGS__); \
    throw ::qvx::profile::Failure(kiveo_failure);               \
  } while (0)

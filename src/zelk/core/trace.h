#pragma once

#include <exception>

#include "zelk/core/work.h"

namespace qvx::zelk {

/// Writes a line, whatever its level. `site`: who writes it.
void trace(const Work& work, uint32_t field, int32_t level, const Site& site, const char* format, ...)
    QVX_PRINTF(5, 6);

/// The same with the name and value of a code behind the text.
void trace_code(const Work& work, uint32_t field, int32_t level, const Site& site, uint32_t code,
                const char* format, ...) QVX_PRINTF(6, 7);

/// Writes what a system call reported, below the line about the failure: `step` names it, `info` may tell
/// more.
void trace_os_error(const Work& work, uint32_t field, int32_t level, const Site& site, int error,
                    const char* step, const char* info = "");

/// Writes a line of a dump, without a place.
void dump_line(const Work& work, const char* format, ...) QVX_PRINTF(2, 3);

}  // namespace qvx::zelk

// Trace lines cost a comparison when nobody wants them, and never fail: one that finds no memory is lost.
#define ZELK_WRITE(write, work, field, level, site, ...)              \
  do {                                                                \
    const ::qvx::zelk::Work& zelk_work = (work);                      \
    if (!zelk_work.library->wants(field, level)) break;               \
    try {                                                             \
      ::qvx::zelk::write(zelk_work, field, level, site, __VA_ARGS__); \
    } catch (const std::exception&) {                                 \
    }                                                                 \
  } while (0)
#define ZELK_TRACE(work, field, level, ...) \
  ZELK_WRITE(trace, work, field, level, ::qvx::zelk::Site::here(), __VA_ARGS__)
#define ZELK_TRACE_CODE(work, field, level, code, ...) \
  ZELK_WRITE(trace_code, work, field, level, ::qvx::zelk::Site::here(), code, __VA_ARGS__)

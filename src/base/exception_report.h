#pragma once

#include <cstdint>
#include <string>

#include "base/exception_context.h"

namespace qvx {

/// Writes a line through the caller's trace writer when the trace level is at least `level`.
void clskTrace(const clskCtx& context, uint32_t level, const char* format, ...) QVX_PRINTF(3, 4);

/// The same for a finished text of any length.
void clskTraceLine(const clskCtx& context, uint32_t level, const std::string& text);

/// Writes a line through the caller's log writer, if there is one.
void clskLog(const clskCtx& context, const char* format, ...) QVX_PRINTF(2, 3);

/// Ends the process because no try statement takes the thread's newest error.
[[noreturn]] void report_unhandled(const char* reason, const char* module, const char* location) noexcept;

/// The calls that the thread is in, one a line.
std::string clskStackDump() noexcept;

}  // namespace qvx

#pragma once

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <string_view>

#include "qvx/export.h"

namespace qvx {

// They write at once what they are given, behind what the process has printed so far, and return the number
// of bytes, or -2.
int32_t write_standard_output(std::string_view text);
int32_t write_standard_error(std::string_view text);

/// The same for a text that is formatted: at most 1023 bytes of it.
QVX_PRINTF(2, 0) int32_t write_formatted(std::FILE* stream, const char* format, va_list arguments);

}  // namespace qvx

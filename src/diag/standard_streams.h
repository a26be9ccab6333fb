#pragma once

#include <cstdint>
#include <string_view>

namespace qvx {

// Both write at once what they are given, behind what the process has printed so far. They return the number
// of bytes, or -2.
int32_t write_standard_output(std::string_view text);
int32_t write_standard_error(std::string_view text);

}  // namespace qvx

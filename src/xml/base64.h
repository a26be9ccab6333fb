#pragma once

#include <cstddef>
#include <string_view>

namespace qvx {

constexpr size_t kBase64LineBytes = 48;  ///< that fill a line of 64 characters

constexpr size_t base64_length(size_t bytes) { return (bytes + 2) / 3 * 4; }

/// Writes the bytes as one line without an end. Returns the end of what was written.
char* base64_encode(std::string_view bytes, char* out);

/// Writes at most 3 bytes for every 4 characters and returns the end of what was written. White space is
/// skipped; decoding ends before the first group that is not whole.
char* base64_decode(std::string_view text, char* out);

}  // namespace qvx

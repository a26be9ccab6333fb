#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace qvx {

// Release numbers have five fields of 8, 4, 8, 4 and 8 bits, so that a later release is the greater number.

/// The release of this library, twice.
inline constexpr uint32_t kRelease = 0x0B200000;
#define QVX_RELEASE "11.2.0.0.0"

/// "11.2.0.0.0" for 0x0B200000.
std::string release_text(uint32_t release);

/// Nothing when the text isn't that of a release number.
std::optional<uint32_t> to_release(std::string_view text);

}  // namespace qvx

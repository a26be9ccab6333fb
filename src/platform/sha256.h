#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace qvx {

/// Takes no lock, so it works in a forked process, too.
std::array<uint8_t, 32> sha256(std::string_view bytes);

}  // namespace qvx

#pragma once

#include <cstdint>
#include <optional>

namespace qvx {

/// Makes a system call fail with `error` in this process from now on, or only where its first argument has
/// the given value. False when the machine has no system call filters.
bool refuse_call(uint32_t call, uint32_t error, std::optional<uint32_t> first_argument = {});

}  // namespace qvx

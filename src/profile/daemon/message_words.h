#pragma once

#include <string_view>

#include "qvx/clskiveom.h"

namespace qvx::profile {

// The texts that stand in messages for types and results. Those without context trace nothing.

const char* type_text(uint32_t type);
/// 0 for an unknown text.
uint32_t read_type(std::string_view text);
constexpr bool is_type(uint32_t type) {
  return type >= CLSKIVEOM_GET_PROFILE && type <= CLSKIVEOM_KILL_RESPONSE;
}
constexpr bool is_request(uint32_t type) { return type % 2 == 1; }

const char* result_text(uint32_t result);
uint32_t read_result(std::string_view text);

/// What the daemon answers for a failure of its own, and what its answer means to the client.
uint32_t result_of_status(uint32_t status);
uint32_t status_of_result(uint32_t result);

}  // namespace qvx::profile

#pragma once

#include <string_view>

namespace qvx::resapi {

// Keys that have a meaning of their own in a reply; every other container is named after an entity.

inline constexpr std::string_view kSequenceNumber = "VORELEVT_SEQNUM";
inline constexpr std::string_view kErrors = "ERROR";   // names and the codes of what failed
inline constexpr std::string_view kExists = "EXISTS";  // names, and whether each is registered
inline constexpr std::string_view kResult = "RESULT";  // names no entity
inline constexpr std::string_view kState = "STATE";    // holds several values of this one attribute

}  // namespace qvx::resapi

#pragma once

#include <string>
#include <string_view>

namespace qvx {

enum class CanonicalPlace { attribute, content, outside_root };

/// Appends a text as canonical text has it: references end without a semicolon, and outside the root element
/// white space is left out.
void escape_canonical(std::string_view text, CanonicalPlace place, std::string& out);

}  // namespace qvx

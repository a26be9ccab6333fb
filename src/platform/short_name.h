#pragma once

#include <string>
#include <string_view>

namespace qvx {

/// Stands for a text where there is no room for it: "=" and 32 digits.
std::string digest_name(std::string_view text);

/// The text itself, or when it's longer than `most` its beginning and its digest: still the same name for the
/// same text, and for others another one. `most` leaves room for a digest.
std::string short_name(std::string_view text, size_t most);

}  // namespace qvx

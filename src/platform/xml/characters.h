#pragma once

#include <string_view>

namespace qvx::xml {

/// Whether a text is UTF-8 and has only characters that a document can hold.
bool is_text(std::string_view text);

/// Whether a text can name an element or attribute that the parser reads.
bool is_name(std::string_view text);

}  // namespace qvx::xml

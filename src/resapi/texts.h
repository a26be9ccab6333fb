#pragma once

#include <cstdint>
#include <new>
#include <stdexcept>
#include <string_view>
#include <vector>

namespace qvx::resapi {

/// Stands between the names of a list that travels as one text.
inline constexpr char kNameSeparator = '\1';

/// Whether a text may be a name or a value: no control characters, which separate texts on the wire, and no
/// '^'. Bytes from 0x80 on are letters of other languages.
bool is_plain(std::string_view text);

/// Whether a text may name a resource.
bool clsvorel_resname_valid(std::string_view name);

/// The words of a text. Only blanks separate them.
std::vector<std::string_view> words(std::string_view text);

/// The number at the start of a text, as near as it fits; 0 when there is none.
int32_t clsvorelStrToInt(std::string_view text);

/// Runs the body of an exported function; answers `code` when memory runs out or a text gets too long.
template <class Body>
uint32_t with_memory(uint32_t code, Body body) {
  try {
    return body();
  } catch (const std::bad_alloc&) {
    return code;
  } catch (const std::length_error&) {
    return code;
  }
}

}  // namespace qvx::resapi

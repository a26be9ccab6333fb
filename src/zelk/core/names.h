#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "zelk/core/failure.h"

namespace qvx::zelk {

// Codes in texts: "zelkretFail (1)".
std::string code_text(uint32_t code);
std::string type_text(uint32_t type);
std::string module_type_text(uint32_t type);     ///< zelkModuleType
std::string function_type_text(uint32_t type);   ///< zelkModFuncType
std::string transport_code_text(uint32_t code);  ///< szelkret

/// A text that may be missing.
inline const char* shown(const char* text) { return text ? text : "(null)"; }

/// "INFINITE", or "%u ms".
std::string timeout_text(uint32_t milliseconds);

/// A handle: 16 hexadecimal digits.
std::string oid_text(uint64_t handle);

/// The eight letters that mark a record: "zelkEndp (6b6c657a 70646e45)".
std::string magic_text(const char* magic);

/// The parts of "type://rest". A name without "://" is all type.
struct TypeName {
  std::string type;
  std::string_view rest;  ///< in the name
};
TypeName split_type_name(const Work& work, const char* name);

/// "type://rest", or the part that there is. Refused when it doesn't fit `most` bytes with its zero byte.
std::string join_type_name(const Work& work, std::string_view type, std::string_view rest, size_t most);

/// "type://host:port", or the parts that there are.
std::string join_address(std::string_view type, std::string_view host, std::string_view port);

}  // namespace qvx::zelk

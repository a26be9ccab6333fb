#pragma once

#include <cerrno>
#include <system_error>

namespace qvx {

/// Reports that the kernel refused `what`, with the reason in errno (or `code`).
[[noreturn]] inline void throw_system_error(const char* what, int code = errno) {
  throw std::system_error(code, std::generic_category(), what);
}

}  // namespace qvx

#pragma once

#include <cstdio>
#include <string_view>

namespace qvx {

/// Prints a line to standard output, with the line end that the text may lack.
inline void print_line(const char* mark, std::string_view text) {
  std::printf("%s%.*s%s", mark, int(text.size()), text.data(), text.ends_with('\n') ? "" : "\n");
}

}  // namespace qvx

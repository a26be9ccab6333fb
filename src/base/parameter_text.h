#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "qvx/slos.h"

namespace qvx {

/// An operating-system error for people, cut to `size` with its zero byte. The result is that of
/// clsuSlosFormatUser.
struct OsErrorText {
  explicit OsErrorText(const slosError& error, size_t size = 1570);

  int result = 0;
  std::string text;
};

/// Whether a parameter of an error record only says where the error comes from: "mod=...", "loc=..." or the
/// record's own "product:facility:code". Message 912 prints the latter.
bool tells_origin(std::string_view product, std::string_view facility, std::string_view parameter);

}  // namespace qvx

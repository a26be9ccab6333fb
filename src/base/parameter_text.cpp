#include "base/parameter_text.h"

#include <charconv>

#include "base/error_stack.h"
#include "qvx/clsu_slos.h"

namespace qvx {

OsErrorText::OsErrorText(const slosError& error, size_t size) : text(size, '\0') {
  result = clsuSlosFormatUser(&error, nullptr, nullptr, nullptr, text.data(), &size);
  text.resize(size);
}

bool tells_origin(std::string_view product, std::string_view facility, std::string_view parameter) {
  if (parameter.starts_with("mod=") || parameter.starts_with("loc=")) return true;
  for (const std::string_view field : {product, facility}) {
    if (!parameter.starts_with(field) || !parameter.substr(field.size()).starts_with(':')) return false;
    parameter.remove_prefix(field.size() + 1);
  }
  int64_t code = 0;
  const auto read = std::from_chars(parameter.data(), parameter.data() + parameter.size(), code);
  return read.ec == std::errc() && code != kOsError;
}

}  // namespace qvx

#pragma once

#include <array>
#include <cstdarg>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "base/error_stack.h"

namespace qvx {

/// The parameters of one record while it is put together. The texts and bytes of the lists are only pointed
/// to.
class ErrorParameters {
 public:
  ErrorParameters() { parameters_.reserve(8); }
  ErrorParameters(const ErrorParameters&) = delete;

  void add(std::span<const clskParm> parameters);
  void add_text(std::string text);

  /// Adds "word=value", unless the value is null.
  void add_labelled(const char* word, const char* value);

  /// Adds parameters of a variable list, each with its type. Bytes and texts are cut to 1024.
  void add_list(uint32_t count, va_list list);

  /// Adds message items up to the one of type 0, as many as a record has room for.
  void add_items(va_list items);

  operator std::span<const clskParm>() const { return parameters_; }

 private:
  void add(uint32_t type, const void* bytes, uint64_t length);

  std::vector<clskParm> parameters_;
  std::array<std::string, 5> texts_;  // name or code, module, location, message, stack trace
  size_t text_count_ = 0;
};

}  // namespace qvx

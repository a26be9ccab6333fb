#pragma once

#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstring>

#include "platform/text.h"
#include "qvx/export.h"

namespace qvx {

/// Lines about what went wrong, in a buffer of the caller's. What has no room is cut. Allocates nothing.
class ErrorLines {
 public:
  ErrorLines(char* buffer, uint32_t size, uint32_t* length) : buffer_(buffer), size_(size), length_(length) {
    *buffer_ = '\0';
    *length_ = 0;
  }

  QVX_PRINTF(2, 3) void add(const char* format, ...) {
    char text[4096];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    put(buffer_ + *length_, size_ - *length_, text);
    *length_ += uint32_t(std::strlen(buffer_ + *length_));
    ++count_;
  }

  uint32_t count() const { return count_; }

 private:
  char* buffer_;
  uint32_t size_;
  uint32_t* length_;
  uint32_t count_ = 0;
};

}  // namespace qvx

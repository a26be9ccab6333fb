#pragma once

#include <string>
#include <string_view>

#include "base/catalogue.h"
#include "qvx/clsem_gen.h"

namespace qvx {

/// The words that a header can hold, filled in for one message.
class MessageHeader {
 public:
  /// What of a message headers show.
  struct Subject {
    std::string_view product, facility;
    uint32_t number = 0, severity = 0;
    std::string_view druid;
  };

  /// `time` null is now; `text` null is no header.
  MessageHeader(const Catalogue& catalogue, const clsemtime* time, const char* text, const Subject& subject);

  const std::string& text() const { return text_; }

  // Widths as callers count on them: some words are counted with a fixed width, whatever they show.
  size_t width() const { return width_; }
  size_t last_line_width() const { return last_line_width_; }
  size_t widest_line_width() const { return widest_line_width_; }

 private:
  std::string text_;
  size_t width_ = 0, last_line_width_ = 0, widest_line_width_ = 0;
};

}  // namespace qvx

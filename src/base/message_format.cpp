/*
 * Fills the placeholders of message texts with typed arguments, strictly one for one. A mismatch
 * in count or type takes back what was appended, so callers can fall back to another text.
 */
#include "base/message_format.h"

#include "platform/text.h"

namespace qvx {

bool MessageArgument::append_to(std::string& out, char placeholder) const {
  if (const auto* number = std::get_if<int64_t>(&value_)) {
    if (placeholder == 'd') out += std::to_string(*number);
    // A negative number is shown as 32 bits, so -1 gives 4294967295; others keep all 64 bits.
    if (placeholder == 'u') out += std::to_string(*number < 0 ? uint32_t(*number) : uint64_t(*number));
    return placeholder == 'd' || placeholder == 'u';
  }
  if (placeholder != 's') return false;
  if (const auto* text = std::get_if<std::string_view>(&value_)) {
    out += *text;
  } else {
    out += format("%p", std::get<Address>(value_).value);
  }
  return true;
}

std::string MessageArgument::text() const {
  std::string text;
  append_to(text, std::holds_alternative<int64_t>(value_) ? 'd' : 's');
  return text;
}

int append_message(std::string& out, std::string_view text, std::span<const MessageArgument> arguments) {
  const size_t start = out.size();
  const auto refuse = [&](int code) {
    out.resize(start);
    return code;
  };
  size_t next = 0;
  for (size_t at = 0; at < text.size(); ++at) {
    // A percent sign at the very end has no letter behind it and is copied as it is.
    if (text[at] != '%' || at + 1 == text.size()) {
      out += text[at];
      continue;
    }
    if (text[at + 1] == '%') {
      out += text[++at];
      continue;
    }
    if (next == arguments.size()) return refuse(kWrongArgumentCount);
    if (!arguments[next++].append_to(out, text[++at])) return refuse(kWrongArgumentType);
  }
  return next == arguments.size() ? int(out.size() - start) : refuse(kWrongArgumentCount);
}

int append_message_of_texts(std::string& out, std::string text, std::span<const MessageArgument> arguments) {
  // Steps over both characters, so the second sign of "%%" doesn't start a placeholder.
  for (size_t at = 0; (at = text.find('%', at)) != text.npos && at + 1 < text.size(); at += 2) {
    if (text[at + 1] != '%') text[at + 1] = 's';
  }
  return append_message(out, text, arguments);
}

}  // namespace qvx

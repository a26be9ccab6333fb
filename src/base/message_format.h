#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <variant>

namespace qvx {

/// What fills a placeholder of a message text: a number %d or %u, a text or an address %s. Texts are not
/// copied.
class MessageArgument {
 public:
  struct Address {
    const void* value;
  };

  template <std::integral Number>
  MessageArgument(Number number) : value_(int64_t(number)) {}
  MessageArgument(std::string_view text) : value_(text) {}
  MessageArgument(const std::string& text) : value_(std::string_view(text)) {}
  MessageArgument(const char* text) : value_(std::string_view(text)) {}
  MessageArgument(Address address) : value_(address) {}

  /// The argument as text, whatever its type.
  std::string text() const;

  /// Appends the argument; false when the placeholder wants another type.
  bool append_to(std::string& out, char placeholder) const;

 private:
  std::variant<int64_t, std::string_view, Address> value_;
};

enum : int {
  kWrongArgumentCount = -6,
  kWrongArgumentType = -10,
};

/// Appends a message text with its placeholders filled in; "%%" is a percent sign. Answers the length of what
/// was appended, or a negative code; then nothing is.
int append_message(std::string& out, std::string_view text, std::span<const MessageArgument> arguments);

/// The same for arguments that are texts already, whatever the placeholders ask for.
int append_message_of_texts(std::string& out, std::string text, std::span<const MessageArgument> arguments);

}  // namespace qvx

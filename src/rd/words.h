#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/message_table.h"
#include "platform/release.h"
#include "platform/text.h"
#include "qvx/rdret.h"

namespace qvx::rd {

inline constexpr std::string_view kVersion = QVX_RELEASE;

/// "on", "true", "yes" and "1", or their opposites, in any case; also the words of the messages.
inline std::optional<bool> to_boolean(std::string_view text) {
  for (const char* word : {"on", "true", "yes", "1"}) {
    if (iequals(text, word)) return true;
  }
  for (const char* word : {"off", "false", "no", "0"}) {
    if (iequals(text, word)) return false;
  }
  const MessageFacility& messages = *find_messages("ruvo", "RDE");
  if (iequals(text, messages.find(RDRET_YES_MESSAGE)->text)) return true;
  if (iequals(text, messages.find(RDRET_NO_MESSAGE)->text)) return false;
  return std::nullopt;
}

/// Writes each byte as %XX that would end an attribute or a line, or be read as something else.
/// `only_graphic` also does so with blanks and all that isn't plain ASCII.
std::string encode(std::string_view bytes, bool only_graphic);

/// Reads what `encode` wrote; backslashes, which older texts protect such characters with, are dropped.
std::string decode(std::string_view text);

}  // namespace qvx::rd

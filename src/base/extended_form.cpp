// The extended form of an error stack: the messages for people, the oldest record first.

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "base/exception_context.h"
#include "base/message_table.h"
#include "platform/text.h"
#include "qvx/clsu.h"
#include "qvx/slos.h"

namespace qvx {
namespace {

constexpr size_t kMostText = 8192;  // with the zero byte
constexpr char kNotice[] = "RUVO:CLSU:ERR:ERRSPACE";

/// What stands before a message: "CLSU-00912: ".
struct Origin {
  std::string product, facility;
  uint32_t code;

  std::string prefix() const {
    if (facility.empty()) return product + ": ";
    return code ? format("%s-%05u: ", facility.c_str(), code) : facility + ": ";
  }
};

/// Lines that each start two blanks further to the right than the one before.
class Staircase {
 public:
  void add(const std::string& line) {
    if (!text_.empty() && text_.back() != '\n') text_ += '\n';
    text_.append(indent_, ' ').append(line);
    indent_ += 2;
  }
  const std::string& text() const { return text_; }

 private:
  std::string text_;
  size_t indent_ = 0;
};

/// The origin that a named error's name tells: "RUVO:CLSU:ERR:BADPARM" comes from facility "ERR" of "CLSU".
Origin origin_of_name(std::string_view name) {
  std::vector<std::string> fields;
  for (size_t start = 0; start < name.size();) {
    const size_t end = std::min(name.find(':', start), name.size());
    if (end > start) fields.emplace_back(name.substr(start, end - start));
    start = end + 1;
  }
  fields.resize(std::max<size_t>(fields.size(), 1));
  if (fields.size() == 1) return {fields[0], "", kNamedError};
  fields.resize(4);
  return {fields[1], fields[2], to_number<uint32_t>(fields[3]).value_or(kNamedError)};
}

std::string os_error_text(uint64_t address) {
  std::array<char, 1570> text{};
  uint64_t size = text.size();
  const int result =
      clsuSlosFormatUser(reinterpret_cast<const slosError*>(address), nullptr, nullptr, nullptr, text.data(), &size);
  if (result == 0) return text.data();
  return format("[Format of SLOS failed with error %u]\n", unsigned(result)).substr(0, std::strlen(text.data()));
}

bool begins_with_number(std::string_view text) {
  if (text.starts_with('-') || text.starts_with('+')) text.remove_prefix(1);
  return !text.empty() && is_digit(text.front());
}

/// Whether the text only repeats where the record comes from. Message 912 prints it.
bool repeats_origin(const Origin& origin, std::string_view text) {
  if (text.starts_with("loc=") || text.starts_with("mod=")) return true;
  const std::string start = origin.product + ":" + origin.facility + ":";
  return text.starts_with(start) && begins_with_number(text.substr(start.size())) &&
         text.substr(start.size()) != "912";
}

}  // namespace
}  // namespace qvx

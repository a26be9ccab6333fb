// The extended form of an error stack: the messages for people, the oldest record first.

#include <algorithm>
#include <array>
#include <list>
#include <vector>

#include "base/exception_context.h"
#include "base/message_format.h"
#include "base/message_table.h"
#include "base/parameter_text.h"
#include "platform/text.h"

namespace qvx {
namespace {

/// What stands before a message: "CLSU-00912: ".
struct Origin {
  std::string product, facility;
  uint32_t code;

  std::string prefix() const {
    // The product shows only when there is no facility. Code 0 leaves the number out, as in "CLSU:
    // ".
    if (facility.empty()) return product + ": ";
    return code ? format("%s-%05u: ", facility.c_str(), code) : facility + ": ";
  }
};

/// Lines that each start two blanks further to the right than the one before.
class Staircase {
 public:
  // Adding "a", "b" and "c" gives "a", then "b" after two blanks, then "c" after four. Only the
  // first line of a longer text is indented, and a text that ends in a newline gets no second one.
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
  // Empty fields are skipped, so "A::B" has two. For "RUVO:CLSU:ERR:BADPARM" the last field is no
  // number and the code is kNamedError, while "RUVO:CLSU:ERR:12" gives the prefix "ERR-00012: ".
  std::vector<std::string> fields;
  for (size_t start = 0; start < name.size();) {
    const size_t end = std::min(name.find(':', start), name.size());
    if (end > start) fields.emplace_back(name.substr(start, end - start));
    start = end + 1;
  }
  // An empty name still needs one field for the line below.
  fields.resize(std::max<size_t>(fields.size(), 1));
  if (fields.size() == 1) return {fields[0], "", kNamedError};
  // Pads short names with empty fields and drops what follows the fourth. "A:B" thus has product
  // "B" and no facility.
  fields.resize(4);
  return {fields[1], fields[2], to_number<uint32_t>(fields[3]).value_or(kNamedError)};
}

std::string os_error_text(uint64_t address) {
  // The parameter's value is the address of the error structure, which must still be there when
  // the text is made.
  const OsErrorText error(*reinterpret_cast<const slosError*>(address));
  return error.result == 0 ? error.text : format("[Format of SLOS failed with error %d]\n", error.result);
}

/// The record's parameters as its message takes them.
class Arguments {
 public:
  Arguments(const clskErr& errors, int record, const Origin& origin) {
    for (int i = 1; i <= errors.parameter_count(record); ++i) add(*errors.parameter(record, i), origin);
  }

  const std::vector<MessageArgument>& all() const { return arguments_; }

 private:
  void add(const clskParm& parameter, const Origin& origin) {
    const char* text = reinterpret_cast<const char*>(parameter.value);
    switch (parameter.type) {
      case CLSK_ZSTR:
        // A string that only tells the origin is already in the prefix. It is left out, so the
        // arguments after it move up one place.
        if (!tells_origin(origin.product, origin.facility, text)) arguments_.emplace_back(text);
        break;
      case CLSK_PTR:
        arguments_.emplace_back(MessageArgument::Address{text});
        break;
      case CLSK_SB8:
        arguments_.emplace_back(int64_t(parameter.value));
        break;
      case CLSK_SLOS:
        arguments_.emplace_back(os_errors_.emplace_back(os_error_text(parameter.value)));
        break;
      default:
        arguments_.emplace_back(text);
    }
  }

  std::vector<MessageArgument> arguments_;
  // A list never moves its strings, so an argument that refers to one stays good while others are
  // added.
  std::list<std::string> os_errors_;
};

/// The name of a named error. Only a broken record has none.
const char* name_of(const clskErr& errors, int record) {
  // A named error carries its name as parameter 1. Without it, or with one that is no text, the
  // process ends. The result points to the parameter's own text.
  const auto name = errors.parameter(record, 1);
  if (!name) {
    const std::string text = format("%s-%05d NO PARAMETER LEVEL %d COUNT %d\n",
                                    errors.facility(record)->facility, int(errors.code(record)), record, 1);
    clskGoPanic(text.c_str(), "clskGetParameter", "(:CLSK00026:)");
  }
  if (name->type != CLSK_RAW && name->type != CLSK_ZSTR) {
    const std::string text = format("INVALID PARAMETER TYPE %u\n", name->type);
    clskGoPanic(text.c_str(), "clskAppendNamedError", "(:CLSK00020:)");
  }
  return reinterpret_cast<const char*>(name->value);
}

std::string named_message(const clskErr& errors, int record, const std::string& name) {
  const char* message = errors.labelled(record, "msg");
  // Without a message the name stands in: "FOO" gives "FOO:  [FOO]".
  return origin_of_name(name).prefix() + (message ? message : " [" + name + "]");
}

std::string coded_message(const clskErr& errors, int record) {
  const clskFac& facility = *errors.facility(record);
  const Origin origin{facility.product, facility.facility, errors.code(record)};
  const Arguments arguments(errors, record, origin);
  const MessageFacility* messages = find_messages(origin.product, origin.facility);
  const MessageRow* message = messages ? messages->find(int(origin.code)) : nullptr;
  // An unknown code still gives a line, with its prefix and this text.
  const char* text = message ? message->text : "NO MESSAGE FOUND";
  std::string line = origin.prefix();
  const int result = append_message(line, text, arguments.all());
  // A failed format does not lose the record: the error and the raw message text are added to the
  // line.
  if (result < 0) line += format("LSF error %d with fmt '%s'", result, text);
  return line;
}

std::string extended_form(const clskErr& errors, int start) noexcept {
  Staircase stairs;
  // Record 1 is the newest, so counting down puts the oldest first. A start of 3 leaves out the
  // two newest, and one beyond the count gives an empty text.
  for (int i = errors.count(); i >= start; --i) {
    const clskFac& facility = *errors.facility(i);
    const bool named = errors.code(i) == kNamedError && std::string_view(facility.product) == "ruvo" &&
                       std::string_view(facility.facility) == "CLSU";
    const std::string name = named ? name_of(errors, i) : "";
    // Skipped before the staircase sees it, so a notice takes no step to the right.
    if (name == kNotice) continue;
    stairs.add(named ? named_message(errors, i, name) : coded_message(errors, i));
  }
  return stairs.text();
}

}  // namespace
}  // namespace qvx

using namespace qvx;

void clskErrGetBufExt(const clskErr* err, uint32_t start, char* buffer, uint64_t size) {
  constexpr uint64_t kReserve = 4;
  // Comes first, so that a null stack or a buffer of fewer than 4 bytes leaves only zeros.
  std::fill_n(buffer, size, '\0');
  if (!err || size < kReserve) return;
  // A start of 0 counts as 1, and the upper limit keeps the value within an int.
  std::string text = extended_form(*err, int(std::clamp<uint32_t>(start, 1, INT32_MAX)));
  // A buffer of 10 bytes gets at most 6 characters. The cut comes before the newline is taken off,
  // so the result may be shorter still.
  if (text.size() > size - kReserve) text.resize(size - kReserve);
  if (text.ends_with('\n')) text.pop_back();
  put(buffer, size, text);
}

// The text is limited by kMostText. A null stack gives an empty string, not null. The copy comes
// from clskAlloc and goes back through clskFree.
char* clskErrGetExt(const clskErr* err, uint32_t start) {
  std::array<char, kMostText> text;
  clskErrGetBufExt(err, start, text.data(), text.size());
  return clskStrdup(text.data());
}

void clskThrGetBufExt(uint32_t start, char* buffer, uint64_t size) {
  clskErrGetBufExt(clskThrGetErr(), start, buffer, size);
}

char* clskThrGetExt(uint32_t start) { return clskErrGetExt(clskThrGetErr(), start); }

#include <cstring>
#include <string>
#include <vector>

#include "base/message_format.h"
#include "base/message_table.h"
#include "osd/error.h"
#include "platform/text.h"
#include "qvx/clsu_slos.h"

namespace qvx {
namespace {

constexpr size_t kLeastBuffer = 80;
constexpr size_t kLongestLine = 255;

struct ErrorText {
  int result = 0;
  std::vector<std::string> lines;
};

void append_other_lines(const slosError& error, std::vector<std::string>& lines) {
  std::string_view rest(error.other, strnlen(error.other, sizeof error.other));
  while (!rest.empty()) lines.emplace_back(take_field(rest, '\n'));
}

ErrorText diagnostic_text(const slosError& error) {
  if (error.category == 0) return {1, {"[clsuSlosFormatDiag called with non-error slos.]"}};
  const bool has_call = error.category != kMisuse;
  ErrorText text;
  text.lines.push_back(format("SLOS: cat=%d, opn=%s, dep=%s, loc=%s", error.category,
                              has_call && *error.operation ? error.operation : "(none)",
                              has_call ? std::to_string(error.oserr).c_str() : "(none)",
                              *error.location ? error.location : "(none)"));
  append_other_lines(error, text.lines);
  return text;
}

void append_message_line(std::vector<std::string>& lines, int number,
                         std::vector<MessageArgument> arguments = {}) {
  std::string line = format("CLSU-%05d: ", number);
  append_message(line, find_messages("ruvo", "CLSU")->find(number)->text, arguments);
  line.resize(std::min(line.size(), kLongestLine));
  lines.push_back(std::move(line));
}

ErrorText user_text(const slosError& error) {
  ErrorText text;
  if (error.category == 0) {
    append_message_line(text.lines, 106);
    text.result = 1;
    return text;
  }
  if (error.category == kMisuse) {
    append_message_line(text.lines, 105);
  } else if (*error.operation) {
    append_message_line(text.lines, 100, {error.operation, std::to_string(error.oserr)});
    const std::string reason = system_message(error.oserr);
    if (!reason.empty()) append_message_line(text.lines, 101, {reason});
  } else {
    append_message_line(text.lines, 102);
  }
  if (*error.location) append_message_line(text.lines, 103, {error.location});
  std::vector<std::string> other;
  append_other_lines(error, other);
  for (const std::string& line : other) append_message_line(text.lines, 104, {line});
  return text;
}

/// Writes the lines with a newline each, as far as there is room for them and a terminating zero.
int write(const ErrorText& text, char* buffer, size_t* size) {
  std::string whole;
  for (const std::string& line : text.lines) whole += line + "\n";
  const bool fitted = put(buffer, *size, whole);
  if (!fitted) buffer[*size - 2] = '\n';
  *size = std::min(whole.size(), *size - 1);
  return fitted ? text.result : 3;
}

int write(ErrorText (*make)(const slosError&), const slosError& error, char* buffer, size_t* size) {
  if (*size >= kLeastBuffer) {
    try {
      return write(make(error), buffer, size);
    } catch (const std::bad_alloc&) {
    }
  }
  put(buffer, *size, "");
  *size = 0;
  return 3;
}

int hand_over(ErrorText (*make)(const slosError&), const slosError& error, clsuSlosLine line,
              void* argument) try {
  const ErrorText text = make(error);
  for (const std::string& one : text.lines) line(argument, one.c_str());
  return text.result;
} catch (const std::bad_alloc&) {
  return 3;
}

}  // namespace
}  // namespace qvx

using namespace qvx;

int clsuSlosFormatDiag(const slosError* error, char* buffer, size_t* size) {
  return write(diagnostic_text, *error, buffer, size);
}

int clsuSlosFormatDiagCB(const slosError* error, clsuSlosLine line, void* argument) {
  return hand_over(diagnostic_text, *error, line, argument);
}

int clsuSlosFormatUser(const slosError* error, void*, void*, void*, char* buffer, size_t* size) {
  return write(user_text, *error, buffer, size);
}

int clsuSlosFormatUserCB(const slosError* error, void*, void*, void*, clsuSlosLine line, void* argument) {
  return hand_over(user_text, *error, line, argument);
}

/*
 * Builds messages, each a header followed by a body, and hands them to the caller's buffer or line
 * callback. The generating functions pack their parameters into a Request, turn variable or listed
 * items into arguments, and go through generate_numbered, generate_formatted or generate_text,
 * which meet in generate. The error stack function strings several such messages together,
 * measuring what the buffer already holds before it adds the next. Arguments and subjects are
 * views of strings held elsewhere, so those strings must live until the message is written.
 */
#include <algorithm>
#include <cstring>

#include "base/assertion.h"
#include "base/error_stack.h"
#include "base/message_items.h"
#include "base/message_table.h"
#include "base/message_writer.h"
#include "base/parameter_text.h"
#include "platform/text.h"
#include "qvx/clsk_records.h"

using namespace qvx;

namespace {

using Arguments = std::vector<MessageArgument>;

/// What all generators are given.
struct Request {
  clsemcx* context;
  // Null stands for the current time.
  const clsemtime* time;
  // A pattern whose words, such as hh24 or Msgid, are replaced by their values; null gives no
  // header.
  const char* header;
  uint32_t flags;
  MessageOutput output;
};

// Puts each argument in its own brackets with nothing between them: the number 5 and the text ab
// give "[5][ab]". An empty list gives an empty string.
std::string in_brackets(const Arguments& arguments) {
  std::string text;
  for (const MessageArgument& argument : arguments) text += "[" + argument.text() + "]";
  return text;
}

// Gives, for example, "ruvo:clsu-200". The views need not end in a null character, so they are
// copied into strings before %s reads them.
std::string identity(const MessageHeader::Subject& subject) {
  return format("%s:%s-%d", std::string(subject.product).c_str(), std::string(subject.facility).c_str(),
                int(subject.number));
}

/// The text with its arguments; what doesn't match is shown all the same.
std::string fill_in(const MessageHeader::Subject& subject, const char* text, const Arguments& arguments) {
  std::string body;
  // A refused text leaves body empty, so the fallbacks below start afresh and show the arguments
  // without their text.
  const int result = append_message(body, text, arguments);
  if (result >= 0) return body;
  const bool is_count = result == kWrongArgumentCount;
  const std::string what = is_count ? "Bad argc" : "Bad type";
  // Messages from generate_formatted have an empty subject, so there is no identity to name: one
  // argument 5 too many gives "(Bad argc) [5]".
  if (subject.product.empty()) return "(" + what + ") " + in_brackets(arguments);
  return "(" + what + (is_count ? " for " : " given to ") + identity(subject) + ") " + in_brackets(arguments);
}

// The common end of the generators. make_body is called at most once, and only after the layout
// has passed, so it may move from what it captures. It runs before this function returns, so it
// may also capture by reference. The handler has no value to return and relies on out_of_memory
// not coming back.
template <class MakeBody>
uint32_t generate(const Request& request, const MessageHeader::Subject& subject, MakeBody make_body) try {
  const auto catalogue = catalogue_of(request.context, "clsem_Gen");
  const MessageHeader header(*catalogue, request.time, request.header, subject);
  // A non-zero result ends the work before the body is built or anything is passed to
  // write_message.
  if (const uint32_t result = check_layout(header, request.flags, request.output)) return result;
  return write_message(header, make_body(), request.flags, request.output);
} catch (const std::bad_alloc&) {
  out_of_memory("clsem_alloc");
}

// Looks the message up and writes it. An unknown number is not reported as a failure here: the
// caller gets a "No msg for" text with the arguments in brackets, and the result is that of
// writing it. The subject is taken by value because its severity may be filled in.
uint32_t generate_numbered(const Request& request, MessageHeader::Subject subject,
                           const Arguments& arguments) {
  const MessageFacility* const facility = find_messages(subject.product, subject.facility);
  const MessageRow* const row = facility ? facility->find(int(subject.number)) : nullptr;
  // A severity given by the caller wins; zero asks for the one in the table. Without a row zero
  // stays, and the header words for the severity's name show "UNKNOWN".
  if (row && subject.severity == 0) subject.severity = uint32_t(row->severity);
  return generate(request, subject, [&] {
    return row ? fill_in(subject, row->text, arguments)
               : "No msg for " + identity(subject) + " " + in_brackets(arguments);
  });
}

// Works without a table row, so the header sees an empty subject with number and severity zero.
uint32_t generate_formatted(const Request& request, const char* text, const Arguments& arguments) {
  return generate(request, {}, [&] { return fill_in({}, text, arguments); });
}

// Writes a finished text. Percent signs in it stay as they are, since it doesn't pass through
// fill_in.
uint32_t generate_text(const Request& request, const std::string& text) {
  constexpr size_t kLongest = 65536;  // of what doesn't fit into the caller's buffer
  constexpr uint32_t kBadFlags = CLSEM_HDR_EVERY_LINE | CLSEM_INDENT;
  // The text must be shorter than the buffer: 10 bytes take 9 characters. With a line callback, a
  // longer text also passes, up to 65534 characters. The header isn't counted here.
  const bool fits = text.size() < request.output.size || (request.output.line && text.size() + 1 < kLongest);
  // With both flags set, even a text that doesn't fit goes on to generate, so check_layout sees
  // the flags first.
  if (!fits && (request.flags & kBadFlags) != kBadFlags) return too_short(request.output);
  return generate(request, {}, [&] { return text; });
}

// Null strings become empty ones, because a string_view must not be made from a null pointer.
// Nothing is copied, so the strings must outlive the subject.
MessageHeader::Subject subject_of(const char* product, const char* facility, uint32_t number,
                                  uint32_t severity, const char* druid) {
  return {product ? product : "", facility ? facility : "", number, severity, druid ? druid : ""};
}

// When the error can't be formatted, the text tells the code of that failure instead, so the
// caller still has something to write.
std::string os_error_text(const slosError& error) noexcept {
  const OsErrorText known(error);
  return known.result == 0 ? known.text : format("CLSU SLOS format failed with error %d\n", known.result);
}

/// One parameter of an error record as text, cut where it must be.
std::string parameter_text(const clskErr* stack, int record, int parameter) {
  // This limit holds for operating system errors and strings; other types are bounded by the small
  // buffer at the end.
  constexpr size_t kLongest = 313;
  uint32_t type = 0;
  uint64_t length = 0, value = 0;
  // A parameter that can't be fetched becomes an empty text rather than being left out, so it
  // still counts as an argument.
  if (!clskgep(stack, record, parameter, &type, &length, &value)) return "";
  if (type == CLSK_SLOS) {
    // For this type the value holds the address of the error structure, not a number.
    return os_error_text(*reinterpret_cast<const slosError*>(value)).substr(0, kLongest);
  }
  if (type == CLSK_ZSTR || type == CLSK_RAW) {
    return std::string(reinterpret_cast<const char*>(value)).substr(0, kLongest);
  }
  // Starts out empty, so the result is an empty text if nothing gets written into it.
  char number[32] = "";
  clskgeps(stack, record, parameter, number, sizeof number);
  return number;
}

/// The message of an error record. Parameters that it doesn't take follow in brackets.
std::string record_body(const MessageHeader::Subject& subject, const char* text,
                        std::vector<std::string> parameters) {
  // Moves the parameters that tell the origin behind the others, so that placeholders are filled
  // from the others first. The partition must be stable because placeholders take arguments by
  // position.
  std::stable_partition(parameters.begin(), parameters.end(), [&](const std::string& one) {
    return !tells_origin(subject.product, subject.facility, one);
  });
  // The arguments are views into parameters, so the strings may not be moved or changed from here
  // on. That is why the partition comes first.
  Arguments arguments(parameters.begin(), parameters.end());
  // Takes one argument for each percent sign, as far as there are any. The text "open %s: %d" with
  // the parameters a, 2 and x takes two, and the result is "open a: 2 [x]".
  const size_t taken = std::min(arguments.size(), size_t(std::count(text, text + std::strlen(text), '%')));
  const Arguments further(arguments.begin() + std::ptrdiff_t(taken), arguments.end());
  std::string body;
  // Parameters are texts by now, even where the message asks for %d, so they are filled in without
  // a check of type. If the count is still wrong, fill_in shows all of them in brackets behind a
  // note.
  if (append_message_of_texts(body, text, std::span(arguments).first(taken)) < 0) {
    return fill_in(subject, text, arguments);
  }
  return further.empty() ? body : body + " " + in_brackets(further);
}

// Writes one record of the error stack as a message of its own. Records and parameters are both
// numbered from 1.
uint32_t generate_record(const Request& request, const clskErr* stack, int record, const char* druid) {
  const int count = clskgen(stack, record);
  // A record is expected to have at least one parameter; none at all is treated as fatal.
  if (count == 0) catalogue_fatal("Unexpected parm count zero\n");
  std::vector<std::string> parameters;
  for (int i = 1; i <= count; ++i) parameters.push_back(parameter_text(stack, record, i));
  auto subject =
      subject_of(clskgeprod(stack, record), clskgefac(stack, record), clskgec(stack, record), 0, druid);
  const MessageFacility* const facility = find_messages(subject.product, subject.facility);
  const MessageRow* const row = facility ? facility->find(int(subject.number)) : nullptr;
  // Without a row there are no placeholders to fill, so the parameters are shown in their stored
  // order, those that tell the origin included.
  if (!row) return generate_numbered(request, subject, Arguments(parameters.begin(), parameters.end()));
  subject.severity = uint32_t(row->severity);
  // The lambda gives the parameters away and could not run twice; generate calls it once at most.
  return generate(request, subject, [&] { return record_body(subject, row->text, std::move(parameters)); });
}

}  // namespace

// The items are pairs of a type code and a value, ended by a code that read_items doesn't know.
// The list is used up by this call, so the caller may only end it afterwards.
uint32_t clsem_nlsLSFVAGen(clsemcx* context, const clsemtime* time, const char* header, uint32_t flags,
                           const char* language, const char* territory, const char* product,
                           const char* facility, uint32_t number, uint32_t severity, const char* druid,
                           char* buffer, size_t size, size_t* length, clsemline line, void* line_context,
                           va_list items) {
  check_language(language, territory);
  return generate_numbered({context, time, header, flags, {buffer, size, length, line, line_context}},
                           subject_of(product, facility, number, severity, druid), read_items(items));
}

uint32_t clsem_nlsLSFGen(clsemcx* context, const clsemtime* time, const char* header, uint32_t flags,
                         const char* language, const char* territory, const char* product,
                         const char* facility, uint32_t number, uint32_t severity, const char* druid,
                         char* buffer, size_t size, size_t* length, clsemline line, void* line_context, ...) {
  va_list items;
  // Must name the last parameter before the dots, so it changes when a parameter is added behind
  // line_context.
  va_start(items, line_context);
  const uint32_t result =
      clsem_nlsLSFVAGen(context, time, header, flags, language, territory, product, facility, number,
                        severity, druid, buffer, size, length, line, line_context, items);
  va_end(items);
  return result;
}

// Takes the header from the numbered styles instead of a pattern of the caller's.
uint32_t clsem_nlsLSFEnum(clsemcx* context, const clsemtime* time, uint32_t style, uint32_t flags,
                          const char* language, const char* territory, const char* product,
                          const char* facility, uint32_t number, uint32_t severity, const char* druid,
                          char* buffer, size_t size, size_t* length, clsemline line, void* line_context,
                          ...) {
  va_list items;
  va_start(items, line_context);
  const uint32_t result = clsem_nlsLSFVAGen(context, time, clsem_getStyleString(context, style), flags,
                                            language, territory, product, facility, number, severity, druid,
                                            buffer, size, length, line, line_context, items);
  va_end(items);
  return result;
}

// Takes the items as a counted array, so no ending code is needed. The pointer is followed without
// a check and must not be null.
uint32_t clsem_nlsLSFDescGen(clsemcx* context, const clsemtime* time, const char* header, uint32_t flags,
                             const char* language, const char* territory, const char* product,
                             const char* facility, uint32_t number, uint32_t severity, const char* druid,
                             char* buffer, size_t size, size_t* length, clsemline line, void* line_context,
                             const clsemitems* items) {
  check_language(language, territory);
  return generate_numbered({context, time, header, flags, {buffer, size, length, line, line_context}},
                           subject_of(product, facility, number, severity, druid), read_items(*items));
}

// The unnamed string is ignored. The error must not be null, as it is followed at once.
uint32_t clsem_nlsSLOSGen(clsemcx* context, const clsemtime* time, const char* header, uint32_t flags,
                          const char* language, const char* territory, const char*, char* buffer, size_t size,
                          size_t* length, clsemline line, void* line_context, const slosError* error) {
  check_language(language, territory);
  return generate_text({context, time, header, flags, {buffer, size, length, line, line_context}},
                       os_error_text(*error));
}

// Writes an opening message with the number of records, then a message for each record, then a
// closing one. In a buffer they follow each other on separate lines and the total length is set at
// the end.
uint32_t clsem_nlsCLSKErrGen(clsemcx* context, const clsemtime* time, const char* header, uint32_t flags,
                             const char* language, const char* territory, const char* druid, char* buffer,
                             size_t size, size_t* length, clsemline line, void* line_context,
                             const clskErr* stack) try {
  check_language(language, territory);
  constexpr const char* kProduct = "ruvo";
  constexpr const char* kFacility = "clsu";
  constexpr uint32_t kInfo = uint32_t(Severity::info);
  // Each text goes behind those before, unless the lines are gone already.
  const auto behind = [&] {
    // The text so far is found by its terminating null character: in a buffer of 100 bytes that
    // holds 30 characters, the next message gets the remaining 70 bytes.
    const size_t used = line ? 0 : std::string_view(buffer).size();
    // No length is passed on, since it would tell only that of one piece.
    return MessageOutput{buffer + used, size - used, nullptr, line, line_context};
  };
  const auto end_line = [&] {
    const std::string_view text = buffer;
    if (!line && !text.ends_with('\n')) put(buffer + text.size(), size - text.size(), "\n");
  };
  const int count = clskges(stack);
  // The braces around the count make a list of one argument, not a list of that size.
  uint32_t result =
      generate_numbered({context, time, header, flags, {buffer, size, length, line, line_context}},
                        subject_of(kProduct, kFacility, 200, kInfo, druid), {int64_t(count)});
  // If the opening message fails, nothing further is attempted. Later failures don't stop the
  // loop.
  if (result != CLSEM_OK) return result;
  end_line();
  for (int i = 1; i <= count; ++i) {
    // The number in the header counts down: of three records the first shows [3] and the last [1].
    const std::string record_header = format("%s [%d] ", header ? header : "", count - i + 1);
    // Results are combined bit by bit, so a non-zero value tells that something failed, but not
    // which record.
    result |= generate_record({context, time, record_header.c_str(), flags, behind()}, stack, i, druid);
    end_line();
  }
  result |= generate_numbered({context, time, header, flags, behind()},
                              subject_of(kProduct, kFacility, 201, kInfo, druid), {});
  if (length) *length = std::string_view(buffer).size();
  return result;
} catch (const std::bad_alloc&) {
  out_of_memory("clsem_alloc");
}

// The text is a message text with the placeholders %d, %u and %s, not a printf format, and the
// items carry type codes.
uint32_t clsem_fmtLSFVAGen(clsemcx* context, const clsemtime* time, const char* header, uint32_t flags,
                           char* buffer, size_t size, size_t* length, clsemline line, void* line_context,
                           const char* text, va_list items) {
  return generate_formatted({context, time, header, flags, {buffer, size, length, line, line_context}}, text,
                            read_items(items));
}

uint32_t clsem_fmtLSFGen(clsemcx* context, const clsemtime* time, const char* header, uint32_t flags,
                         char* buffer, size_t size, size_t* length, clsemline line, void* line_context,
                         const char* text, ...) {
  va_list items;
  va_start(items, text);
  const uint32_t result =
      clsem_fmtLSFVAGen(context, time, header, flags, buffer, size, length, line, line_context, text, items);
  va_end(items);
  return result;
}

uint32_t clsem_fmtLSFEnum(clsemcx* context, const clsemtime* time, uint32_t style, uint32_t flags,
                          char* buffer, size_t size, size_t* length, clsemline line, void* line_context,
                          const char* text, ...) {
  va_list items;
  va_start(items, text);
  const uint32_t result = clsem_fmtLSFVAGen(context, time, clsem_getStyleString(context, style), flags,
                                            buffer, size, length, line, line_context, text, items);
  va_end(items);
  return result;
}

uint32_t clsem_fmtLSFDescGen(clsemcx* context, const clsemtime* time, const char* header, uint32_t flags,
                             char* buffer, size_t size, size_t* length, clsemline line, void* line_context,
                             const char* text, const clsemitems* items) {
  return generate_formatted({context, time, header, flags, {buffer, size, length, line, line_context}}, text,
                            read_items(*items));
}

// Here the text is a printf format with plain arguments and no type codes. It is formatted before
// generate is entered, so this function needs its own handler for failed allocations.
uint32_t clsem_fmtPrintfVAGen(clsemcx* context, const clsemtime* time, const char* header, uint32_t flags,
                              char* buffer, size_t size, size_t* length, clsemline line, void* line_context,
                              const char* text, va_list arguments) try {
  return generate_text({context, time, header, flags, {buffer, size, length, line, line_context}},
                       vformat(text, arguments));
} catch (const std::bad_alloc&) {
  out_of_memory("clsem_alloc");
}

uint32_t clsem_fmtPrintfGen(clsemcx* context, const clsemtime* time, const char* header, uint32_t flags,
                            char* buffer, size_t size, size_t* length, clsemline line, void* line_context,
                            const char* text, ...) {
  va_list arguments;
  va_start(arguments, text);
  const uint32_t result = clsem_fmtPrintfVAGen(context, time, header, flags, buffer, size, length, line,
                                               line_context, text, arguments);
  va_end(arguments);
  return result;
}

uint32_t clsem_fmtPrintfEnum(clsemcx* context, const clsemtime* time, uint32_t style, uint32_t flags,
                             char* buffer, size_t size, size_t* length, clsemline line, void* line_context,
                             const char* text, ...) {
  va_list arguments;
  va_start(arguments, text);
  const uint32_t result = clsem_fmtPrintfVAGen(context, time, clsem_getStyleString(context, style), flags,
                                               buffer, size, length, line, line_context, text, arguments);
  va_end(arguments);
  return result;
}

// Fetches the message text itself, with its placeholders unfilled and without a header.
uint32_t clsem_getMsgStr(clsemcx* context, const char* language, const char* territory, const char* product,
                         const char* facility, uint32_t number, char* buffer, size_t size) try {
  check_language(language, territory);
  catalogue_of(context, "clsem_getMsgStr");
  const MessageHeader::Subject subject = subject_of(product, facility, number, 0, nullptr);
  const MessageFacility* const messages = find_messages(subject.product, subject.facility);
  if (const MessageRow* const row = messages ? messages->find(int(number)) : nullptr) {
    put(buffer, size, row->text);
    return CLSEM_OK;
  }
  // The buffer gets a readable text here too; only the result tells that the message is unknown.
  put(buffer, size, "No msg for " + identity(subject));
  return CLSEM_NO_MESSAGE;
} catch (const std::bad_alloc&) {
  out_of_memory("clsem_alloc");
}

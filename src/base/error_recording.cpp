/*
 * Builds error records and puts them on an error stack. The clskErr functions write to the stack
 * given, or to the calling thread's own when it is null; the clskThr functions use the thread's
 * own; the clskThrow functions place the record there and then call clskSignal. They all come down
 * to four helpers, for named errors, codes with a counted list, codes with message items, and
 * operating-system errors. Each helper fills ErrorParameters and hands finished records to a
 * Target, which chooses between placing and pushing.
 */
#include <algorithm>

#include "base/error_parameters.h"
#include "base/exception_frames.h"
#include "base/exception_report.h"
#include "platform/text.h"
#include "qvx/slos.h"

namespace qvx {
namespace {

// With the text of the code that makes eight, the number ErrorParameters reserves room for.
constexpr uint32_t kMostListed = 7;  // besides the text with the code
constexpr size_t kMostMessage = 8191;

/// Where records go. What is thrown must not get lost; other records may be.
struct Target {
  clskErr& errors;
  bool thrown = false;

  // Thrown records are placed in one call as a group. Others are pushed one by one in the order
  // given, so a cause has to come before the error that it explains.
  void write(std::span<const ErrorRecord> records) const {
    if (thrown) return errors.place(records);
    for (const ErrorRecord& record : records) errors.push(record);
  }
};

Target recorded(clskErr* err) { return {err ? *err : *current_thread().errors}; }
// Has to be the thread's own stack, because clskSignal is given the thread and no other stack.
Target thrown() { return {*current_thread().errors, true}; }

const clskFac* own_facility() { return clskFacGet("ruvo", "CLSU"); }

std::string code_text(const char* product, const char* facility, uint32_t code) {
  return format("%s:%s:%d", product, facility, int(code));
}

// A null message gives an empty text. Being noexcept, it ends the process when memory runs out, so
// callers reach their va_end or do not go on at all.
QVX_PRINTF(1, 0) std::string message_text(const char* message, va_list arguments) noexcept {
  std::string text = message ? vformat(message, arguments) : "";
  if (text.size() > kMostMessage) text.resize(kMostMessage);
  return text;
}

void add_os_error(ErrorParameters& parameters, const slosError* os_error) {
  // The parameter holds the address of the caller's structure, not a copy, so the structure must
  // live until the record is written.
  const clskParm parameter{CLSK_SLOS, sizeof *os_error, reinterpret_cast<uint64_t>(os_error)};
  parameters.add_text(code_text("ruvo", "CLSU", kOsError));
  parameters.add({&parameter, 1});
}

/// Records a named error, above the operating-system error when there is one.
void clskRecordNamed(const Target& target, const char* name, const slosError* os_error, bool with_stack,
                     const char* module, const char* location, const char* message) noexcept {
  // Declared out here, even if it stays empty, because the record below points to texts that this
  // object owns.
  ErrorParameters cause;
  // Category 0 means that the structure reports no error, so it is treated like a null pointer and
  // gets no record.
  const bool caused = os_error && os_error->category != 0;
  if (caused) add_os_error(cause, os_error);

  ErrorParameters parameters;
  parameters.add_text(name);
  parameters.add_labelled("mod", module);
  parameters.add_labelled("loc", location);
  parameters.add_labelled("msg", message);
  // The dump is a temporary, which is enough: add_labelled copies it into a text of its own before
  // the statement ends.
  if (with_stack) parameters.add_labelled("stacktrace", clskStackDump().c_str());

  const ErrorRecord records[] = {{own_facility(), kOsError, cause},
                                 {own_facility(), kNamedError, parameters}};
  // The array holds both records in any case. Without a cause the span starts at index 1, so the
  // named error goes out alone; with one, both go, cause first.
  target.write(std::span(records).subspan(caused ? 0 : 1));
}

void record_code(const Target& target, const char* product, const char* facility, uint32_t code,
                 uint32_t count, va_list list) noexcept {
  ErrorParameters parameters;
  parameters.add_text(code_text(product, facility, code));
  // Of ten parameters the first seven are read and three are dropped. The list is read in order,
  // so cutting it at the end leaves the earlier ones intact.
  parameters.add_list(std::min(count, kMostListed), list);
  const ErrorRecord record{clskFacGet(product, facility), code, parameters};
  target.write({&record, 1});
}

void record_items(const Target& target, const char* product, const char* facility, const char* module,
                  const char* location, uint32_t code, va_list items) noexcept {
  ErrorParameters parameters;
  parameters.add_text(code_text(product, facility, code));
  // The labelled texts go in before the items, so a long list of items cannot crowd them out. A
  // null module or location adds nothing.
  parameters.add_labelled("mod", module);
  parameters.add_labelled("loc", location);
  parameters.add_items(items);
  const ErrorRecord record{clskFacGet(product, facility), code, parameters};
  target.write({&record, 1});
}

// Records the error whatever its category, unlike clskRecordNamed, which leaves out category 0.
void record_os_error(const Target& target, const slosError* os_error) noexcept {
  ErrorParameters parameters;
  add_os_error(parameters, os_error);
  const ErrorRecord record{own_facility(), kOsError, parameters};
  target.write({&record, 1});
}

}  // namespace
}  // namespace qvx

using namespace qvx;

void clskErrRecord(clskErr* err, const char* name, const slosError* os_error, const char* module,
                   const char* location, const char* message) {
  clskRecordNamed(recorded(err), name, os_error, false, module, location, message);
}

void clskErrRecordPrintf(clskErr* err, const char* name, const slosError* os_error, const char* module,
                         const char* location, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  clskErrRecordPrintfVA(err, name, os_error, module, location, format, arguments);
  va_end(arguments);
}

void clskErrRecordPrintfVA(clskErr* err, const char* name, const slosError* os_error, const char* module,
                           const char* location, const char* format, va_list arguments) {
  // The formatted text is never null, so a null format still records an empty "msg=", whereas a
  // null message given to clskErrRecord directly leaves the label out.
  clskErrRecord(err, name, os_error, module, location, message_text(format, arguments).c_str());
}

// The two unnamed parameters stand where clskErrRecordCodeLSF takes module and location; here they
// are accepted but not recorded.
void clskErrRecordCode(clskErr* err, const char* product, const char* facility, const char*, const char*,
                       uint32_t code, uint32_t count, ...) {
  va_list parameters;
  va_start(parameters, count);
  record_code(recorded(err), product, facility, code, count, parameters);
  va_end(parameters);
}

// Reads from the caller's list, which is used up afterwards: the caller may only end it with
// va_end, not read on from it.
void clskErrRecordCodeVA(clskErr* err, const char* product, const char* facility, const char*, const char*,
                         uint32_t code, uint32_t count, va_list parameters) {
  record_code(recorded(err), product, facility, code, count, parameters);
}

// The items must end with CLSEM_END, as no count is passed. Module and location are recorded here
// as labelled texts.
void clskErrRecordCodeLSF(clskErr* err, const char* product, const char* facility, const char* module,
                          const char* location, uint32_t code, ...) {
  va_list items;
  va_start(items, code);
  record_items(recorded(err), product, facility, module, location, code, items);
  va_end(items);
}

void clskErrRecordCodeLSFVA(clskErr* err, const char* product, const char* facility, const char* module,
                            const char* location, uint32_t code, va_list items) {
  record_items(recorded(err), product, facility, module, location, code, items);
}

// Keeps the error structure alone; the two unnamed parameters leave no trace in the record.
void clskErrRecordSLOS(clskErr* err, const char*, const char*, const slosError* os_error) {
  record_os_error(recorded(err), os_error);
}

void clskThrRecord(const char* name, const slosError* os_error, const char* module, const char* location,
                   const char* message) {
  // Null selects the calling thread's own stack, here and in the other clskThr functions.
  clskErrRecord(nullptr, name, os_error, module, location, message);
}

void clskThrRecordPrintf(const char* name, const slosError* os_error, const char* module,
                         const char* location, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  clskErrRecordPrintfVA(nullptr, name, os_error, module, location, format, arguments);
  va_end(arguments);
}

void clskThrRecordPrintfVA(const char* name, const slosError* os_error, const char* module,
                           const char* location, const char* format, va_list arguments) {
  clskErrRecordPrintfVA(nullptr, name, os_error, module, location, format, arguments);
}

void clskThrRecordCode(const char* product, const char* facility, const char*, const char*, uint32_t code,
                       uint32_t count, ...) {
  va_list parameters;
  va_start(parameters, count);
  record_code(recorded(nullptr), product, facility, code, count, parameters);
  va_end(parameters);
}

void clskThrRecordCodeVA(const char* product, const char* facility, const char*, const char*, uint32_t code,
                         uint32_t count, va_list parameters) {
  record_code(recorded(nullptr), product, facility, code, count, parameters);
}

void clskThrRecordCodeLSF(const char* product, const char* facility, const char* module, const char* location,
                          uint32_t code, ...) {
  // The list is started here and not passed on from clskErrRecordCodeLSF, because a function with
  // variable arguments cannot forward them to another one.
  va_list items;
  va_start(items, code);
  record_items(recorded(nullptr), product, facility, module, location, code, items);
  va_end(items);
}

void clskThrRecordCodeLSFVA(const char* product, const char* facility, const char* module,
                            const char* location, uint32_t code, va_list items) {
  record_items(recorded(nullptr), product, facility, module, location, code, items);
}

void clskThrRecordSLOS(const char* module, const char* location, const slosError* os_error) {
  clskErrRecordSLOS(nullptr, module, location, os_error);
}

void clskThrowCodeFunc(const char* product, const char* facility, const char*, const char*, uint32_t code,
                       uint32_t count, ...) {
  va_list parameters;
  va_start(parameters, count);
  record_code(thrown(), product, facility, code, count, parameters);
  // The list is closed before clskSignal, since control does not come back from there. The record
  // has to be in place by then too, as clskSignal gets nothing but the thread.
  va_end(parameters);
  clskTrace(clskGetCtx(), 3, "Added record in throwCode, about to throw...\n");
  clskSignal(current_thread());
}

void clskThrowCodeLSF(const char* product, const char* facility, const char* module, const char* location,
                      uint32_t code, ...) {
  va_list items;
  va_start(items, code);
  // Uses thrown() where clskErrRecordCodeLSF uses recorded(), so the record is placed and not
  // merely pushed.
  record_items(thrown(), product, facility, module, location, code, items);
  va_end(items);
  clskTrace(clskGetCtx(), 3, "Added record in throwCodeLSF, about to throw...\n");
  clskSignal(current_thread());
}

void clskThrowPrintf(const char* name, const slosError* os_error, uint32_t with_stack, const char* module,
                     const char* location, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  // Formatted into a string first, so that the list can be closed before anything is recorded or
  // signalled.
  const std::string message = message_text(format, arguments);
  va_end(arguments);
  // The one caller that can ask for a stack trace; clskErrRecord passes false. The trace is taken
  // at this point, before clskSignal leaves the function.
  clskRecordNamed(thrown(), name, os_error, with_stack != 0, module, location, message.c_str());
  clskSignal(current_thread());
}

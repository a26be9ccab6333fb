/*
 * Sends a request and translates the status of its reply with the question's table. The first
 * fitting row gives the code and the trace line, and must() then throws unless the code is a
 * success. When the call itself fails, that is traced with the question's own text and the
 * exception goes on.
 */
#include "css/daemon/ask.h"

#include <algorithm>
#include <new>
#include <string>
#include <vector>

#include "css/daemon/failure.h"

namespace qvx::css {
namespace {

bool fits(const Outcome& outcome, int32_t status) {
  // Rows behind one with kOtherStatus are never reached. kNegativeStatus fits -5 but not 7.
  return outcome.status == status || outcome.status == kOtherStatus ||
         (outcome.status == kNegativeStatus && status < 0);
}

// This holds because the texts have no "%%", which would count as two places.
size_t count_places(std::string_view text) { return size_t(std::ranges::count(text, '%')); }

/// Arguments that the text has no place for are left out.
void write(uint32_t level, const char* text, std::span<const MessageArgument> arguments) {
  std::string line;
  append_message(line, text, arguments.first(std::min(count_places(text), arguments.size())));
  CSS_TRACE(level, "%s", line.c_str());
}

// What the daemon has done stays so when memory is short: then only the line is lost.

void trace(const Outcome& outcome, int32_t status, std::initializer_list<MessageArgument> subject) try {
  // Asked first, so that a line nobody wants costs no memory.
  if (!outcome.text || !wants(outcome.level)) return;
  std::vector<MessageArgument> arguments(subject);
  if (outcome.tell == Tell::status_first) arguments.insert(arguments.begin(), status);
  if (outcome.tell == Tell::status_last) arguments.push_back(status);
  write(outcome.level, outcome.text, arguments);
} catch (const std::bad_alloc&) {
}

void trace_no_answer(const char* text, uint32_t code, std::initializer_list<MessageArgument> subject) try {
  if (!wants(0)) return;
  std::vector<MessageArgument> arguments(subject);
  // The code goes into the last place. With the subject (a, b), three places give a, b, code; a
  // single place gives code, a, b, of which write() keeps the code alone.
  const size_t last_place = count_places(text) - 1;
  arguments.insert(arguments.begin() + ptrdiff_t(std::min(last_place, arguments.size())), code);
  write(0, text, arguments);
} catch (const std::bad_alloc&) {
}

}  // namespace

uint32_t code_for(int32_t status, std::span<const Outcome> outcomes,
                  std::initializer_list<MessageArgument> subject) {
  const auto row =
      std::ranges::find_if(outcomes, [&](const Outcome& outcome) { return fits(outcome, status); });
  // A status outside the table leaves no line in the trace.
  if (row == outcomes.end()) return CLSSRET_COMM;
  trace(*row, status, subject);
  return row->code;
}

Reply ask(Connection& connection, const Question& question, Request request,
          std::initializer_list<MessageArgument> subject, Deadline deadline) {
  Reply reply = [&] {
    try {
      return connection.call(std::move(request), deadline);
    } catch (const Failure& failure) {
      trace_no_answer(question.no_answer, failure.code, subject);
      throw;
    }
  }();
  // When this throws, the reply is dropped, and the caller learns only the code.
  must(code_for(reply.status(), question.outcomes, subject));
  return reply;
}

}  // namespace qvx::css

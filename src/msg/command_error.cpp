#include "msg/command_error.h"

#include "base/message_table.h"
#include "platform/text.h"

namespace qvx {
namespace {

int message_of(CommandError code) {
  switch (code) {
    case no_memory:
    case no_commands:
      return 2001;
    case not_connected:
      return 2003;
    case request_not_sent:
    case commands_not_sent:
      return 2004;
    case timed_out:
      return 2005;
    case no_results:
    case no_reply:
      return 2006;
    case no_component:
      return 2007;
    case no_such_command:
      return 2008;
    case not_allowed:
      return 2009;
    case damaged_result:
      return 2010;
    case no_such_result:
      return 2011;
    case wrong_form:
      return 2012;
    case command_failed:
      return 2013;
    default:
      return 0;
  }
}

}  // namespace

void CommandReport::clear() const {
  if (error) *error = 0;
  if (text && length && *length > 0) *text = '\0';
}

void CommandReport::tell(CommandError code, const std::vector<MessageArgument>& arguments) const try {
  if (error) *error = code;
  if (!text || !length) return;
  const MessageRow* const row = find_messages("VOREL", "VOREL")->find(message_of(code));
  std::string explanation;
  if (!row || append_message(explanation, row->text, arguments) < 0) {
    explanation = format("Unknown error %d encountered", int(code));
  }
  put(text, *length, explanation);
  *length = uint32_t(explanation.size());
} catch (const std::bad_alloc&) {
  *length = 0;
}

}  // namespace qvx

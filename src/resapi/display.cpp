#include "resapi/display.h"

#include "base/message_table.h"
#include "platform/environment.h"
#include "platform/text.h"
#include "resapi/trace.h"

namespace qvx::resapi {
namespace {

constexpr char kUnit[] = "clsvorellog";
constexpr size_t kTextSize = 1024;

/// Log alerts and diagnostic commands have their texts under other numbers of the same catalogue.
bool belongs_to_api(int32_t number) { return number >= 184 && number < 1000; }

/// The text of a message with the argument in the place that it has for one. The number may come from a peer,
/// so the text is never used as a format.
std::string filled_in(int32_t number, std::string_view argument) {
  const MessageFacility* const messages = find_messages("VOREL", "vorel");
  const MessageRow* const row = messages && belongs_to_api(number) ? messages->find(number) : nullptr;
  if (!row) return "The VOREL message catalog entry is missing.";
  std::string text = row->text;
  if (const size_t place = text.find("%s"); place != text.npos) text.replace(place, 2, argument);
  return text.substr(0, kTextSize - 1);
}

}  // namespace

void Display::show(const std::string& shown) const {
  if (text) text(argument, shown.c_str(), shown.size());
}

void Display::show_progress(const char* object, const char* shown, uint32_t type) const {
  if (progress) progress(argument, object, shown, type);
}

std::string message_text(int32_t number, std::string_view argument) {
  return format("%s-%4.4d: %s", "VOREL", int(number), filled_in(number, argument).c_str());
}

void clsvorellogMessage(const clsvorel_ctx* context, const Display& display, int32_t number,
                        std::string_view argument) {
  clsvorelDebugMsg(context, "clsvorellogMessage, msgcode %d\n", int(number));
  display.show(message_text(number, argument).substr(0, kTextSize - 1));
}

std::string locale_name() {
  for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    if (const auto value = env(variable)) return *value;
  }
  return "C";
}

}  // namespace qvx::resapi

using namespace qvx::resapi;

int clsvorelGetString(clsvorel_ctx* context, int32_t number, const char* argument, char* text) {
  VOREL_TRACE_CALL(context);
  if (!text) return 0;
  try {
    const std::string whole = message_text(number, argument ? argument : "");
    qvx::put(text, kTextSize, whole);
    return int(std::min(whole.size(), kTextSize - 1));
  } catch (const std::bad_alloc&) {
    *text = '\0';
    return 0;
  }
}

#include <cstdarg>

#include "base/message_format.h"
#include "base/message_table.h"
#include "diag/alerts.h"
#include "platform/text.h"
#include "qvx/clsd_alert.h"

using namespace qvx;

namespace {

constexpr const char* kOwn = "VOREL";

/// Reads the arguments that the placeholders of a text ask for.
std::vector<MessageArgument> arguments_for(std::string_view text, va_list values) {
  std::vector<MessageArgument> arguments;
  for (size_t at = text.find('%'); at != text.npos && at + 1 < text.size(); at = text.find('%', at + 2)) {
    if (text[at + 1] == 's') {
      const char* const value = va_arg(values, const char*);
      arguments.emplace_back(value ? value : "(null)");
    } else if (text[at + 1] == 'u') {
      arguments.emplace_back(va_arg(values, unsigned));
    } else {
      arguments.emplace_back(va_arg(values, int));
    }
  }
  return arguments;
}

int32_t raise(bool stamped, const char* product, const char* facility, int32_t number, va_list values) try {
  constexpr size_t kLongestFacility = 31;
  const std::string shown_product = product ? product : kOwn;
  const std::string shown_facility =
      upper(facility && std::string_view(facility).size() <= kLongestFacility ? facility : kOwn);
  const MessageFacility* const messages = find_messages(shown_product, shown_facility);
  const MessageRow* const row = messages ? messages->find(number) : nullptr;
  if (!row) {
    return write_alert({stamped, {}, 0}, missing_message(shown_product, shown_facility, number));
  }
  std::string text;
  append_message(text, row->text, arguments_for(row->text, values));
  return write_alert({stamped, shown_facility, number}, text);
} catch (const std::bad_alloc&) {
  return -1;
}

}  // namespace

int32_t clsd_alertprintft(int32_t number, ...) {
  va_list values;
  va_start(values, number);
  const int32_t result = raise(true, nullptr, nullptr, number, values);
  va_end(values);
  return result;
}

int32_t clsd_alertprintf(int32_t number, ...) {
  va_list values;
  va_start(values, number);
  const int32_t result = raise(false, nullptr, nullptr, number, values);
  va_end(values);
  return result;
}

int32_t clsd_malertprintft(const char* product, const char* facility, int32_t number, ...) {
  va_list values;
  va_start(values, number);
  const int32_t result = raise(true, product, facility, number, values);
  va_end(values);
  return result;
}

int32_t clsd_malertprintf(const char* product, const char* facility, int32_t number, ...) {
  va_list values;
  va_start(values, number);
  const int32_t result = raise(false, product, facility, number, values);
  va_end(values);
  return result;
}

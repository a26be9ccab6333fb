#include "diag/alerts.h"

#include "base/message_format.h"
#include "base/message_table.h"
#include "diag/line_prefix.h"
#include "diag/service.h"
#include "diag/thread_role.h"
#include "platform/text.h"
#include "platform/thread_id.h"

namespace qvx {
namespace {

constexpr size_t kLongestAlert = 1023;

/// Lines within a text are indented, so that none looks like the beginning of an alert.
void append_text(std::string& alert, std::string_view text) {
  for (const char c : text) {
    if (c == '\n') {
      alert += "\n    ";
    } else {
      const auto code = static_cast<unsigned char>(c);
      alert += (code < ' ' && c != '\t') || code == 0x7f ? '?' : c;
    }
  }
}

std::string alert_head(const AlertHead& head) {
  std::string result;
  if (head.stamped) {
    char stamp[kStampLength];
    result.assign(stamp, put_stamp(stamp)).append("\n");
  }
  const std::string name = process_name();
  result += format("[%s(%d)]", name.empty() ? "unknown process" : name.c_str(), int(thread_id()));
  if (!head.facility.empty()) result.append(head.facility).append(format("-%.4d:", head.number));
  return result;
}

}  // namespace

int32_t alerts_have_place() {
  Service* const service = Service::running();
  if (!service || service->outputs().lack(CLSD_OUTPUT_ALERT) || refusing_outputs & CLSD_OUTPUT_ALERT) {
    return -4;
  }
  return service->outputs().open_alerts() == LogFile::State::open ? 1 : 0;
}

int32_t write_alert(const AlertHead& head, std::string_view text) {
  const int32_t place = alerts_have_place();
  if (place <= 0) return place;
  Outputs& outputs = Service::current().outputs();
  std::string alert = alert_head(head);
  append_text(alert, text);
  const bool fits = alert.size() <= kLongestAlert;
  if (!fits) alert.resize(kLongestAlert);
  outputs.write_alert(alert);
  if (!fits) {
    outputs.errors.add(OwnErrors::text_too_long, "clsdaprf");
    outputs.write_alert("WARNING:Alert message too long");
  }
  return int32_t(alert.size());
}

std::string missing_message(const std::string& product, const std::string& facility, int number) {
  return format("Can't find message for prod[%s], fac[%s], and msg id [%d]", product.c_str(),
                facility.c_str(), number);
}

int32_t raise_alert(int number, const std::vector<std::string>& texts) {
  const MessageRow* const message = find_messages("VOREL", "VOREL")->find(number);
  if (!message) return write_alert({}, missing_message("VOREL", "VOREL", number));
  const std::vector<MessageArgument> arguments(texts.begin(), texts.end());
  std::string text;
  if (append_message_of_texts(text, message->text, arguments) < 0) {
    for (const std::string& one : texts) text += "[" + one + "]";
  }
  return write_alert({true, "VOREL", number}, text);
}

std::string process_name() {
  Service* const service = Service::existing();
  return service ? service->process_name() : std::string();
}

}  // namespace qvx

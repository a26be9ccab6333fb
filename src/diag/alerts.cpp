#include "diag/alerts.h"

#include "diag/line_prefix.h"
#include "diag/service.h"
#include "platform/text.h"
#include "platform/thread_id.h"

namespace qvx {

int32_t alerts_have_place() {
  Service* const service = Service::running();
  return service ? service->outputs().alerts_have_place() : -4;
}

void write_alert(std::string_view alert) {
  if (Service* const service = Service::running()) service->outputs().take_alert(alert);
}

std::string process_name() {
  Service* const service = Service::running();
  return service ? service->process_name() : std::string();
}

int32_t raise_alert(int number, const std::vector<std::string>& texts, bool stamped) {
  const int32_t place = alerts_have_place();
  if (place <= 0) return place;
  std::string alert;
  if (stamped) {
    char stamp[stamp_length];
    alert.assign(stamp, put_stamp(stamp)).append("\n");
  }
  const std::string name = process_name();
  alert += format("[%s(%d)]VOREL-%.4d:", name.empty() ? "unknown process" : name.c_str(), int(thread_id()),
                  number);
  for (const std::string& text : texts) alert.append(" ").append(text);
  write_alert(alert);
  return int32_t(alert.size());
}

}  // namespace qvx

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace qvx {

/// Whether an alert can be written now; opens the alert log for it. 1 yes; 0 there is no alert location, or
/// the alert log cannot be opened; -4 the service is not running, or must have an alert callback and has
/// none.
int32_t alerts_have_place();

/// What stands before the text of an alert.
struct AlertHead {
  bool stamped = true;        ///< a date stamp on a line of its own
  std::string_view facility;  ///< in upper case; empty when no message was found: then there is no number
  int number = 0;
};

/// Writes one alert, at once or through the service's thread; what the alert log doesn't take goes to
/// standard error. `text` may come from anywhere: it cannot forge another alert. Returns the length of the
/// alert, 1023 when it was cut to that, or why there is no place for it, as above.
int32_t write_alert(const AlertHead& head, std::string_view text);

/// What an alert says when the catalogue lacks its message.
std::string missing_message(const std::string& product, const std::string& facility, int number);

/// Raises an alert of the service itself: message `number` of the facility VOREL with its arguments.
int32_t raise_alert(int number, const std::vector<std::string>& texts);

/// The name that the process gave to the service; empty when it gave none.
std::string process_name();

}  // namespace qvx

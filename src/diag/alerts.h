#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace qvx {

// What the functions that word alerts stand on.

/// Whether an alert can be written now; opens the alert log for it. 1 yes; 0 there is no alert location, or
/// the alert log cannot be opened; -4 the service is not running, or must have an alert callback and has
/// none.
int32_t alerts_have_place();

/// Writes a finished alert, as it stands and with a line end behind it: at once or through the service's
/// thread. What the alert log doesn't take goes to standard error.
void write_alert(std::string_view alert);

/// The name that the process gave to the service; empty when it gave none.
std::string process_name();

/// Raises an alert of the service itself: message `number` of the facility VOREL with `texts` as its
/// arguments. Results are those of clsd_alertprintft, or of clsd_alertprintf when it isn't `stamped`.
int32_t raise_alert(int number, const std::vector<std::string>& texts, bool stamped = true);

}  // namespace qvx

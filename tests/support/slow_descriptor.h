#pragma once

#include <chrono>

#include "platform/unique_fd.h"

namespace qvx {

/// A descriptor whose last copy takes a minute to close: a connection with unsent data that lingers. When the
/// object goes, so does what held it up.
class SlowDescriptor {
 public:
  static constexpr std::chrono::seconds kLingers{60};

  SlowDescriptor();

  /// Sends the only copy over a local socket, with one byte. False when the kernel refuses.
  bool send_over(int socket);

 private:
  UniqueFd descriptor_, reader_;  // closed in the opposite order, which ends the connection
};

}  // namespace qvx

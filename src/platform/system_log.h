#pragma once

#include <string_view>

#include "platform/lasting_fd.h"

namespace qvx {

/// The system's log behind a local socket. The C library's own way there has one name for the whole process,
/// which belongs to the program.
class SystemLog {
 public:
  /// Throws std::system_error when nobody listens.
  explicit SystemLog(const char* path);

  /// `priority` as for syslog. Throws std::system_error, also when the log takes nothing for a second.
  void write(int priority, const char* name, std::string_view text) const;

 private:
  const char* path_;
  LastingFd socket_;
};

}  // namespace qvx

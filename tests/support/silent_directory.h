#pragma once

#include <sys/types.h>

namespace qvx {

/// As long as it exists, whoever asks the C library for the name of this account gets no answer, as when the
/// server that keeps the accounts hangs.
class SilentDirectory {
 public:
  explicit SilentDirectory(uid_t account);
  SilentDirectory(const SilentDirectory&) = delete;
  ~SilentDirectory();

  /// Waits until a thread hangs, and says how many do.
  static int wait_until_asked();

 private:
  const uid_t account_;
};

}  // namespace qvx

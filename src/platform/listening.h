#pragma once

#include <sys/types.h>

#include <cstdint>

#include "platform/file_mark.h"
#include "platform/fork.h"

namespace qvx {

/// A local socket that listens. The kernel tells its clients which account has called `listen`. A daemon that
/// gives up its account, mostly root, calls it once more: else its clients would look for somebody whom it
/// can't prove to be.
class Listening {
 public:
  /// Throws std::system_error.
  explicit Listening(int socket);
  Listening(const Listening&) = delete;
  ~Listening();

  /// To be called before each wait for clients. An account that the process can still go back to isn't given
  /// up.
  static void renew_all();

  /// A forked process serves its parent's socket from now on. Until then that keeps the parent's account.
  void take_over();

 private:
  void renew();

  const int socket_;
  const FileMark mark_;
  uid_t account_;
  uint32_t process_ = fork_depth();
  Listening *previous_ = nullptr, *next_ = nullptr;  ///< among all of the process
};

}  // namespace qvx

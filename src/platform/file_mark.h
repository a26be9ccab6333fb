#pragma once

#include <sys/stat.h>

namespace qvx {

/// Tells whether a descriptor's number still stands for the same file. Daemons close all descriptors on their
/// way into the background, and soon have files of their own under the old numbers.
///
/// It knows files and sockets. Epolls, eventfds and their like all look the same: they have one inode.
class FileMark {
 public:
  FileMark() = default;  ///< of no file
  explicit FileMark(int fd) {
    struct stat found;
    if (fd < 0 || ::fstat(fd, &found) != 0) return;  // errno still tells why there is no file
    device_ = found.st_dev;
    number_ = found.st_ino;
  }

  bool is_on(int fd) const { return number_ != 0 && *this == FileMark(fd); }

 private:
  bool operator==(const FileMark&) const = default;

  dev_t device_ = 0;
  ino_t number_ = 0;
};

}  // namespace qvx

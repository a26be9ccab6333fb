#pragma once

#include <utility>

#include "platform/file_mark.h"
#include "platform/unique_fd.h"

namespace qvx {

/// Owns a descriptor that may outlast the process's way into the background. Where somebody else has closed
/// it, its number is left alone: by now it may be another file's.
class LastingFd {
 public:
  LastingFd() = default;
  explicit LastingFd(UniqueFd fd) : fd_(std::move(fd)), mark_(fd_.get()) {}
  LastingFd(LastingFd&&) = default;
  LastingFd& operator=(LastingFd&& other) noexcept {
    reset();
    fd_ = std::move(other.fd_);
    mark_ = other.mark_;
    return *this;
  }
  ~LastingFd() { reset(); }

  void reset() {
    if (fd_ && !is_still_open()) fd_.release();
    fd_.reset();
  }

  bool is_still_open() const { return mark_.is_on(get()); }
  int get() const { return fd_.get(); }
  explicit operator bool() const { return bool(fd_); }

 private:
  UniqueFd fd_;
  FileMark mark_;
};

}  // namespace qvx

#pragma once

#include <mutex>
#include <string>

namespace qvx::profile {

/// Which daemon: that of this node, or one on another.
enum class Daemon { local, remote };

/// Where a context has found daemons. Threads may share it.
class DaemonUrls {
 public:
  /// Empty when none is known.
  std::string get(Daemon daemon) const {
    const std::lock_guard lock(mutex_);
    return urls_[int(daemon)];
  }

  bool has(Daemon daemon) const {
    const std::lock_guard lock(mutex_);
    return !urls_[int(daemon)].empty();
  }

  void set(Daemon daemon, std::string url) {
    const std::lock_guard lock(mutex_);
    urls_[int(daemon)] = std::move(url);
  }

  /// Forgets whatever daemon was found there.
  void forget(const std::string& url) {
    const std::lock_guard lock(mutex_);
    for (std::string& known : urls_) {
      if (known == url) known.clear();
    }
  }

 private:
  mutable std::mutex mutex_;
  std::string urls_[2];
};

}  // namespace qvx::profile

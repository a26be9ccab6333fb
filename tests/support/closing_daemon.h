#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <climits>
#include <functional>
#include <string>
#include <vector>

#include "support/child.h"
#include "support/temp_dir.h"

namespace qvx {

/// The files and connections of a daemon, under all the numbers that it has closed.
class OwnFiles {
 public:
  OwnFiles() {
    ::close_range(3, UINT_MAX, 0);
    constexpr int kLast = 60;
    for (int last = 0; last < kLast;) {
      const int file = ::open(path(files_.size()).c_str(), O_RDWR | O_CREAT, 0600);
      int connection[2];
      EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, connection), 0);
      for (const int one : {file, connection[0], connection[1]}) EXPECT_EQ(::write(one, "own", 3), 3);
      files_.push_back(file);
      connections_.insert(connections_.end(), {connection[0], connection[1]});
      last = connection[1];
    }
  }
  OwnFiles(const OwnFiles&) = delete;

  /// Looks whether somebody has read them, written to them or closed them.
  ~OwnFiles() {
    for (size_t i = 0; i < files_.size(); ++i) {
      EXPECT_EQ(::lseek(files_[i], 0, SEEK_CUR), 3) << files_[i];
      EXPECT_EQ(read_file(path(i)), "own") << files_[i];
    }
    char text[4];
    for (const int one : connections_) EXPECT_EQ(::read(one, text, sizeof text), 3) << one;
  }

 private:
  std::string path(size_t file) const { return folder_.file(std::to_string(file)); }

  const TempDir folder_;
  std::vector<int> files_, connections_;
};

/// Does `serve` in a daemon that closes all descriptors on its way into the background and then has files of
/// its own, which must stay as they are. What it does before that is `prepare`.
inline void serve_with_own_files(
    const std::function<void()>& serve, const std::function<void()>& prepare = [] {}) {
  Child daemon([&] {
    constexpr unsigned kSeconds = 60;
    ::alarm(kSeconds);
    prepare();
    {
      const OwnFiles files;
      serve();
    }
    return int(testing::Test::HasFailure());
  });
  EXPECT_EQ(daemon.wait(), 0);
}

}  // namespace qvx

#pragma once

#include <sys/types.h>

#include <chrono>
#include <ctime>
#include <optional>
#include <string>

#include "diag/log_store.h"
#include "platform/fork.h"
#include "platform/lasting_fd.h"

namespace qvx {

/// A log file on disk. Several processes may write to one: each write is appended whole, and only one of them
/// rotates the file.
class DiskFile : public LogStore {
 public:
  /// `mode` 0 leaves the usual one.
  DiskFile(FilePlace place, mode_t mode) : place_(std::move(place)), mode_(mode) {}

  bool open(Troubles& troubles) override;
  size_t write(std::string_view text) override;
  size_t finish(std::string_view message, size_t written) override;
  Rotation rotate(uint32_t copies, Troubles& troubles) override;
  bool look_again(Troubles& troubles) override;
  int set_mode(uint32_t mode) override;
  std::string directory() const override { return place_.directory; }
  std::string path() const override { return path_; }

 private:
  int open_path(bool reuse, Phase phase, Troubles& troubles);
  Trouble cannot_open(int error) const;
  bool is_live();
  size_t append(std::string_view text);
  int keep_private();
  int change_mode(mode_t which, mode_t mode);
  bool others_rotate();
  Rotation try_again(Troubles& troubles);
  Rotation take_back(int folder, Troubles& troubles);
  Rotation keep_file(Troubles& troubles);
  /// The name below the file's directory. Others may put a link in the place of a folder on the way, so paths
  /// are only for reports.
  const char* name_of(const std::string& path) const { return path.c_str() + place_.directory.size() + 1; }
  FileNames names() const { return {place_.kind, path_}; }

  const FilePlace place_;
  mode_t mode_;
  std::string path_;
  LastingFd file_;
  bool end_is_whole_ = true;      // false: somebody may have left half a line there
  bool has_largest_size_ = true;  // that the process may give to its files, or it isn't known yet
  timespec looked_{};
  uint32_t looked_in_ = fork_depth();                     // the process
  std::optional<std::chrono::nanoseconds> locked_since_;  // since when others hold the lock of the file
};

}  // namespace qvx

#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

#include "diag/trouble.h"

namespace qvx {

/// The file behind a LogFile: on disk, or in the hands of the caller. It is used under the LogFile's lock and
/// closed when it is destroyed.
class LogStore {
 public:
  enum class Rotation { done, ended, logging_ended };

  virtual ~LogStore() = default;

  virtual bool open(Troubles& troubles) = 0;

  /// Writes behind what is there. Returns how many bytes were taken.
  virtual size_t write(std::string_view text) = 0;

  /// Writes the rest of a message of which `written` bytes were taken, or all of it anew. Returns how many of
  /// its bytes stand together now.
  virtual size_t finish(std::string_view message, size_t written) {
    return written + write(message.substr(written));
  }

  /// Makes the file the first of at most `copies` numbered ones, and begins a new one.
  virtual Rotation rotate(uint32_t copies, Troubles& troubles) = 0;

  /// Called before each write: others may have moved or grown the file. Says whether another file is open
  /// now.
  virtual bool look_again(Troubles&) { return false; }

  virtual void flush() {}
  /// Sets the rights of this file and of those that follow it. Returns 0 or the reason why not.
  virtual int set_mode(uint32_t) { return 0; }
  virtual std::string directory() const = 0;
  virtual std::string path() const = 0;

  uint64_t size() const { return size_; }

  /// Whether a new file was begun since this was last asked.
  bool begun() { return std::exchange(begun_, false); }

 protected:
  uint64_t size_ = 0;
  bool begun_ = false;
};

/// Where a log, trace or alert file is.
struct FilePlace {
  FileKind kind;
  std::string directory;
  std::string name;  ///< without extension
  bool append;       ///< goes on in an existing file; otherwise a free name is found by counting

  /// A place that stays the same when the current directory changes, which `directory` may be relative to.
  static FilePlace in(std::string_view directory, FileKind kind, std::string_view name, bool append);

  /// The file's name with "alert" in front or the extension behind, and with a number behind `name` above 0.
  std::string file_name(unsigned number = 0) const;
  std::string path(unsigned number = 0) const;

  /// The path (or name) of a numbered copy of `live`.
  std::string copy_of(const std::string& live, unsigned number) const;

  /// What a rotation moves, each to the name behind it: `live` and its copies. The last name is free, or that
  /// of the last copy that is kept.
  std::vector<std::string> names_to_rotate(const std::string& live, uint32_t copies,
                                           const std::function<bool(const std::string&)>& exists) const;
};

}  // namespace qvx

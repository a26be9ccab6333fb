#include "platform/state_dir.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <mutex>
#include <optional>
#include <system_error>

#include "platform/environment.h"
#include "platform/error.h"
#include "platform/folder.h"
#include "platform/immortal.h"
#include "platform/ownership.h"

namespace qvx {

namespace {

void make_if_missing(const std::string& folder, mode_t mode) try {
  if (!has_name(AT_FDCWD, folder.c_str())) make_folder(AT_FDCWD, folder, mode);
} catch (const std::system_error&) {
  // Whoever uses it learns that.
}

/// The state directory that this process found in order the last time: to look at all again would take as
/// long as a connection to a local server.
class LastCheck {
 public:
  /// Whether it's the same one, and nobody has changed its owner, mode or entries since.
  bool covers(const std::string& path) {
    const std::unique_lock lock(mutex_, std::try_to_lock);  // a fork may leave it taken
    return lock && path == path_ && found_ && look_at(path) == found_;
  }
  void keep(const std::string& path) {
    const std::unique_lock lock(mutex_, std::try_to_lock);
    if (!lock) return;
    path_ = path;
    found_ = look_at(path);
  }

 private:
  using Look = std::array<uint64_t, 9>;

  static std::optional<Look> look_at(const std::string& path) {
    constexpr int kAskNobody = AT_NO_AUTOMOUNT | AT_STATX_DONT_SYNC;  // a stranger may have mounted it
    struct statx found;
    if (::statx(AT_FDCWD, path.c_str(), kAskNobody, STATX_BASIC_STATS, &found) != 0) return std::nullopt;
    return Look{::geteuid(),     found.stx_dev_major,     found.stx_dev_minor,
                found.stx_ino,   found.stx_uid,           found.stx_mode,
                found.stx_nlink, found.stx_ctime.tv_nsec, uint64_t(found.stx_ctime.tv_sec)};
  }

  std::mutex mutex_;
  std::string path_;
  std::optional<Look> found_;
};

}  // namespace

std::string state_dir() { return env("QVX_STATE_DIR").value_or("/var/lib/qvxruvogen11"); }

std::string made_state_dir() {
  static Immortal<LastCheck> last_check;
  const std::string folder = state_dir();
  if (last_check->covers(folder)) return folder;
  make_if_missing(folder, 0755);
  if (::geteuid() == 0 && !is_in_hands_of(folder, 0))
    throw_system_error(("Root uses no state directory that others can change: " + folder).c_str(), EACCES);
  // Local sockets and challenges are for everybody, so whoever has the right makes their folders for all.
  make_if_missing(folder + "/sockets", 01777);
  make_if_missing(folder + "/challenges", 01733);
  last_check->keep(folder);
  return folder;
}

std::string state_folder(const char* name, mode_t mode) {
  const std::string folder = made_state_dir() + "/" + name;
  make_if_missing(folder, mode);
  return folder;
}

}  // namespace qvx

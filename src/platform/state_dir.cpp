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

/// Changes with a folder's owner, mode and entries, and with the account that looks.
using Look = std::array<uint64_t, 9>;

std::optional<Look> look_at(const std::string& path) {
  constexpr int kAskNobody = AT_NO_AUTOMOUNT | AT_STATX_DONT_SYNC;  // a stranger may have mounted it
  struct statx found;
  if (::statx(AT_FDCWD, path.c_str(), kAskNobody, STATX_BASIC_STATS, &found) != 0) return std::nullopt;
  return Look{::geteuid(),     found.stx_dev_major,     found.stx_dev_minor,
              found.stx_ino,   found.stx_uid,           found.stx_mode,
              found.stx_nlink, found.stx_ctime.tv_nsec, uint64_t(found.stx_ctime.tv_sec)};
}

/// The state directory that this process found in order the last time: to check it again would take as long
/// as a connection to a local server.
class LastCheck {
 public:
  bool covers(const std::string& path, const std::optional<Look>& look) {
    const std::unique_lock lock(mutex_, std::try_to_lock);  // a fork may leave it taken
    return lock && look && look == look_ && path == path_;
  }
  /// `look` is from before the check: what has come into its place since isn't covered.
  void keep(const std::string& path, const std::optional<Look>& look) {
    const std::unique_lock lock(mutex_, std::try_to_lock);
    if (!lock) return;
    path_ = path;
    look_ = look;
  }

 private:
  std::mutex mutex_;
  std::string path_;
  std::optional<Look> look_;
};

}  // namespace

std::string state_dir() { return env("QVX_STATE_DIR").value_or(kUsualStateDir); }

std::string made_state_dir() {
  static Immortal<LastCheck> last_check;
  const std::string folder = state_dir();
  const auto look = look_at(folder);
  if (last_check->covers(folder, look)) return folder;
  make_if_missing(folder, 0755);
  if (::geteuid() == 0 && !is_in_hands_of(folder, 0))
    throw_system_error(("Root uses no state directory that others can change: " + folder).c_str(), EACCES);
  // Local sockets and challenges are for everybody, so whoever has the right makes their folders for all.
  make_if_missing(folder + "/sockets", 01777);
  make_if_missing(folder + "/challenges", 01733);
  last_check->keep(folder, look);
  return folder;
}

std::string state_folder(const char* name, mode_t mode) {
  const std::string folder = made_state_dir() + "/" + name;
  make_if_missing(folder, mode);
  return folder;
}

}  // namespace qvx

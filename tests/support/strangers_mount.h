#pragma once

#include <fcntl.h>
#include <pwd.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <string>
#include <system_error>

#include "platform/text.h"
#include "platform/unique_fd.h"

namespace qvx {

/// Mounts of the test's own, which last as long as the process and its children. False when only root can
/// make them.
inline bool enter_mount_namespace() {
  return ::unshare(CLONE_NEWNS) == 0 && ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0;
}

/// A file system that the account "nobody" has mounted on what is his. `fusermount3` does just this for
/// everybody. Use it as
///
///   if (!StrangersMount::can_be_had()) GTEST_SKIP() << StrangersMount::kNeeds;
class StrangersMount {
 public:
  static constexpr char kNeeds[] = "needs root, to mount something, and /dev/fuse";
  static bool can_be_had() { return ::access("/dev/fuse", R_OK | W_OK) == 0 && enter_mount_namespace(); }

  enum Manner { refuses_others, keeps_others_waiting, has_died };

  /// Makes the folder if nothing is there.
  StrangersMount(const std::string& place, Manner manner) {
    const passwd& nobody = *::getpwnam("nobody");
    if (::mkdir(place.c_str(), 0700) == 0) (void)!::chown(place.c_str(), nobody.pw_uid, nobody.pw_gid);
    struct statx found {};
    found.stx_mode = S_IFDIR;  // as that of one below this one, which can't be asked
    ::statx(AT_FDCWD, place.c_str(), AT_STATX_DONT_SYNC, STATX_TYPE, &found);
    const std::string options =
        format("fd=%d,rootmode=%o,user_id=%u,group_id=%u%s", server_.get(), found.stx_mode & S_IFMT,
               nobody.pw_uid, nobody.pw_gid, manner == keeps_others_waiting ? ",allow_other" : "");
    if (::mount("strangers", place.c_str(), "fuse", MS_NOSUID | MS_NODEV, options.c_str()) != 0) {
      throw std::system_error(errno, std::generic_category(), "mount " + place);
    }
    if (manner == has_died) server_.reset();
  }

  /// Answers those who wait, with a folder that holds nothing but "program". For a process that is stopped
  /// when they shall wait again.
  [[noreturn]] void serve(const std::string& program) const;

 private:
  UniqueFd server_{::open("/dev/fuse", O_RDWR | O_CLOEXEC)};  // where nobody answers
};

}  // namespace qvx

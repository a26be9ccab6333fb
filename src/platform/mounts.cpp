#include "platform/mounts.h"

#include <fcntl.h>
#include <sys/mount.h>
#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <optional>

#include "platform/clock.h"
#include "platform/error.h"
#include "platform/kernel_file.h"
#include "platform/text.h"

namespace qvx {
namespace {

constexpr int kAskNobody = AT_NO_AUTOMOUNT | AT_STATX_DONT_SYNC;

/// A line of the kernel's list.
struct Mount {
  std::string_view id, parent, device, root, place, type, source, options;
};

std::string list_of_mounts() { return read_kernel_file("/proc/self/mountinfo"); }

Mount take_mount(std::string_view& list) {
  std::string_view line = take_field(list, '\n');
  Mount mount;
  for (auto* const field : {&mount.id, &mount.parent, &mount.device, &mount.root, &mount.place}) {
    *field = take_field(line, ' ');
  }
  line.remove_prefix(std::min(line.find(" - ") + 3, line.size()));  // behind what only some mounts have
  for (auto* const field : {&mount.type, &mount.source, &mount.options}) *field = take_field(line, ' ');
  return mount;
}

/// The kernel writes blanks and backslashes as "\" and three octal digits.
std::string decoded(std::string_view text) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    const auto code = text[i] == '\\' ? to_number<uint8_t>(text.substr(i + 1, 3), 8) : std::nullopt;
    result += code ? char(*code) : text[i];
    if (code) i += 3;
  }
  return result;
}

/// Users can mount what they like with it.
bool is_fuse(const Mount& mount) { return mount.type == "fuse" || mount.type.starts_with("fuse."); }

/// File servers and automatic mounts have names with "/", too, and who uses FUSE can name it like a disk.
bool is_disk(const Mount& mount) { return mount.source.starts_with("/dev/") && !is_fuse(mount); }

bool is_strangers(const Mount& mount) {
  constexpr std::string_view kUser = "user_id=";
  if (!is_fuse(mount)) return false;
  for (std::string_view rest = mount.options; !rest.empty();) {
    const std::string_view option = take_field(rest, ',');
    if (!option.starts_with(kUser)) continue;
    const auto user = to_number<uid_t>(option.substr(kUser.size()));
    return user != 0 && user != ::geteuid();
  }
  return false;
}

/// Whether the mount is what one finds at its place: another may lie over it. Asks no file system, since that
/// other may be one that hangs.
bool is_seen(const std::string& place, std::string_view mount) {
  struct statx found;
  if (::statx(AT_FDCWD, place.c_str(), kAskNobody, STATX_MNT_ID, &found) != 0) return false;
  return !(found.stx_mask & STATX_MNT_ID) || found.stx_mnt_id == to_number<uint64_t>(mount);
}

/// Whether what is asked about an open file goes to a stranger, who has mounted it. Nothing when it's no
/// longer mounted: nobody can say whose it was.
std::optional<bool> asks_strangers(int file) {
  struct statx found;
  if (::statx(file, "", AT_EMPTY_PATH | kAskNobody, 0, &found) != 0) throw_system_error("look for a mount");
  const bool is_on_disk = found.stx_dev_major != 0;  // only root mounts those, and the list may be long
  if (!(found.stx_attributes & STATX_ATTR_MOUNT_ROOT) || is_on_disk) return false;
  const std::string list = list_of_mounts();
  for (std::string_view rest = list; !rest.empty();) {
    const Mount mount = take_mount(rest);
    if (to_number<uint64_t>(mount.id) == found.stx_mnt_id) return is_strangers(mount);
  }
  return std::nullopt;
}

}  // namespace

std::vector<DiskMount> disk_mounts() {
  const std::string list = list_of_mounts();
  std::map<std::string_view, DiskMount> disks;  // by device
  for (std::string_view rest = list; !rest.empty();) {
    const Mount mount = take_mount(rest);
    if (!is_disk(mount) || disks[mount.device].is_seen) continue;
    std::string path = decoded(mount.place);
    const bool seen = is_seen(path, mount.id);
    disks[mount.device] = {std::move(path), seen};
  }
  std::vector<DiskMount> mounts;
  for (auto& [device, mount] : disks) mounts.push_back(std::move(mount));
  return mounts;
}

bool is_strangers_mount(int file) { return asks_strangers(file).value_or(true); }

UniqueFd open_name(int folder, const char* path) {
  // Whose it was may mount another one at once, or has mounted a thousand upon each other, which take six
  // seconds to go.
  const Deadline limit = Deadline::after(std::chrono::seconds(10));
  for (bool may_unmount = true;;) {
    UniqueFd file(::openat(folder, path, O_PATH | O_NOFOLLOW | O_CLOEXEC));
    const auto is_strangers = file ? asks_strangers(file.get()) : false;
    if (is_strangers == false) return file;
    if (!may_unmount || limit.passed()) break;
    // By the open file, since the name may lead elsewhere by now. By force, since an end in peace waits for
    // whoever serves the file system.
    const std::string mount = format("/proc/self/fd/%d", file.get());
    if (is_strangers) may_unmount = ::umount2(mount.c_str(), MNT_DETACH | MNT_FORCE) == 0 || errno != EPERM;
  }
  errno = EACCES;
  return {};
}

}  // namespace qvx

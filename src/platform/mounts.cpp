#include "platform/mounts.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <map>

#include "platform/kernel_file.h"
#include "platform/text.h"

namespace qvx {
namespace {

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

/// File servers and automatic mounts have names with "/", too. Users can mount what they like with FUSE and
/// name it like a disk.
bool is_disk(std::string_view type, std::string_view source) {
  return source.starts_with("/dev/") && type != "fuse" && !type.starts_with("fuse.");
}

/// Whether the mount is what one finds at its place: another may lie over it. Asks no file system, since that
/// other may be one that hangs.
bool is_seen(const std::string& place, std::string_view mount) {
  struct statx found;
  constexpr int kAskNobody = AT_NO_AUTOMOUNT | AT_STATX_DONT_SYNC;
  if (::statx(AT_FDCWD, place.c_str(), kAskNobody, STATX_MNT_ID, &found) != 0) return false;
  return !(found.stx_mask & STATX_MNT_ID) || found.stx_mnt_id == to_number<uint64_t>(mount);
}

}  // namespace

std::vector<DiskMount> disk_mounts() {
  const std::string list = read_kernel_file("/proc/self/mountinfo");
  std::map<std::string_view, DiskMount> disks;  // by device
  for (std::string_view rest = list; !rest.empty();) {
    std::string_view line = take_field(rest, '\n');
    std::string_view fields[5];
    for (auto& field : fields) field = take_field(line, ' ');
    const auto& [id, parent, device, root, place] = fields;
    line.remove_prefix(std::min(line.find(" - ") + 3, line.size()));  // behind the options
    const std::string_view type = take_field(line, ' '), source = take_field(line, ' ');
    if (!is_disk(type, source) || disks[device].is_seen) continue;
    std::string path = decoded(place);
    const bool seen = is_seen(path, id);
    disks[device] = {std::move(path), seen};
  }
  std::vector<DiskMount> mounts;
  for (auto& [device, mount] : disks) mounts.push_back(std::move(mount));
  return mounts;
}

}  // namespace qvx

#include "platform/mounts.h"

#include <algorithm>
#include <set>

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

/// Users can mount what they like with FUSE and name it like a disk.
bool is_disk(std::string_view type, std::string_view source) {
  return source.starts_with("/") && type != "fuse" && !type.starts_with("fuse.");
}

}  // namespace

std::vector<std::string> disk_mounts() {
  const std::string list = read_kernel_file("/proc/self/mountinfo");
  std::vector<std::string> mounts;
  std::set<std::string_view> devices;
  for (std::string_view rest = list; !rest.empty();) {
    std::string_view line = take_field(rest, '\n');
    std::string_view fields[5];
    for (auto& field : fields) field = take_field(line, ' ');
    const auto& [id, parent, device, root, place] = fields;
    line.remove_prefix(std::min(line.find(" - ") + 3, line.size()));  // behind the options
    const std::string_view type = take_field(line, ' '), source = take_field(line, ' ');
    if (is_disk(type, source) && devices.insert(device).second) mounts.push_back(decoded(place));
  }
  return mounts;
}

}  // namespace qvx

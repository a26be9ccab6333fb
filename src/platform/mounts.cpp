#include "platform/mounts.h"

#include <fstream>
#include <set>
#include <sstream>

#include "platform/error.h"
#include "platform/text.h"

namespace qvx {
namespace {

/// The kernel writes blanks and backslashes as "\" and three octal digits.
std::string decoded(const std::string& text) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    const auto code = text[i] == '\\' ? to_number<uint8_t>(text.substr(i + 1, 3), 8) : std::nullopt;
    result += code ? char(*code) : text[i];
    if (code) i += 3;
  }
  return result;
}

/// Users can mount what they like with FUSE and name it like a disk.
bool is_disk(const std::string& type, const std::string& source) {
  return source.starts_with("/") && type != "fuse" && !type.starts_with("fuse.");
}

}  // namespace

std::vector<std::string> disk_mounts() {
  std::ifstream list("/proc/self/mountinfo");
  if (!list) throw_system_error("/proc/self/mountinfo");
  std::vector<std::string> mounts;
  std::set<std::string> devices;
  for (std::string line; std::getline(list, line);) {
    std::istringstream fields(line);
    std::string id, parent, device, root, place, field, type, source;
    fields >> id >> parent >> device >> root >> place;
    while (fields >> field && field != "-") continue;  // optional fields end there
    fields >> type >> source;
    if (is_disk(type, source) && devices.insert(device).second) mounts.push_back(decoded(place));
  }
  return mounts;
}

}  // namespace qvx

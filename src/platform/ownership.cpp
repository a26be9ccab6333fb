#include "platform/ownership.h"

#include <sys/stat.h>

#include <filesystem>

#include "platform/error.h"
#include "platform/text.h"

namespace qvx {
namespace {

constexpr int kMostLinks = 40;  // as in the kernel

}  // namespace

bool is_in_hands_of(const std::string& path, uid_t account) {
  const mode_t others = account == 0 ? S_IWGRP | S_IWOTH : S_IWOTH;
  std::string reached, rest = std::filesystem::absolute(path);
  struct stat found;
  for (int links = 0; !rest.empty();) {
    std::string_view left = rest;
    const std::string name(take_field(left, '/')), behind(left);
    rest = behind;
    if (name.empty() || name == ".") continue;
    if (name == "..") {
      reached.resize(reached.empty() ? 0 : reached.rfind('/'));
      continue;
    }
    const std::string next = reached + '/' + name;
    if (::lstat(next.c_str(), &found) != 0) throw_system_error(next.c_str());
    if (found.st_uid != 0 && found.st_uid != account) return false;
    if (S_ISLNK(found.st_mode)) {
      if (++links > kMostLinks) throw_system_error(path.c_str(), ELOOP);
      const std::string target = std::filesystem::read_symlink(next);
      if (target.starts_with('/')) reached.clear();
      rest = target + '/' + behind;
      continue;
    }
    // In a sticky folder everybody changes only what is their own.
    const bool is_sticky = S_ISDIR(found.st_mode) && (found.st_mode & S_ISVTX);
    if (!is_sticky && (found.st_mode & others)) return false;
    reached = next;
  }
  if (reached.empty()) reached = "/";
  if (::lstat(reached.c_str(), &found) != 0) throw_system_error(path.c_str());
  return !(found.st_mode & others);  // a sticky folder leads only to others' own, but they can add to it
}

}  // namespace qvx

#include "platform/ownership.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "platform/error.h"
#include "platform/mounts.h"
#include "platform/text.h"
#include "platform/unique_fd.h"

namespace qvx {
namespace {

constexpr int kMostLinks = 40;  // as in the kernel

/// Whether the process's user namespace has numbers for all accounts, as the machine's first one has.
bool knows_all_accounts() {
  constexpr unsigned kAll = 0xffff'ffff;
  const UniqueFd map(::open("/proc/self/uid_map", O_RDONLY | O_CLOEXEC));
  if (!map) return errno == ENOENT;  // in a folder of its own, where nobody says
  char text[64] = "";
  unsigned inside, outside, count = 0;
  if (::read(map.get(), text, sizeof text - 1) < 0) return false;
  return std::sscanf(text, "%u %u %u", &inside, &outside, &count) == 3 && count == kAll;
}

}  // namespace

bool is_ambiguous(uid_t account) noexcept {
  constexpr uid_t kUnknown = 65534;
  return account == kUnknown && !knows_all_accounts();
}

bool is_root(uid_t owner) noexcept {
  struct stat top;
  return owner == 0 || (is_ambiguous(owner) && ::stat("/", &top) == 0 && top.st_uid == owner);
}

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
    const UniqueFd file(::open(next.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    if (!file) throw_system_error(next.c_str());
    if (is_strangers_mount(file.get())) return false;  // which names whom it likes as owner
    if (::fstat(file.get(), &found) != 0) throw_system_error(next.c_str());
    if (found.st_uid != account && !is_root(found.st_uid)) return false;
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

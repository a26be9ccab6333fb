#include "platform/accounts.h"

#include <grp.h>
#include <pwd.h>

#include <vector>

#include "platform/error.h"

namespace qvx {

namespace {

/// Asks one of the C library's account functions, with as much room as the answer needs, and hands what was
/// found to `take`.
template <class Record, class Key, class Take>
auto look_up(int (*ask)(Key, Record*, char*, size_t, Record**), Key key, Take take)
    -> std::optional<decltype(take(std::declval<const Record&>()))> {
  std::vector<char> room(1024);
  for (;;) {
    Record record;
    Record* found = nullptr;
    const int error = ask(key, &record, room.data(), room.size(), &found);
    if (found) return take(*found);
    if (error == ERANGE) {
      room.resize(room.size() * 4);
    } else if (error == 0 || error == ENOENT || error == ESRCH || error == EBADF || error == EPERM) {
      return std::nullopt;  // the C library lets all of these mean "no such account"
    } else if (error != EINTR) {
      throw_system_error("look up an account", error);
    }
  }
}

}  // namespace

std::string user_name(uid_t user) {
  return look_up(::getpwuid_r, user, [](const passwd& found) { return std::string(found.pw_name); })
      .value_or(std::to_string(user));
}

std::string group_name(gid_t group) {
  return look_up(::getgrgid_r, group, [](const ::group& found) { return std::string(found.gr_name); })
      .value_or(std::to_string(group));
}

std::optional<uid_t> user_id(const std::string& name) {
  return look_up(::getpwnam_r, name.c_str(), [](const passwd& found) { return found.pw_uid; });
}

std::optional<gid_t> group_id(const std::string& name) {
  return look_up(::getgrnam_r, name.c_str(), [](const ::group& found) { return found.gr_gid; });
}

}  // namespace qvx

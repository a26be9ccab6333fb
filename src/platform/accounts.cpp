#include "platform/accounts.h"

#include <crypt.h>
#include <grp.h>
#include <pwd.h>
#include <shadow.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <memory>
#include <mutex>
#include <new>
#include <vector>

#include "platform/error.h"
#include "platform/look_up.h"

namespace qvx {

namespace {

/// Whether the C library means "no such account" or "no more accounts", and not that they cannot be read.
bool is_absent(int error) {
  return error == 0 || error == ENOENT || error == ESRCH || error == EBADF || error == EPERM;
}

/// Asks one of the C library's account functions, with as much room as the answer needs, and hands what was
/// found to `take`.
template <class Record, class Key, class Take>
auto look_up(int (*ask)(Key, Record*, char*, size_t, Record**), Key key, Take take)
    -> std::optional<decltype(take(std::declval<const Record&>()))> {
  std::vector<char> room(1024);
  for (;;) {
    Record record;
    Record* found = nullptr;
    const int error = [&] {
      const LookUp call;
      return ask(key, &record, room.data(), room.size(), &found);
    }();
    if (found) return take(*found);
    if (error == ERANGE) {
      room.resize(room.size() * 4);
    } else if (is_absent(error)) {
      return std::nullopt;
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

std::optional<gid_t> primary_group(uid_t user) {
  return look_up(::getpwuid_r, user, [](const passwd& found) { return found.pw_gid; });
}

std::vector<gid_t> further_groups() {
  std::vector<gid_t> groups(size_t(std::max(0, ::getgroups(0, nullptr))));
  groups.resize(size_t(std::max(0, ::getgroups(int(groups.size()), groups.data()))));
  return groups;
}

std::vector<gid_t> groups_of(uid_t user) {
  uid_t real, effective, saved;
  ::getresuid(&real, &effective, &saved);
  if (user == real && user == effective && user == saved) {  // else they may be somebody else's
    std::vector<gid_t> groups = further_groups();
    groups.push_back(::getgid());
    return groups;
  }
  const auto account = look_up(::getpwuid_r, user, [](const passwd& found) {
    return std::pair(std::string(found.pw_name), found.pw_gid);
  });
  if (!account) return {};
  std::vector<gid_t> groups(16);
  auto count = int(groups.size());
  const LookUp call;
  errno = 0;
  while (::getgrouplist(account->first.c_str(), account->second, groups.data(), &count) < 0) {
    const bool had_room = size_t(count) <= groups.size();
    if (had_room) throw std::bad_alloc();  // the C library had no memory of its own
    groups.resize(size_t(count));
  }
  // What it couldn't read it leaves out, and succeeds.
  if (errno == ENOMEM) throw std::bad_alloc();
  if (errno == EMFILE || errno == ENFILE) throw_system_error("read the groups of an account");
  groups.resize(size_t(count));
  return groups;
}

bool is_password_of(const std::string& user, const char* password) {
  const auto stored = look_up(::getspnam_r, user.c_str(), [](const spwd& found) {
    const bool has_expired = found.sp_expire >= 0 && ::time(nullptr) / (24 * 60 * 60) >= found.sp_expire;
    return has_expired ? std::string() : std::string(found.sp_pwdp);
  });
  if (!stored || stored->empty()) return false;
  const auto work = std::make_unique<crypt_data>();
  const char* const digest = ::crypt_r(password, stored->c_str(), work.get());
  const bool is_equal = digest && digest[0] != '*' && *stored == digest;
  ::explicit_bzero(work.get(), sizeof *work);
  return is_equal;
}

std::vector<std::string> group_members(gid_t group) {
  auto members = look_up(::getgrgid_r, group, [](const ::group& found) {
                   std::vector<std::string> names;
                   for (char** name = found.gr_mem; *name; ++name) names.emplace_back(*name);
                   return names;
                 }).value_or(std::vector<std::string>());
  const LookUp call;                       // first: a forked process would find the lock taken, too
  static constinit std::mutex one_reader;  // the C library has one position in the list of accounts
  const std::lock_guard lock(one_reader);
  ::setpwent();
  errno = 0;
  while (const passwd* const account = ::getpwent()) {
    const bool is_new = std::find(members.begin(), members.end(), account->pw_name) == members.end();
    if (account->pw_gid == group && is_new) members.emplace_back(account->pw_name);
    errno = 0;
  }
  const int error = errno;
  ::endpwent();
  if (!is_absent(error)) throw_system_error("read the accounts", error);
  return members;
}

}  // namespace qvx

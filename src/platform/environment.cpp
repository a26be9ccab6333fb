#include "platform/environment.h"

#include <sys/auxv.h>
#include <sys/prctl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <set>

#include "platform/fork.h"

namespace qvx {
namespace {

constinit std::mutex mutex;
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return mutex; });

/// The variables that the program itself has set. Never destroyed: others may ask until the process is gone.
std::set<std::string>& own_variables() {
  static auto& names = *new std::set<std::string>;
  return names;
}

/// Whether the program's file gives it capabilities, be it that it has given them up since: a program may
/// load the library late.
bool has_capabilities_from_file() {
  return ::getxattr("/proc/self/exe", "security.capability", nullptr, 0) >= 0 ||
         (errno != ENODATA && errno != EOPNOTSUPP);
}

/// The kernel also calls a program secure when nothing but its security domain changes.
bool has_started_with_more_rights() {
  const auto number = ::getauxval;
  return number(AT_SECURE) && (number(AT_UID) != number(AT_EUID) || number(AT_GID) != number(AT_EGID) ||
                               (number(AT_UID) != 0 && has_capabilities_from_file()));
}

/// Whether programs that this one starts have rights that its caller lacks, too, and would not be told: the
/// kernel calls only those secure that get more than who starts them.
bool hands_rights_on(uid_t account) {
  if (account != ::getauxval(AT_UID) || ::getgid() != ::getauxval(AT_GID)) return true;
  int is_ambient = 0;
  for (unsigned one = 0; is_ambient == 0; ++one)
    is_ambient = ::prctl(PR_CAP_AMBIENT, PR_CAP_AMBIENT_IS_SET, one, 0, 0);
  return is_ambient > 0;
}

/// A variable's value, unless it may be the caller's and he has fewer rights. The lock is held.
const char* find(const char* name) {
  const bool is_hidden = has_more_rights_than_caller() && !own_variables().contains(name);
  return is_hidden ? nullptr : std::getenv(name);
}

}  // namespace

bool has_more_rights_than_caller() {
  static const bool answer = has_started_with_more_rights();
  return answer;
}

/// Found out before the program can leave /proc behind.
[[maybe_unused]] const bool is_known_from_the_start = has_more_rights_than_caller();

std::optional<std::string> env(const char* name, size_t most) {
  const std::lock_guard guard(mutex);
  const char* const value = find(name);
  if (!value || !*value || std::strlen(value) > most) return std::nullopt;
  return value;
}

bool is_in_env(const char* name) {
  const std::lock_guard guard(mutex);
  return find(name);
}

std::vector<std::string> env_for_children(std::optional<uid_t> account) {
  const bool needs_care = has_more_rights_than_caller() && hands_rights_on(account.value_or(::getuid()));
  const std::lock_guard guard(mutex);
  std::vector<std::string> variables;
  for (char** variable = environ; variable && *variable; ++variable) {
    const std::string_view text = *variable;
    if (!needs_care || own_variables().contains(std::string(text.substr(0, text.find('=')))))
      variables.emplace_back(text);
  }
  return variables;
}

bool set_env(const char* name, const char* value) try {
  const std::lock_guard guard(mutex);
  if (::setenv(name, value, 1) != 0) return false;
  if (has_more_rights_than_caller()) own_variables().insert(name);
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

void unset_env(const char* name) {
  const std::lock_guard guard(mutex);
  ::unsetenv(name);
}

}  // namespace qvx

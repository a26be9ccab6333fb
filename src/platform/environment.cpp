#include "platform/environment.h"

#include <sys/auxv.h>
#include <unistd.h>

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

}  // namespace

bool has_more_rights_than_caller() { return ::getauxval(AT_SECURE) != 0; }

std::optional<std::string> env(const char* name, size_t most) {
  const std::lock_guard guard(mutex);
  if (has_more_rights_than_caller() && !own_variables().contains(name)) return std::nullopt;
  const char* const value = std::getenv(name);
  if (!value || !*value || std::strlen(value) > most) return std::nullopt;
  return value;
}

std::vector<std::string> whole_env() {
  const std::lock_guard guard(mutex);
  std::vector<std::string> variables;
  for (char** variable = environ; variable && *variable; ++variable) {
    const std::string_view text = *variable;
    const bool is_own = has_more_rights_than_caller() &&
                        own_variables().contains(std::string(text.substr(0, text.find('='))));
    if (is_own || !has_more_rights_than_caller()) variables.emplace_back(text);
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

#include "platform/environment.h"

#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <mutex>

namespace qvx {
namespace {

constinit std::mutex mutex;

}  // namespace

std::optional<std::string> env(const char* name, size_t most) {
  const std::lock_guard guard(mutex);
  const char* const value = std::getenv(name);
  if (!value || !*value || std::strlen(value) > most) return std::nullopt;
  return value;
}

bool set_env(const char* name, const char* value) {
  const std::lock_guard guard(mutex);
  return ::setenv(name, value, 1) == 0;
}

void unset_env(const char* name) {
  const std::lock_guard guard(mutex);
  ::unsetenv(name);
}

}  // namespace qvx

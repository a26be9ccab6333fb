#include "platform/environment.h"

#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <mutex>

namespace qvx {
namespace {

std::mutex& lock() {
  static auto* const mutex = new std::mutex;  // other threads may still ask while the process exits
  return *mutex;
}

}  // namespace

std::optional<std::string> env(const char* name, size_t most) {
  const std::lock_guard guard(lock());
  const char* const value = std::getenv(name);
  if (!value || !*value || std::strlen(value) > most) return std::nullopt;
  return value;
}

bool set_env(const char* name, const char* value) {
  const std::lock_guard guard(lock());
  return ::setenv(name, value, 1) == 0;
}

void unset_env(const char* name) {
  const std::lock_guard guard(lock());
  ::unsetenv(name);
}

std::vector<std::string> environment() {
  const std::lock_guard guard(lock());
  std::vector<std::string> all;
  for (char** entry = environ; entry && *entry; ++entry) all.emplace_back(*entry);
  return all;
}

}  // namespace qvx

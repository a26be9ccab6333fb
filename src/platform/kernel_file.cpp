#include "platform/kernel_file.h"

#include <fcntl.h>

#include "platform/error.h"
#include "platform/unique_fd.h"

namespace qvx {

// No stream: those lose an allocation that fails, and take what they have for all.
std::string read_kernel_file(const std::string& path) {
  const UniqueFd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file) throw_system_error(path.c_str());
  std::string text;
  char part[4096];
  while (const ssize_t size = ::read(file.get(), part, sizeof part)) {
    if (size < 0) throw_system_error(path.c_str());
    text.append(part, size_t(size));
  }
  return text;
}

}  // namespace qvx

#include "platform/memory_file.h"

#include <sys/mman.h>
#include <sys/resource.h>

#include "platform/error.h"

namespace qvx {

void insist_on_length(size_t length) {
  rlimit longest;
  if (::getrlimit(RLIMIT_FSIZE, &longest) == 0 && length > longest.rlim_cur) {
    throw_system_error("make a file in memory", EFBIG);
  }
}

UniqueFd memory_file(std::string_view data) {
  insist_on_length(data.size());
  UniqueFd file(::memfd_create("input", MFD_CLOEXEC));
  if (!file) throw_system_error("make a file in memory");
  while (!data.empty()) {
    const ssize_t written = ::write(file.get(), data.data(), data.size());
    if (written < 0 && errno != EINTR) throw_system_error("write to a file in memory");
    if (written > 0) data.remove_prefix(size_t(written));
  }
  if (::lseek(file.get(), 0, SEEK_SET) != 0) throw_system_error("read a file in memory");
  return file;
}

}  // namespace qvx

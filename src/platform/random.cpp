#include "platform/random.h"

#include <sys/random.h>

#include "platform/error.h"

namespace qvx {

void random_bytes(void* out, size_t size) {
  auto* next = static_cast<char*>(out);
  while (size > 0) {
    const ssize_t got = ::getrandom(next, size, 0);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) throw_system_error("getrandom");
    next += got;
    size -= size_t(got);
  }
}

}  // namespace qvx

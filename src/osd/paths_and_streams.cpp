#include <fcntl.h>

#include <cerrno>
#include <cstdio>

#include "osd/error.h"
#include "platform/unique_fd.h"
#include "qvx/scls_file.h"

using namespace qvx;

int scls_stdio_nullify(scls_meta_ctx*, slosError* error, uint32_t flags) {
  if (!error) return SCLS_FAILURE;
  if (!(flags & (SCLS_STDIN | SCLS_STDOUT | SCLS_STDERR))) {
    return fail(error, kMisuse, 0, "badarg", "stdionull1", "Invalid flag");
  }
  std::fflush(stdout);  // what was printed before still goes where it should
  UniqueFd nowhere(::open("/dev/null", O_RDWR));
  for (int stream = STDIN_FILENO; stream <= STDERR_FILENO; ++stream) {
    if (!(flags & 1u << stream)) continue;
    if (!nowhere || ::dup2(nowhere.get(), stream) < 0) {
      return fail(error, kSystemCall, errno, "open", "stdionull2", "unable to open file [%s]", "/dev/null");
    }
  }
  if (nowhere.get() <= STDERR_FILENO) nowhere.release();  // it took the place of one that was closed
  return SCLS_SUCCESS;
}

int scls_comp_path(scls_meta_ctx*, slosError* error, const char* path, const char* other, uint32_t length) {
  if (!error) return SCLS_FAILURE;
  if (!path || !other || length == 0) {
    return fail(error, kMisuse, 0, "badarg", "scls_comp_path", "invalid parameter");
  }
  const auto unified = [](char c) { return c == '\\' ? '/' : c; };
  for (uint32_t i = 0; i < length; ++i) {
    const int difference = uint8_t(unified(path[i])) - uint8_t(unified(other[i]));
    if (difference != 0 || !path[i]) return difference;
  }
  return SCLS_SUCCESS;
}

int scls_path_is_rooted(slosError* error, uint32_t, const char* path, uint32_t* answer) {
  if (!error || !path || !answer) {
    return fail(error, kMisuse, 0, "badarg", "pathisroot1", "invalid arguement");
  }
  *answer = path[0] == '/';
  return SCLS_SUCCESS;
}

int scls_tty_is_stdout() { return ::isatty(STDOUT_FILENO) ? 0 : 1; }

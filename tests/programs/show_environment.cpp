// Prints the home that the library takes from the environment, and the environment of a program that it
// starts. With HAS_NEW_DOMAIN the kernel seems to have changed the security domain, which few machines can;
// with TAKES_IDS it makes the ids of its file its own first, as many set-uid programs do; with
// GIVES_UP it has given up its capabilities when the library is loaded.

#include <dlfcn.h>
#include <linux/capability.h>
#include <sys/auxv.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "qvx/clse.h"
#include "qvx/scls.h"
#include "qvx/scls_process.h"

/// In place of the C library's, for all of the program.
QVX_API unsigned long getauxval(unsigned long type) noexcept;
unsigned long getauxval(unsigned long type) noexcept {
  if (type == AT_SECURE && std::getenv("HAS_NEW_DOMAIN")) return 1;
  return reinterpret_cast<decltype(&getauxval)>(::dlsym(RTLD_NEXT, "getauxval"))(type);
}

/// Runs before the library is there, as in a program that loads it later. Sanitizers aren't there either.
[[gnu::no_sanitize("address", "thread", "undefined")]] static void begin(int, char**, char** variables) {
  __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
  constexpr __user_cap_data_struct none[_LINUX_CAPABILITY_U32S_3] = {};
  for (; *variables; ++variables) {
    if (**variables == 'G') ::syscall(SYS_capset, &header, none);
  }
}
[[gnu::section(".preinit_array"), gnu::used]] static auto* first = begin;

int main() {
  clseCtx homes;
  char home[256] = "";
  clse_init(&homes);
  clse_get_quarvex_home(&homes, home, sizeof home);
  std::printf("home: %s\n", home);
  clse_close(&homes);

  if (std::getenv("TAKES_IDS") && (::setgid(::getegid()) != 0 || ::setuid(::geteuid()) != 0)) return 1;
  scls_meta_ctx context;
  slosError error;
  scls_process child;
  char text[256];
  uint32_t length = 0;
  scls_meta_ctx_init(&context, &error, 0);
  if (scls_process_spawn(&context, &error, SCLS_SPAWN_REDIRECT | SCLS_SPAWN_INHERIT_ENV, nullptr, nullptr,
                         "/usr/bin/env", 0, nullptr, nullptr, nullptr, &child) != SCLS_SUCCESS) {
    return 1;
  }
  while (scls_process_get_output(&context, &error, 0, &child, text, sizeof text, &length) == SCLS_SUCCESS) {
    if (length == 0) ::usleep(1000);
    std::fwrite(text, 1, length, stdout);
  }
  scls_process_join(&context, &error, 0, &child, &length);
  scls_process_close_output(&context, &error, 0, &child);
  std::fflush(stdout);
  ::_exit(0);  // where the kernel hides a program's memory, the search for leaks would fail
}

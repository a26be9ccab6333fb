// Takes root's groups, as a set-uid program may, and lets a program of its caller's account write its own ids
// to a file.

#include <grp.h>
#include <unistd.h>

#include <string>

#include "qvx/scls_process.h"

int main(int, char** words) {
  constexpr gid_t kRoots = 0;
  if (::setgroups(1, &kRoots) != 0 || ::setgid(kRoots) != 0) return 1;
  scls_meta_ctx context;
  slosError error;
  scls_user_id caller;
  scls_process child;
  uint32_t exit_code = 1;
  const std::string command = std::string("echo $(id -u) $(id -G) > ") + words[1];
  const char* const arguments[] = {"-c", command.c_str()};
  const char* const environment[] = {"PATH=/usr/bin:/bin", nullptr};
  scls_meta_ctx_init(&context, &error, 0);
  scls_idq_get_user_id(&context, &error, 0, &caller);
  if (scls_process_spawn(&context, &error, 0, &caller, nullptr, "/bin/sh", 2, arguments, environment, nullptr,
                         &child) == SCLS_SUCCESS) {
    scls_process_join(&context, &error, 0, &child, &exit_code);
  }
  ::_exit(int(exit_code));  // where the kernel hides a program's memory, the search for leaks would fail
}

// `start_as_caller FILE GROUP` takes a group in place of all others, as a set-uid program may, and lets a
// program of its caller's account write its own ids to the file.

#include <grp.h>
#include <unistd.h>

#include <string>

#include "qvx/scls_process.h"

int main(int, char** words) {
  const auto group = gid_t(std::stoi(words[2]));
  if (::setgroups(1, &group) != 0 || ::setgid(group) != 0) return 1;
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

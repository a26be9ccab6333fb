#include "support/child.h"

#include <grp.h>
#include <pwd.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <exception>
#include <system_error>

/// Read by the thread sanitizer, which otherwise ends a child of a process with threads when it starts its
/// own.
extern "C" const char* __tsan_default_options() { return "die_after_fork=0"; }

namespace qvx {
namespace {

void become(const char* user) {
  const passwd* const account = ::getpwnam(user);
  if (!account || ::initgroups(user, account->pw_gid) || ::setgid(account->pw_gid) ||
      ::setuid(account->pw_uid)) {
    throw std::system_error(errno, std::generic_category(), user);
  }
}

int run(const std::function<int()>& body, const char* user) {
  try {
    if (user) become(user);
    return body();
  } catch (const std::exception& error) {
    std::fprintf(stderr, "child process: %s\n", error.what());
    return 99;
  }
}

}  // namespace

Child::Child(const std::function<int()>& body, const char* user) : pid_(::fork()) {
  if (pid_ < 0) throw std::system_error(errno, std::generic_category(), "fork");
  if (pid_ > 0) return;
  const int result = run(body, user);
  std::fflush(nullptr);
  ::_exit(result);
}

Child::~Child() {
  if (result_ >= 0) return;
  kill(SIGKILL);
  wait();
}

void Child::kill(int signal) {
  if (result_ < 0) ::kill(pid_, signal);
}

int Child::wait() {
  if (result_ >= 0) return result_;
  int status = 0;
  while (::waitpid(pid_, &status, 0) < 0 && errno == EINTR) continue;
  result_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  return result_;
}

}  // namespace qvx

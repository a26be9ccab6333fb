#include "support/child.h"

#include <grp.h>
#include <pwd.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <exception>
#include <filesystem>
#include <system_error>

#include "platform/clock.h"
#include "support/waiter.h"

namespace qvx {
namespace {

void become(const char* user) {
  const passwd* const account = ::getpwnam(user);
  if (!account || ::initgroups(user, account->pw_gid) || ::setgid(account->pw_gid) ||
      ::setuid(account->pw_uid)) {
    throw std::system_error(errno, std::generic_category(), user);
  }
}

/// The sanitizers' allocators stay locked in the child when another thread uses them at the fork. Threads
/// that never sleep are waited for in vain.
void let_threads_sleep() {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  const Deadline deadline = Deadline::after(std::chrono::seconds(1));
  while (!deadline.passed() && !other_threads_sleep()) continue;
#endif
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

Child::Child(const std::function<int()>& body, const char* user) {
  let_threads_sleep();
  pid_ = ::fork();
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

void Child::let_sleep() const {
  const auto threads = "/proc/" + std::to_string(pid_) + "/task";
  const auto is_awake = [](const std::filesystem::path& thread) { return !sleeps(thread); };
  while (std::any_of(std::filesystem::directory_iterator(threads), {}, is_awake)) std::this_thread::yield();
}

int Child::wait() {
  if (result_ >= 0) return result_;
  int status = 0;
  while (::waitpid(pid_, &status, 0) < 0 && errno == EINTR) continue;
  result_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
  return result_;
}

}  // namespace qvx

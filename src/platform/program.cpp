#include "platform/program.h"

#include <fcntl.h>
#include <linux/capability.h>
#include <poll.h>
#include <sched.h>
#include <sys/auxv.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <filesystem>
#include <mutex>

#include "platform/accounts.h"
#include "platform/error.h"
#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/system_defaults.h"

namespace qvx {
namespace {

/// Held while this process has the new one's end of a conversation. A child that another thread forks then
/// would keep a copy, and the caller would not hear that the program has begun.
constinit std::mutex both_ends;
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return both_ends; });

/// The rights that a process is to have.
struct Identity {
  uid_t user;
  gid_t group;
  std::optional<std::vector<gid_t>> groups;  // the caller's when there are none
};

/// The groups that this process began with. Static variables are made before it can take others.
Immortal<std::vector<gid_t>> first_groups(further_groups());

/// Whether this is the account of who has started this program, which has root's rights and has taken a group
/// that isn't his. One that has only given up some of his groups means it.
bool has_strange_group(uid_t account) {
  if (account == 0 || ::geteuid() != 0 || account != ::getauxval(AT_UID)) return false;
  const auto is_his = [](gid_t group) {
    return group == ::getauxval(AT_GID) || std::ranges::find(*first_groups, group) != first_groups->end();
  };
  return !is_his(::getgid()) || !std::ranges::all_of(further_groups(), is_his);
}

/// The caller's own account can be taken by everybody, also by a program that has another's rights.
Identity identity_of(uid_t account) {
  if (account == ::getuid()) {
    if (has_strange_group(account)) return {account, gid_t(::getauxval(AT_GID)), *first_groups};
    return {account, ::getgid(), std::nullopt};
  }
  const auto group = primary_group(account);
  if (!group) throw_system_error("groups of an account", ENOENT);
  return {account, *group, groups_of(account)};
}

std::vector<char*> pointers_to(const std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (const std::string& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
  pointers.push_back(nullptr);
  return pointers;
}

/// All that the new process needs until it is another program. A thread of the caller may have held any lock
/// when it was forked, so it makes system calls and nothing else: not even those of the C library that change
/// accounts, which want all threads to follow.
struct Preparation {
  const char* path;
  char* const* arguments;
  char* const* environment;
  const char* directory;     // null: stay
  const Identity* identity;  // null: keep
  int standard[3];
  int start_lock;  // -1: none
  int caller;      // the socket over which both talk
  bool detached;
  bool is_service;
  uint64_t family;

  /// Tells the caller the process's id, waits for its word and becomes the program.
  [[noreturn]] void run() {
    if (!take_descriptors()) give_up();
    if (detached) {
      const pid_t child = ::_Fork();
      if (child < 0) give_up();
      if (child > 0) ::_exit(0);
    }
    char word;
    say(::getpid());
    if (::recv(caller, &word, 1, 0) != 1) ::_exit(1);
    ::setsid();
    take_normal_priority();
    if (is_service) take_system_defaults();
    if (family != 0) join_family();
    if (!take_identity() || (directory && ::chdir(directory) != 0)) give_up();
    take_signals();
    ::execve(path, arguments, environment);
    give_up();
  }

 private:
  /// The id, and in its place or later the reason why there will be no program, as a negative number.
  void say(int number) const { ::send(caller, &number, sizeof number, MSG_NOSIGNAL); }

  [[noreturn]] void give_up() const {
    say(-errno);
    ::_exit(1);
  }

  static void take_normal_priority() {
    const sched_param none{};
    const int policy = ::sched_getscheduler(0);
    if (policy == SCHED_FIFO || policy == SCHED_RR) ::sched_setscheduler(0, SCHED_OTHER, &none);
    if (::getpriority(PRIO_PROCESS, 0) < 0) ::setpriority(PRIO_PROCESS, 0, 0);
  }

  /// Keeps nothing else of the caller's, whose end of the socket may be held by no process but the caller:
  /// whoever waits for its word must hear that it has gone.
  bool take_descriptors() {
    constexpr int kSocket = 3, kLock = 4, kFirstOther = 5;
    // First out of the way: the caller may have closed its own standard descriptors.
    for (int* descriptor : {&caller, &start_lock, &standard[0], &standard[1], &standard[2]}) {
      if (*descriptor < 0) continue;
      const int moved = ::fcntl(*descriptor, F_DUPFD_CLOEXEC, kFirstOther);
      if (moved < 0) return false;
      *descriptor = moved;
    }
    for (int i = 0; i < 3; ++i) {
      if (::dup2(standard[i], i) < 0) return false;
    }
    if (::dup3(caller, kSocket, O_CLOEXEC) < 0) return false;
    caller = kSocket;
    if (start_lock >= 0 && ::dup3(start_lock, kLock, O_CLOEXEC) < 0) return false;
    return ::close_range(start_lock < 0 ? kLock : kFirstOther, ~0u, 0) == 0;
  }

  void join_family() const {
    rlimit locks;
    if (::getrlimit(RLIMIT_LOCKS, &locks) != 0) return;
    locks.rlim_cur = family;
    ::setrlimit(RLIMIT_LOCKS, &locks);
  }

  bool take_identity() const {
    if (!identity) return true;
    const auto& [user, group, groups] = *identity;
    const bool is_another = user != ::geteuid();
    return (!groups || ::syscall(SYS_setgroups, groups->size(), groups->data()) == 0) &&
           ::syscall(SYS_setresgid, group, group, group) == 0 &&
           ::syscall(SYS_setresuid, user, user, user) == 0 && (!is_another || drop_capabilities());
  }

  /// The kernel takes them only from who was root. Others would pass on the right to become anybody.
  static bool drop_capabilities() {
    __user_cap_header_struct own{_LINUX_CAPABILITY_VERSION_3, 0};
    const __user_cap_data_struct none[_LINUX_CAPABILITY_U32S_3]{};
    return ::syscall(SYS_capset, &own, none) == 0;
  }

  static void take_signals() {
    for (int signal = 1; signal < NSIG; ++signal) ::signal(signal, SIG_DFL);
    sigset_t none;
    ::sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
  }
};

/// Forks. None of the caller's signal handlers runs in the child, nor do those of forks.
pid_t fork_into(Preparation& preparation) {
  sigset_t all, before;
  ::sigfillset(&all);
  ::pthread_sigmask(SIG_SETMASK, &all, &before);
  const pid_t child = ::_Fork();
  if (child == 0) preparation.run();
  const int reason = errno;
  ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
  if (child < 0) throw_system_error("fork", reason);
  return child;
}

void wait_for(pid_t child) {
  while (::waitpid(child, nullptr, 0) < 0 && errno == EINTR) continue;
}

/// The caller's end of the conversation with a process that is to become a program.
class Conversation {
 public:
  explicit Conversation(UniqueFd socket) : socket_(std::move(socket)) {}

  Process introduction() const {
    const auto id = hear();
    auto process = id ? Process::find(*id) : std::nullopt;
    if (!process) throw_system_error("start a process", ESRCH);
    return std::move(*process);
  }

  /// Lets the process go on and waits until it is the program.
  void go() const {
    ::send(socket_.get(), "", 1, MSG_NOSIGNAL);
    hear();
  }

  /// A process that still waits for the caller's word ends.
  void end() { socket_.reset(); }

 private:
  /// The next number; nothing when the process has become the program or has ended.
  std::optional<int> hear() const {
    const Deadline deadline = Deadline::after(longest_start);
    pollfd word{socket_.get(), POLLIN, 0};
    for (int ready = 0; ready <= 0;) {
      ready = ::poll(&word, 1, deadline.poll_timeout());
      if (ready == 0 && deadline.passed()) throw_system_error("start a program", ETIMEDOUT);
      if (ready < 0 && errno != EINTR) throw_system_error("start a program");
    }
    int number;
    if (::recv(socket_.get(), &number, sizeof number, 0) != sizeof number) return std::nullopt;
    if (number < 0) throw_system_error("start a program", -number);
    return number;
  }

  UniqueFd socket_;
};

}  // namespace

Process Program::start(bool detached, const std::function<void(const Process&)>& prepare) const {
  const std::string full_path = std::filesystem::absolute(path);
  std::vector<std::string> words{full_path};
  words.insert(words.end(), arguments.begin(), arguments.end());
  const auto argument_list = pointers_to(words), variables = pointers_to(environment);
  const auto identity = account ? std::optional(identity_of(*account)) : std::nullopt;

  const UniqueFd nothing(::open("/dev/null", O_RDWR | O_CLOEXEC));
  std::unique_lock guard(both_ends);
  int ends[2];
  if (!nothing || ::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) {
    throw_system_error("prepare a process");
  }
  Conversation conversation{UniqueFd(ends[0])};
  UniqueFd other_end(ends[1]);
  const auto or_nothing = [&](int descriptor) { return descriptor < 0 ? nothing.get() : descriptor; };
  Preparation preparation{.path = full_path.c_str(),
                          .arguments = argument_list.data(),
                          .environment = variables.data(),
                          .directory = directory.empty() ? nullptr : directory.c_str(),
                          .identity = identity ? &*identity : nullptr,
                          .standard = {or_nothing(input), or_nothing(output), or_nothing(errors)},
                          .start_lock = start_lock,
                          .caller = other_end.get(),
                          .detached = detached,
                          .is_service = is_service,
                          .family = family};
  const pid_t child = fork_into(preparation);
  other_end.reset();
  guard.unlock();

  std::optional<Process> process;
  try {
    process = conversation.introduction();
    if (prepare) prepare(*process);
    conversation.go();
  } catch (...) {
    conversation.end();
    if (process) process->send(SIGKILL);
    // Some file systems hold also a process that was killed. Then it stays behind.
    const bool is_held = process && !detached && !process->ends_before(Deadline::after(longest_start));
    if (!is_held) wait_for(child);
    throw;
  }
  if (detached) wait_for(child);
  return std::move(*process);
}

}  // namespace qvx

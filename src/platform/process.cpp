#include "platform/process.h"

#include <poll.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <new>
#include <system_error>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/fork.h"
#include "platform/process_info.h"
#include "platform/text.h"

namespace qvx {

namespace {

constexpr int kKilled = 255;

/// What the kernel answers for an id that no process has, or only a thread.
bool is_absent(int error) { return error == ESRCH || error == EINVAL || error == ENOENT; }

uint64_t visible_start(pid_t id) try { return start_ticks(id); } catch (const std::system_error&) {
  return 0;
}

}  // namespace

Process::Process(pid_t id, UniqueFd handle)
    : id_(id), start_(visible_start(id)), handle_(std::move(handle)), depth_(fork_depth()) {}

std::optional<Process> Process::find(pid_t id) {
  UniqueFd handle(int(::syscall(SYS_pidfd_open, id, 0)));
  if (!handle && !is_absent(errno)) throw_system_error("find a process");
  if (!handle) return std::nullopt;
  Process process(id, std::move(handle));
  if (process.has_ended()) return std::nullopt;
  return process;
}

std::optional<Process> Process::find(const std::string& mark) {
  const auto id = to_number<pid_t>(std::string_view(mark).substr(0, mark.find(' ')));
  auto process = id ? find(*id) : std::nullopt;
  if (!process || process->mark() != mark || process->has_ended()) return std::nullopt;
  return process;
}

/// Nothing when it has ended, or can't be told from a later one.
std::optional<Process> Process::find_again() const {
  auto process = find(id_);
  if (process && (start_ == 0 || process->start_ != start_)) process.reset();
  return process;
}

std::string Process::mark() const {
  return format("%d %llu %s", int(id_), (unsigned long long)start_ticks(id_), boot_id().c_str());
}

bool Process::ends_before(Deadline deadline) const {
  if (depth_ != fork_depth()) {
    const auto again = find_again();
    return !again || again->ends_before(deadline);
  }
  pollfd end{handle_.get(), POLLIN, 0};
  for (;;) {
    const int ready = ::poll(&end, 1, deadline.poll_timeout());
    if (ready > 0) return true;
    if (ready == 0 && deadline.passed()) return false;
    if (ready < 0 && errno != EINTR) throw_system_error("look at a process");
  }
}

bool Process::send(int signal) const noexcept try {
  if (depth_ != fork_depth()) {
    const auto again = find_again();
    errno = ESRCH;
    return again && again->send(signal);
  }
  return ::syscall(SYS_pidfd_send_signal, handle_.get(), signal, nullptr, 0) == 0;
} catch (const std::system_error& failure) {
  errno = failure.code().value();
  return false;
} catch (const std::bad_alloc&) {
  errno = ENOMEM;
  return false;
}

int Process::wait() {
  if (depth_ != fork_depth()) throw std::system_error(ECHILD, std::generic_category(), "wait for a process");
  siginfo_t end{};
  while (::waitid(P_PIDFD, id_t(handle_.get()), &end, WEXITED) != 0) {
    if (errno != EINTR) throw_system_error("wait for a process");
  }
  return end.si_code == CLD_EXITED ? end.si_status : kKilled;
}

bool is_own(pid_t process) {
  struct stat status {};
  return ::stat(("/proc/" + std::to_string(process)).c_str(), &status) == 0 && status.st_uid == ::geteuid();
}

std::optional<Process> find_process(const std::vector<std::string>& last_words,
                                    const std::function<bool(pid_t id)>& fits) {
  std::string wanted(1, '\0');
  for (const std::string& word : last_words) wanted.append(word) += '\0';
  const auto has_words = [&](pid_t id) {
    return last_words.empty() || ('\0' + words_of(id)).ends_with(wanted);
  };
  for (const std::string& name : names_in("/proc")) {
    const auto id = to_number<pid_t>(name);
    if (!id || !has_words(*id)) continue;
    // Asked again when it is held: a later process may have the id.
    auto process = Process::find(*id);
    if (process && has_words(*id) && fits(*id)) return process;
  }
  return std::nullopt;
}

}  // namespace qvx

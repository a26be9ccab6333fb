#include "platform/session.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <span>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/text.h"

namespace qvx {
namespace {

bool end_all(std::span<const Process> processes, int signal, Deadline limit) {
  for (const Process& process : processes) {
    if (!process.send(signal) && errno != ESRCH) throw_system_error("end a process");
  }
  return std::ranges::all_of(processes, [&](const Process& process) { return process.ends_before(limit); });
}

bool empty_session(pid_t session, int signal, Deadline limit, const Fits& fits) {
  for (;;) {
    const std::vector<Process> left = processes_in(session, fits);
    if (left.empty()) return true;
    if (!end_all(left, signal, limit) || limit.passed()) return false;
  }
}

}  // namespace

pid_t session_of(pid_t process) { return std::max(::getsid(process), 0); }

std::vector<Process> processes_in(pid_t session, const Fits& fits) {
  std::vector<Process> found;
  for (const std::string& name : names_in("/proc")) {
    const auto id = to_number<pid_t>(name);
    if (!id || *id == ::getpid() || session_of(*id) != session) continue;
    // Asked again when it is held: a later process may have the id.
    if (auto process = Process::find(*id); process && session_of(*id) == session && fits(*id)) {
      found.push_back(std::move(*process));
    }
  }
  return found;
}

bool end_session(pid_t session, int signal, Deadline limit, const Fits& fits) {
  constexpr auto kKilling = std::chrono::seconds(10);
  return session == 0 || empty_session(session, signal, limit, fits) ||
         empty_session(session, SIGKILL, Deadline::after(kKilling), fits);
}

bool end_with_session(const Process& first, pid_t session, int signal, Deadline limit, const Fits& fits) {
  return end_all({&first, 1}, signal, limit) && end_session(session, signal, limit, fits);
}

}  // namespace qvx

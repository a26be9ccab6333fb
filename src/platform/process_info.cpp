#include "platform/process_info.h"

#include <fcntl.h>
#include <sys/fsuid.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <fstream>
#include <sstream>
#include <string>
#include <tuple>

#include "platform/error.h"
#include "platform/kernel_file.h"
#include "platform/text.h"

namespace qvx {
namespace {

constexpr uint64_t kUnitsPerSecond = 10'000'000;
constexpr uint64_t kSecondsFrom1601To1970 = 11'644'473'600;
constexpr int kParentField = 4, kStartTimeField = 22;  // of the stat file, counted from 1

/// The first line of a file of the kernel's.
std::string line_of(const std::string& path) {
  const std::string text = read_kernel_file(path);
  return text.substr(0, text.find('\n'));
}

/// A number in the stat file of a process or thread.
uint64_t number_in(const std::string& status, int wanted) {
  // The second field is a name in parentheses that may hold anything.
  std::istringstream fields(status.substr(status.rfind(')') + 1));
  std::string field;
  for (int i = 3; i <= wanted; ++i) fields >> field;
  return std::stoull(field);
}

/// Clock ticks from the start of the machine to that of a process or thread.
uint64_t start_ticks_in(const std::string& folder) {
  return number_in(read_kernel_file(folder + "/stat"), kStartTimeField);
}

std::string folder_of(pid_t process) { return "/proc/" + std::to_string(process); }

/// Lets this thread open files as the owner of a folder. In most containers root may not look into the
/// processes of others, who may do so themselves.
class OpenAsOwner {
 public:
  explicit OpenAsOwner(const std::string& folder) {
    ::prctl(PR_GET_PDEATHSIG, &signal_at_parents_end_);
    struct stat owner {};
    if (::geteuid() != 0 || ::stat(folder.c_str(), &owner) != 0) owner.st_uid = owner.st_gid = kKeep;
    group_ = gid_t(::setfsgid(owner.st_gid));
    user_ = uid_t(::setfsuid(owner.st_uid));
  }
  OpenAsOwner(const OpenAsOwner&) = delete;
  ~OpenAsOwner() {
    ::setfsuid(user_);
    ::setfsgid(group_);
    // The kernel takes these from whoever changes his account: no crash would leave a core file any more.
    ::prctl(PR_SET_DUMPABLE, is_dumpable_);
    ::prctl(PR_SET_PDEATHSIG, signal_at_parents_end_);
  }

 private:
  static constexpr uint32_t kKeep = ~0u;

  const int is_dumpable_ = ::prctl(PR_GET_DUMPABLE);
  int signal_at_parents_end_ = 0;
  uid_t user_;
  gid_t group_;
};

/// When the machine was started, in seconds since 1970.
uint64_t boot_time() {
  std::ifstream file("/proc/stat");
  for (std::string word; file >> word;) {
    uint64_t seconds;
    if (word == "btime" && file >> seconds) return seconds;
  }
  throw_system_error("start of the machine", ENODATA);
}

/// Nothing of a process that has ended or that this account may not see.
std::string text_of(pid_t process, const char* file) try {
  return read_kernel_file(folder_of(process) + file);
} catch (const std::system_error& failure) {
  const int reason = failure.code().value();
  if (reason == ENOENT || reason == ESRCH || reason == EACCES || reason == EPERM) return "";
  throw;
}

/// The first number behind a label; nothing when there is another word.
template <class Number>
std::optional<Number> number_behind(std::string_view text, std::string_view label) {
  const size_t place = text.find(label);
  if (place == text.npos) return std::nullopt;
  text.remove_prefix(std::min(text.find_first_not_of(" \t", place + label.size()), text.size()));
  return to_number<Number>(text.substr(0, text.find_first_of(" \t\n")));
}

}  // namespace

uint64_t thread_creation_time(pid_t process, pid_t thread) {
  // The first answer stays: it moves when the clock is set, and a thread's creation time must not. Threads
  // don't wait for each other here, as a process that is forked meanwhile would do it for ever.
  static constinit std::atomic<uint64_t> started_at = 0;
  if (uint64_t unknown = 0; started_at == unknown) {
    started_at.compare_exchange_strong(unknown, boot_time());
  }
  const uint64_t ticks = start_ticks_in(folder_of(process) + "/task/" + std::to_string(thread));
  return (started_at + kSecondsFrom1601To1970) * kUnitsPerSecond +
         ticks * kUnitsPerSecond / uint64_t(::sysconf(_SC_CLK_TCK));
}

uint64_t start_ticks(pid_t process) { return start_ticks_in(folder_of(process)); }

pid_t parent_of(pid_t process) {
  const std::string status = text_of(process, "/stat");
  return status.empty() ? 0 : pid_t(number_in(status, kParentField));
}

std::string words_of(pid_t process) { return text_of(process, "/cmdline"); }

std::string variables_of(pid_t process) {
  const std::string variables = text_of(process, "/environ");
  if (!variables.empty()) return variables;
  const OpenAsOwner identity(folder_of(process));
  return text_of(process, "/environ");
}

uint64_t family_of(pid_t process) {
  return number_behind<uint64_t>(text_of(process, "/limits"), "\nMax file locks").value_or(0);
}

std::optional<uid_t> starter_of(pid_t process) {
  return number_behind<uid_t>(text_of(process, "/status"), "\nUid:");
}

bool runs_program(pid_t process, const std::string& file) {
  const std::string link = folder_of(process) + "/exe";
  struct statx program {
  }, wanted{};
  const auto look = [](const std::string& path, struct statx& found) {
    // Who mounted the file system may keep others waiting for its answers.
    return ::statx(AT_FDCWD, path.c_str(), AT_STATX_DONT_SYNC, STATX_INO, &found) == 0;
  };
  if (!look(file, wanted)) return false;
  bool is_found = look(link, program);
  if (!is_found && errno == EACCES) {
    const OpenAsOwner identity(folder_of(process));
    is_found = look(link, program);
  }
  const auto place = [](const struct statx& found) {
    return std::tuple(found.stx_dev_major, found.stx_dev_minor, found.stx_ino);
  };
  return is_found && place(program) == place(wanted);
}

std::string boot_id() { return line_of("/proc/sys/kernel/random/boot_id"); }

}  // namespace qvx

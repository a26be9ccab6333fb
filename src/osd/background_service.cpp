#include "osd/background_service.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <thread>

#include "platform/error.h"
#include "platform/ownership.h"
#include "platform/process_info.h"
#include "platform/program.h"
#include "platform/random.h"
#include "platform/session.h"
#include "platform/state_dir.h"
#include "platform/text.h"

namespace qvx {
namespace {

FileLock lock_file(int folder, const std::string& name) {
  // Whoever ends a service has the lock meanwhile.
  const Deadline limit = Deadline::after(longest_end + std::chrono::minutes(1));
  for (;;) {  // the kernel has no lock with a time limit
    UniqueFd file(::openat(folder, name.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600));
    if (!file) throw_system_error("lock a service");
    FileLock lock = FileLock::try_lock(std::move(file));
    if (lock) return lock;
    if (limit.passed()) throw_system_error("lock a service", ETIMEDOUT);
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
}

/// The number at the start of a mark; 0 when it is empty.
pid_t id_in(const std::string& mark) {
  return to_number<pid_t>(std::string_view(mark).substr(0, mark.find(' '))).value_or(0);
}

/// Whether a process was started long after the one with the mark.
bool is_late(pid_t process, const std::string& mark) try {
  std::string_view rest = mark;
  take_field(rest, ' ');
  const uint64_t first = to_number<uint64_t>(take_field(rest, ' ')).value_or(0);
  const uint64_t ticks = start_ticks(process) - first;
  return std::chrono::seconds(ticks / uint64_t(::sysconf(_SC_CLK_TCK))) > latest_background;
} catch (const std::system_error&) {  // it has ended
  return true;
}

constexpr char kStart[] = "QVX_SERVICE_START=";

std::string start_text(uint64_t family) { return format("%s%016llx", kStart, (unsigned long long)family); }

std::string start_in_variables(pid_t process) {
  const std::string variables = '\0' + variables_of(process);
  const size_t place = variables.find(std::string(1, '\0') + kStart);
  return place == variables.npos ? "" : variables.c_str() + place + 1;
}

/// Which start a process comes from, maybe without its secret end; empty when it doesn't tell.
std::string start_of(pid_t process) {
  if (std::string start = start_in_variables(process); !start.empty()) return start;
  const uint64_t family = family_of(process);
  return family == 0 ? "" : start_text(family);
}

/// An account runs only what no other could have put there.
void insist_on_safety(const std::string& program, uid_t account) {
  if (!is_in_hands_of(program, account)) throw_system_error(program.c_str(), EACCES);
}

}  // namespace

UniqueFd open_services() {
  UniqueFd folder(
      ::open(state_folder("services", 0700).c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  struct stat status {};
  if (!folder || ::fstat(folder.get(), &status) != 0) throw_system_error("open the services");
  if (status.st_uid != ::geteuid() || (status.st_mode & 022)) throw_system_error("open the services", EACCES);
  return folder;
}

BackgroundService::BackgroundService(int folder, const std::string& name)
    : folder_(folder), file_(file_name(lower(name))), lock_(lock_file(folder, file_ + ".lock")) {
  read();
}

void BackgroundService::read() {
  const UniqueFd file(::openat(folder_, file_.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
  if (!file && errno == ENOENT) return;
  std::array<char, 2 * PATH_MAX> room;
  const ssize_t size = file ? ::read(file.get(), room.data(), room.size()) : -1;
  if (size < 0) throw_system_error("read a service");
  std::string_view rest(room.data(), size_t(size));
  for (std::string* text : {&program_, &argument_, &account_, &mark_, &start_, &session_}) {
    *text = take_field(rest, '\0');
  }
}

void BackgroundService::save() {
  std::string texts;
  for (const std::string* text : {&program_, &argument_, &account_, &mark_, &start_, &session_}) {
    texts.append(*text) += '\0';
  }
  const std::string next = file_ + ".new";
  const UniqueFd file(
      ::openat(folder_, next.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW, 0600));
  const ssize_t written = file ? ::write(file.get(), texts.data(), texts.size()) : -1;
  if (written >= 0 && size_t(written) < texts.size()) throw_system_error("write a service", ENOSPC);
  if (written < 0 || ::fsync(file.get()) != 0 ||
      ::renameat(folder_, next.c_str(), folder_, file_.c_str()) != 0 || ::fsync(folder_) != 0) {
    throw_system_error("write a service");
  }
}

void BackgroundService::create(const std::string& program, const std::string& argument) {
  struct stat status {};
  if (::stat(program.c_str(), &status) != 0) throw_system_error(program.c_str());
  insist_on_safety(program, status.st_uid);
  program_ = program;
  argument_ = argument;
  account_ = std::to_string(status.st_uid);
  mark_.clear();
  save();
}

void BackgroundService::remove() {
  if (::unlinkat(folder_, file_.c_str(), 0) != 0) throw_system_error("remove a service");
  program_.clear();
}

bool BackgroundService::is_of_last_start(pid_t process) const {
  if (start_.empty()) return false;
  const auto account = to_number<uid_t>(account_);
  if (starter_of(process) == account) {
    const std::string start = start_of(process);
    return !start.empty() && start_.starts_with(start);
  }
  // Root's services may have become others. These can't read root's variables, but the family's number.
  return account == uid_t(0) && start_in_variables(process) == start_;
}

/// Whether nothing speaks against it, in a session that is the service's own.
bool BackgroundService::may_be_of_last_start(pid_t process) const {
  const auto account = to_number<uid_t>(account_);
  return (account == uid_t(0) || starter_of(process) == account) && start_.starts_with(start_of(process));
}

/// The one that was started. When that has gone into the background itself, the one that it left there takes
/// its place.
std::optional<Process> BackgroundService::process() {
  if (mark_.empty()) return std::nullopt;
  if (auto known = Process::find(mark_)) return known;
  if (!session_.empty()) return std::nullopt;
  auto left = left_in_background({program_, argument_}, everybody);
  if (!left) left = left_with_title();
  if (left) keep(&*left);
  return left;
}

std::optional<Process> BackgroundService::left_with_title() const {
  return left_in_background({}, [this](pid_t id) { return may_show_title(id); });
}

/// Whether a process runs the program, but shows a title in place of the command line. Later on, one that has
/// its variables may as well be a helper with other arguments, and one that came late is a worker.
bool BackgroundService::may_show_title(pid_t process) const {
  return runs_program(process, program_) &&
         (is_starting_ || (start_in_variables(process).empty() && !is_late(process, mark_)));
}

/// The one process that `fits` and has the command line and a session of its own, and was started by no other
/// such one. If there are several, they are workers of a process that was killed.
std::optional<Process> BackgroundService::left_in_background(const std::vector<std::string>& words,
                                                             const Fits& fits) const {
  const auto is_left = [this](pid_t id) { return session_of(id) != id_in(mark_) && is_of_last_start(id); };
  const auto leads = [&](pid_t id) { return fits(id) && is_left(id) && !is_left(parent_of(id)); };
  constexpr int kMostForks = 3;
  for (int forks = 0; forks < kMostForks; ++forks) {
    auto found = find_process(words, leads);
    if (!found) break;
    const auto is_another = [&](pid_t id) { return id != found->id() && leads(id); };
    if (find_process(words, is_another)) break;
    // One that ends at once was only a step on the way.
    if (!found->ends_before(Deadline::after(shortest_run))) return found;
  }
  return std::nullopt;
}

/// Keeps which process it is now; null when that has been ended.
void BackgroundService::keep(const Process* process) try {
  mark_ = process ? process->mark() : "";
  session_ = process ? std::to_string(session_of(process->id())) : "";
  save();
} catch (const std::system_error&) {  // the disk is full, say: whoever looks next finds out again
}

/// One that has the command line, so it would work beside the next start on the same data. What has failed to
/// start leaves nothing at all.
std::optional<Process> BackgroundService::left_worker() const {
  const std::vector<std::string> words = {program_, argument_};
  return find_process(is_starting_ ? std::vector<std::string>() : words,
                      [this](pid_t id) { return id != ::getpid() && is_of_last_start(id); });
}

/// The session of a process that has ended and left workers there; 0 when there are none.
pid_t BackgroundService::left_session() const {
  const pid_t session = session_.empty() ? id_in(mark_) : id_in(session_);
  if (session == 0) return 0;
  const bool was_its_own = mark_.ends_with(boot_id()) && !Process::find(session);
  const auto is_worker = [&](pid_t id) {
    return is_of_last_start(id) || (was_its_own && may_be_of_last_start(id) && runs_program(id, program_));
  };
  return processes_in(session, is_worker).empty() ? 0 : session;
}

BackgroundService::End BackgroundService::end(int signal) {
  if (mark_.empty()) return End::did_not_run;
  const Deadline limit = Deadline::after(longest_end);
  auto next = process();
  const pid_t session = next ? session_of(next->id()) : left_session();
  // A worker may be in somebody else's session, who stays.
  const auto is_to_end = [&](pid_t id) {
    return is_of_last_start(id) || (session_of(id) == session && may_be_of_last_start(id));
  };
  bool did_run = next || session != 0;
  bool has_ended = next ? end_with_session(*next, session, signal, limit, is_to_end)
                        : end_session(session, signal, limit, is_to_end);
  const bool was_in_front = next && session_.empty();  // and maybe just on its way into the background
  while (has_ended && ((next = left_worker()) || (was_in_front && (next = left_with_title())))) {
    did_run = true;
    has_ended = end_with_session(*next, session_of(next->id()), signal, limit, is_to_end);
  }
  if (!has_ended) return End::goes_on;
  if (!did_run) return End::did_not_run;
  keep(nullptr);
  return End::has_ended;
}

bool BackgroundService::start() {
  if (end(SIGKILL) == End::goes_on) throw_system_error("end what the last start has left", ETIMEDOUT);
  const auto account = to_number<uid_t>(account_);
  if (!account) throw_system_error("account of a service", EINVAL);
  insist_on_safety(program_, *account);
  const auto family = random_number<uint64_t>();
  start_ = start_text(family) + format("%016llx", random_number<unsigned long long>());
  const Program program{
      .path = program_,
      .arguments = {argument_},
      .environment = {"PATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin", start_},
      .directory = program_.substr(0, program_.rfind('/') + 1),
      .account = account,
      .is_service = true,
      .family = family,
      .start_lock = lock_.file()};
  // Its mark is on disk before it runs, or somebody else might start it once more. If this process dies in
  // between, the next one finds the service locked until the new process has ended too.
  program.start_detached([this](const Process& process) {
    mark_ = process.mark();
    session_.clear();
    save();
  });
  std::this_thread::sleep_for(shortest_run);
  is_starting_ = true;
  const bool is_started = runs();
  if (!is_started) end(SIGKILL);
  is_starting_ = false;
  return is_started;
}

}  // namespace qvx

#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "platform/file_lock.h"
#include "platform/process.h"
#include "platform/session.h"

namespace qvx {

// What the machine refuses throws std::system_error.

/// How long a service may take to end, and how long it must run to count as started. Only tests change that.
inline constinit std::chrono::milliseconds longest_end = std::chrono::minutes(3);
inline constinit std::chrono::milliseconds shortest_run = std::chrono::milliseconds(500);
/// When a service that goes into the background has at the latest started the process that stays there.
inline constinit std::chrono::milliseconds latest_background = std::chrono::minutes(1);

/// Opens the folder with one file for each service. Refused to all who may not change services.
UniqueFd open_services();

/// A program that runs in the background under a name of its own, whoever started it. It may go there itself,
/// as daemons do. Who has the object has the service for itself; others wait.
class BackgroundService {
 public:
  /// It need not exist. `folder` stays open as long.
  BackgroundService(int folder, const std::string& name);

  bool exists() const { return !program_.empty(); }
  const std::string& program() const { return program_; }

  /// Makes or replaces it. It will run as the program's owner, with one argument.
  void create(const std::string& program, const std::string& argument);
  void remove();

  bool runs() { return process().has_value(); }

  /// Ends what an earlier start has left, and starts it. Says no when it has ended at once.
  bool start();

  enum class End { did_not_run, has_ended, goes_on };
  /// Ends it with a signal: first its process, then all that this leaves in its session or with its command
  /// line. The caller may be one of these, and stays.
  End end(int signal);

 private:
  std::optional<Process> process();
  std::optional<Process> left_with_title() const;
  bool may_show_title(pid_t process) const;
  std::optional<Process> left_in_background(const std::vector<std::string>& words, const Fits& fits) const;
  void keep(const Process* process);
  std::optional<Process> left_worker() const;
  pid_t left_session() const;
  bool is_of_last_start(pid_t process) const;
  bool may_be_of_last_start(pid_t process) const;
  void read();
  void save();

  int folder_;
  std::string file_;
  FileLock lock_;
  std::string program_, argument_, account_;
  std::string mark_;     // of its process, until that was ended
  std::string start_;    // the variable of the last start's processes: the family's number, then a secret
  std::string session_;  // of its process, once that is one that was left in the background
  bool is_starting_ = false;
};

}  // namespace qvx

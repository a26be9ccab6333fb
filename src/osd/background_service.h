#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "platform/file_lock.h"
#include "platform/process.h"

namespace qvx {

// What the machine refuses throws std::system_error.

/// How long a service may take to end. Only tests change that.
inline constinit std::chrono::milliseconds longest_end = std::chrono::minutes(3);

/// Opens the folder with one file for each service. Refused to all who may not change services.
UniqueFd open_services();

/// A program that runs in the background under a name of its own, whoever started it. Who has the object has
/// the service for itself; others wait.
class BackgroundService {
 public:
  /// It need not exist. `folder` stays open as long.
  BackgroundService(int folder, const std::string& name);

  bool exists() const { return !program_.empty(); }
  const std::string& program() const { return program_; }

  /// Makes or replaces it. It will run as the program's owner, with one argument.
  void create(const std::string& program, const std::string& argument);
  void remove();

  /// Nothing when it doesn't run.
  std::optional<Process> process() const { return Process::find(mark_); }
  Process start();

 private:
  void read();
  void save();

  int folder_;
  std::string file_;
  FileLock lock_;
  std::string program_, argument_, account_, mark_;
};

}  // namespace qvx

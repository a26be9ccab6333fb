#pragma once

#include <cstdint>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>

#include "platform/unique_fd.h"
#include "resapi/display.h"

namespace qvx::resapi {

/// Where the lines of a channel go.
enum class Disposition { nowhere, context_callback, display };

/// The client's side of a file into which the daemon writes what a script prints. While the request runs, a
/// thread follows the file and hands over its lines.
class clsvorel_channel {
 public:
  clsvorel_channel(clsvorel_ctx* context, const Display& display, Disposition to = Disposition::display);
  clsvorel_channel(const clsvorel_channel&) = delete;
  ~clsvorel_channel() { clsvorelcapStop(); }

  /// Makes the file, with a name of its own, and starts the thread. Without a thread nobody reads the file,
  /// and it stays when the channel ends. Answers 0 or 200.
  uint32_t clsvorelcapStart(std::string_view prefix, std::string_view suffix, bool threaded = true);

  /// Returns when everything that was written before has been handed over, and removes the file.
  void clsvorelcapStop();

  /// Empty when output is suppressed.
  const std::string& file_name() const { return file_name_; }

 private:
  void clsvorelcapRun(const std::stop_token& stop);
  void read_new_lines();
  void hand_over_line();

  clsvorel_ctx* context_;
  Display display_;
  Disposition to_;
  bool is_suppressed_;
  bool strips_;
  bool is_followed_ = false;  // by a thread, and removed with the channel
  std::string file_name_;
  UniqueFd file_;
  std::string line_;  // as far as it has been read
  std::jthread reader_;
};

}  // namespace qvx::resapi

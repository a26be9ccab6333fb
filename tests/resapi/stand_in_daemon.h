#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "qvx/clsc_select.h"

namespace qvx::resapi_test {

/// What a message holds: the name, then "KEY=value" for each attribute, with the bytes 1 and 2 as '|' and
/// '~'.
std::vector<std::string> contents_of_message(const std::string& bytes);

/// A resource daemon in this process, on a port of its own that the library is told through the environment.
/// It answers each connection's request with the messages of its script.
class StandInDaemon {
 public:
  enum class End {
    wait_for_client,  // stay silent after the last message
    disconnect,       // go away after it
    before_request,   // go away without reading anything
    refusal,          // the same behind the messages of the script
  };

  /// It looks at nobody before it has been `busy`.
  explicit StandInDaemon(std::vector<std::string> script = {}, End end = End::wait_for_client,
                         std::chrono::seconds busy = {});
  StandInDaemon(const StandInDaemon&) = delete;
  ~StandInDaemon();

  void answer_with(std::vector<std::string> script);

  /// Whether a request came that was not taken.
  bool has_request();
  /// The oldest one, as it arrived; waits for it.
  std::string take_request();

 private:
  void serve();
  void serve_connection(clsccon* connection);

  std::mutex mutex_;
  std::vector<std::string> script_;
  std::deque<std::string> requests_;
  std::condition_variable request_came_;
  End end_;
  const std::chrono::seconds busy_;
  bool stopping_ = false;
  clscctx* context_ = nullptr;
  clscugblm* block_ = nullptr;
  clsccon* listener_ = nullptr;
  std::thread thread_;
};

}  // namespace qvx::resapi_test

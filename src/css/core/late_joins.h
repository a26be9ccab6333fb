#pragma once

#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <thread>

#include "css/core/registration.h"

namespace qvx::css {

/// Joins that were given up before the daemon had answered. It may still let them in, and then nobody else
/// would leave.
class LateJoins {
 public:
  /// Waits until the daemon has answered those that there are, so that a silent one never has many. Throws
  /// Failure: CLSSRET_NOMSG when the time is up.
  void await_answers(Deadline deadline);

  /// Leaves for the registration whose join went over this connection, as soon as it has been let in. When
  /// there can be no thread for that, the connection ends at once: all but older daemons take that for
  /// leaving.
  void add(std::unique_ptr<Connection> connection, Registration::Kind kind) noexcept;

  /// Waits for the threads, once all connections are cut.
  void end();

 private:
  struct Join {
    std::unique_ptr<Connection> connection;
    std::thread thread;
  };

  void start(std::unique_ptr<Connection>& connection, Registration::Kind kind);

  std::mutex mutex_;
  std::condition_variable changed_;
  uint32_t open_ = 0;  ///< how many the daemon has not answered
  std::list<Join> joins_;
};

}  // namespace qvx::css

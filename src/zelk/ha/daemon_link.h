#pragma once

#include <atomic>
#include <list>
#include <string>

#include "platform/clock.h"
#include "qvx/zelk.h"
#include "zelk/ha/daemon_record.h"

namespace qvx::zelk::ha {

/// The connection to the daemon of this host, with a context of its own. For one thread, but for `wake`.
/// Throws Failure.
class DaemonLink {
 public:
  explicit DaemonLink(const Work& work);
  DaemonLink(const DaemonLink&) = delete;
  ~DaemonLink();

  /// Begins anew. A wait tells how it went.
  void connect(const std::string& address);
  void close() noexcept;

  /// Gives up the context, too. A wake that comes later does nothing.
  void end() noexcept;

  /// For a forked process. Nothing else of its parent's link may be used there.
  void close_copy() const noexcept;

  /// Copies the record. A wait tells how it went, unless a failure is returned (zelkret).
  uint32_t send(const DaemonRecord& record);

  struct Event {
    enum Type {
      kNothing,  ///< the time has passed, or somebody woke the thread
      kConnected,
      kSent,
      kReceived,
      kRefused,  ///< there is no connection
      kLost,     ///< there is none any more
    };

    Type type = kNothing;
    uint32_t code = 0;      ///< zelkret; not of kReceived
    DaemonRecord sent{};    ///< kSent
    std::string message{};  ///< kReceived
  };
  Event wait(Deadline deadline);

  /// Whether the daemon has long been reading nothing.
  bool is_stuck() const { return sending_.size() >= kMostUnread; }

  std::string text() const;  ///< how traces call the connection

  /// Ends a wait, or else the next one.
  void wake() const;

 private:
  static constexpr size_t kMostUnread = 256;  ///< records

  Event connected(uint32_t code);
  Event sent(const void* record, uint32_t code);
  Event received(const zelkreqinfo& record);

  const Work& work_;
  uint64_t context_ = 0, endpoint_ = 0;
  std::atomic<uint64_t> container_ = 0;
  bool is_connected_ = false;  ///< and the daemon may be believed
  std::list<DaemonRecord> sending_;
};

}  // namespace qvx::zelk::ha

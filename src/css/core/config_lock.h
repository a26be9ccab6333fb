#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>

#include "css/core/lock_structure.h"
#include "platform/clock.h"
#include "qvx/clssgs.h"

namespace qvx::css {

/// The process's membership in the group in which the configuration lock lives; it leaves with the object.
/// Calls throw Failure.
class LockGroup {
 public:
  struct Report {
    /// Events of a group.
    enum Kind : uint32_t {
      nothing_new = CLSSGS_NOTHING,
      members_changed = CLSSGS_MEMBERS_CHANGED,
      for_members = 18
    };

    uint32_t kind;
    uint32_t incarnation;
    MemberMap members;
  };

  virtual ~LockGroup() = default;

  virtual uint32_t member() const = 0;  ///< less than kMostMembers

  /// Tells the group from all others, and from earlier ones of its name. Membership is not filled in.
  virtual GroupState identity() = 0;

  /// What has come first of what was not yet reported, or else what comes until the deadline; when nothing
  /// does, the present membership.
  virtual Report status(Deadline deadline) = 0;

  /// Takes the right to change the group's data, which one member at a time has. Says no when it's another.
  virtual bool take_turn() = 0;
  virtual void end_turn() = 0;

  /// The group's private data. A new group has none.
  virtual std::string read() = 0;
  virtual void write(std::string_view data) = 0;
};

/// What the lock needs of the cluster. Calls throw Failure.
class LockCluster {
 public:
  virtual ~LockCluster() = default;

  virtual std::unique_ptr<LockGroup> join() = 0;

  /// Lets the daemon put a configuration into force; `limit` in milliseconds, 0xffffffff for none.
  virtual void push(const ConfigBlock& block, uint32_t limit) = 0;
};

/// A context's hold on the cluster-wide configuration lock. The daemon knows no such lock: clients keep it in
/// the data of a group that they join for it, and whoever comes next puts right what dead members left there.
class ConfigLock {
 public:
  static constexpr uint32_t kTry = 1, kExclusive = 2, kShared = 4;

  // As clsssConfigLock, clsssConfigUnlock and clsssConfigPush. Calls work one after the other, but who only
  // tries for the lock waits a second at most, and who needs it and doesn't have it is refused at once.
  uint32_t lock(LockCluster& cluster, uint32_t flags);
  uint32_t unlock(LockCluster& cluster, uint32_t flags);
  uint32_t push(LockCluster& cluster, const ConfigBlock* block, uint32_t limit, uint32_t flags);

 private:
  class Work;

  uint32_t lock_again(uint32_t flags);
  uint32_t push_as_holder(LockCluster& cluster, const ConfigBlock* block, uint32_t limit, uint32_t flags);

  std::mutex mutex_;
  std::condition_variable changed_;  ///< one of the following
  bool is_busy_ = false;             ///< a call works with the group
  uint32_t holds_ = 0;               ///< how often the context has the lock; more than once only when shared
  bool is_shared_ = false;
  std::unique_ptr<LockGroup> group_;  ///< from the attempt to take the lock until it has been given back
};

}  // namespace qvx::css

#include "css/core/config_lock.h"

#include <ctime>
#include <optional>

#include "css/daemon/calls.h"
#include "css/daemon/connection.h"
#include "css/daemon/time_limit.h"

namespace qvx::css {
namespace {

void trace_structure(const LockStructure& lock, const char* token) {  // clsssConfigLockTrace
  const auto entry = [&](int member) { return int(lock.entries[member]); };
  CSS_TRACE(3, "clsssConfigLockTrace: === %s ===", token);
  CSS_TRACE(3, "clsssConfigLockTrace: lock(%p), version(%d), size(%d)", static_cast<const void*>(&lock),
            lock.version, lock.size);
  CSS_TRACE(3, "clsssConfigLockTrace: offsets(%d), activever(%d)", lock.header_size, int(lock.release));
  CSS_TRACE(3, "clsssConfigLockTrace: id(%d), instantiation(%d), incarn(%d)", int(lock.id),
            int(lock.instantiation), int(lock.incarnation));
  CSS_TRACE(3, "clsssConfigLockTrace: mapoff(%d), configoff(%d), mapsize(%d)", lock.table_offset,
            lock.push_offset, lock.entry_count);
  CSS_TRACE(3, "clsssConfigLockTrace: state(%d), holders(%d), waiters(%d)", int(lock.state), lock.holders,
            lock.waiters);
  CSS_TRACE(3, "clsssConfigLockTrace: committimestamp(%d), commitstate(%d)", int(lock.push_time),
            lock.is_pushing);
  CSS_TRACE(3, "clsssConfigLockTrace: === Map (of first 7 entries) ===");
  CSS_TRACE(3, "clsssConfigLockTrace: %3.3d %3.3d %3.3d %3.3d %3.3d %3.3d %3.3d", entry(0), entry(1),
            entry(2), entry(3), entry(4), entry(5), entry(6));
}

/// Brings the structure up to the group's present membership.
void clsssConfigLockRecover(LockCluster& cluster, LockStructure& lock, const GroupState& group) {
  const bool is_new_group = lock.instantiation != group.instantiation;
  const bool has_lost_members = is_new_group || lock.incarnation != group.incarnation;
  if (lock.is_pushing && has_lost_members) {
    const ConfigBlock block = read_config_block({lock.push, sizeof lock.push});
    const uint32_t code = code_of([&] { cluster.push(block, 0xffffffff); });
    CSS_TRACE(0, "clsssConfigLockRecover: pushed old configuration attempt to server, rc(%d)", int(code));
  }
  lock.is_pushing = 0;  // or its sender lives, and could not take the mark away when it had failed
  if (is_new_group) {
    const uint16_t entry_count = lock.entry_count;
    lock = LockStructure(group);
    lock.entry_count = entry_count;
  }
  const auto contradiction = lock.drop_absent(group);
  if (!contradiction) return;
  CSS_FAIL(CLSSRET_FAILURE,
           "clsssConfigLockRecover: inconsistent lock state expecting %s locked state, state(%d)",
           *contradiction == Hold::shared ? "shared" : "exclusive", int(lock.state));
}

/// How long somebody who only tries for the lock awaits his turn, and other calls on his context. Turns take
/// milliseconds, unless the member that has one is stopped.
constexpr std::chrono::seconds kTryTime(1);

/// One call's way to the structure.
class Visit {
 public:
  enum Patience { waits, tries };

  Visit(LockCluster& cluster, LockGroup& group, const char* caller, const GroupState& group_state,
        bool may_create = false, Patience patience = waits)
      : cluster_(cluster),
        group_(group),
        caller_(caller),
        may_create_(may_create),
        patience_(patience),
        state_(group_state) {}

  /// Waits for the member's turn, lets `change` work on the structure and writes that back. From the second
  /// time on it first waits for a change of the membership: who gives the lock back leaves the group. Who
  /// only tries may get no turn; then `change` isn't called.
  template <class Change>
  void with_structure(const Change& change) {
    std::optional<LockStructure> found = read();
    if (!found) return;
    LockStructure& lock = *found;
    change(lock);
    must(code_of_vital([&] { group_.write(lock.bytes()); }));
    end_turn();
    is_queued_ = true;
  }

  bool has_turn() const { return has_turn_; }
  /// What a silent daemon hasn't answered when the time is up it still does later, in the order in which it
  /// was asked: then the turn has ended, too.
  void end_turn() {
    const uint32_t code = code_of_vital([&] { group_.end_turn(); });
    if (code == CLSSRET_SUCCESS || code == CLSSRET_NOMSG) has_turn_ = false;
    must(code);
  }

 private:
  std::optional<LockStructure> read() {
    const Deadline limit =
        patience_ == tries ? std::min(TimeLimit::current(), Deadline::after(kTryTime)) : TimeLimit::current();
    for (;;) {
      read_membership(limit);
      if (!has_turn_) take_turn();
      if (has_turn_) {
        LockStructure lock = fetch();
        const bool is_ahead_of_report =
            lock.instantiation == state_.instantiation && lock.incarnation > state_.incarnation;
        if (!is_ahead_of_report) {
          clsssConfigLockRecover(cluster_, lock, state_);
          return lock;
        }
      }
      TimeLimit::check();
      if (patience_ == tries && limit.passed()) return std::nullopt;
    }
  }

  void take_turn() {
    const uint32_t code = code_of([&] { has_turn_ = group_.take_turn(); });
    if (code == CLSSRET_NOMSG) code_of([&] { end_turn(); });  // the daemon may still give it
    must(code);
  }

  void read_membership(Deadline limit) {
    using Report = LockGroup::Report;
    for (;;) {
      const Report report = group_.status(is_up_to_date_ ? limit : Deadline::after({}));
      if (report.kind == Report::for_members && report.members.has(group_.member())) continue;
      if (report.kind == Report::nothing_new) is_up_to_date_ = true;
      if (report.kind == Report::nothing_new || report.kind == Report::members_changed) {
        state_.incarnation = report.incarnation;
        state_.members = report.members;
      }
      if (report.kind == Report::members_changed) is_queued_ = false;
      if (is_up_to_date_ && !is_queued_) return;
      TimeLimit::check();
    }
  }

  static LockStructure parse(std::string_view data) try {
    return read_lock_structure(data);
  } catch (const WireError&) {
    throw Failure(CLSSRET_FAILURE);
  }

  LockStructure fetch() const {
    const std::string data = group_.read();
    if (data.empty() && may_create_) return LockStructure(state_);
    if (data.empty()) {
      CSS_FAIL(CLSSRET_FAILURE,
               "%s: Unexpected failure - Internal config lock structure empty even though lock should be in "
               "granted state",
               caller_);
    }
    const LockStructure lock = parse(data);
    if (lock.version > LockStructure::kVersion) {
      CSS_FAIL(CLSSRET_NOTSUPPORTED, "%s: Unknown internal lock structure version(%d), expecting(<= %d)",
               caller_, lock.version, LockStructure::kVersion);
    }
    if (lock.id != state_.id || lock.instantiation > state_.instantiation) {
      CSS_FAIL(CLSSRET_FAILURE,
               "%s: Unknown internal lock structure ID(%d), expecting(%d), GIN(%d), expecting(<= %d)",
               caller_, int(lock.id), int(state_.id), int(lock.instantiation), int(state_.instantiation));
    }
    if (group_.member() >= lock.entry_count) throw Failure(CLSSRET_FAILURE);
    return lock;
  }

  LockCluster& cluster_;
  LockGroup& group_;
  const char* const caller_;
  const bool may_create_;
  const Patience patience_;
  GroupState state_;
  bool is_up_to_date_ = false;  ///< all that had happened before this call has been reported
  bool is_queued_ = false;      ///< only a member that leaves can make a difference
  bool has_turn_ = false;
};

/// The group's id and number, without which nobody can tell whose structure it is.
GroupState identity_of(LockGroup& group, const char* caller) {
  GroupState state;
  const uint32_t code = code_of([&] { state = group.identity(); });
  if (code == CLSSRET_SUCCESS) return state;
  CSS_FAIL(code, "%s: cannot obtain group ID and instantiation information, rc(%d)", caller, int(code));
}

void trace_refusal(uint32_t code, bool is_failure, bool has_lock, uint32_t flags, uint32_t attempts) {
  CSS_TRACE(
      0,
      "clsssConfigLock: Config lock not obtained, rc(%d), error(%d), haslock(%d), trylock(%d), trycount(%d)",
      int(code), is_failure, has_lock, flags & ConfigLock::kTry ? 1 : 0, int(attempts));
}

}  // namespace

/// The right to work with the group, which one call at a time has.
class ConfigLock::Work {
 public:
  /// `guard` has the mutex, and gives it back.
  Work(ConfigLock& lock, std::unique_lock<std::mutex>& guard) : lock_(lock) {
    lock.is_busy_ = true;
    guard.unlock();
  }
  Work(const Work&) = delete;
  ~Work() {
    {
      const std::lock_guard guard(lock_.mutex_);
      lock_.is_busy_ = false;
      if (!lock_.group_) lock_.holds_ = 0;
    }
    lock_.changed_.notify_all();
  }

 private:
  ConfigLock& lock_;
};

uint32_t ConfigLock::lock(LockCluster& cluster, uint32_t flags) {
  const bool is_try = flags & kTry;
  const Patience patience(is_try);
  const Deadline end_of_others = is_try ? Deadline::after(kTryTime) : TimeLimit::current();
  std::unique_lock guard(mutex_);
  const auto is_decided = [&] { return holds_ > 0 || (!is_busy_ && !group_); };
  if (!changed_.wait_until(guard, end_of_others.time(), is_decided)) {
    const uint32_t code = is_try ? CLSSRET_FAILURE : CLSSRET_NOMSG;
    trace_refusal(code, false, false, flags, 0);
    return code;
  }
  if (holds_ > 0) return lock_again(flags);

  const Work work(*this, guard);
  bool is_granted = false;
  uint32_t attempts = 0;
  const uint32_t failure = code_of([&] {
    group_ = cluster.join();
    const GroupState identity = identity_of(*group_, "clsssConfigLock");
    if (!(flags & (kShared | kExclusive)))
      CSS_FAIL(CLSSRET_BADARG, "clsssConfigLock: invalid flag option specified, flag(0x%x)", flags);
    const Hold wanted = flags & kShared ? Hold::shared : Hold::exclusive;
    const uint32_t member = group_->member();
    Visit visit(cluster, *group_, "clsssConfigLock", identity, true, is_try ? Visit::tries : Visit::waits);
    do {
      visit.with_structure([&](LockStructure& lock) {
        if (attempts++ == 0) lock.forget(member);
        is_granted = lock.request(member, wanted, !is_try);
        if (is_granted) trace_structure(lock, "clsssConfigLock");
      });
    } while (!is_granted && !is_try);
  });
  if (failure == CLSSRET_SUCCESS && is_granted) {
    guard.lock();
    holds_ = 1;
    is_shared_ = flags & kShared;
    guard.unlock();
    return CLSSRET_SUCCESS;
  }
  const uint32_t code = failure ? failure : uint32_t(CLSSRET_FAILURE);
  trace_refusal(code, failure, is_granted, flags, attempts);
  group_.reset();
  return code;
}

/// For a context that has the lock already. Shared holds are counted; nothing else can be had twice.
uint32_t ConfigLock::lock_again(uint32_t flags) {
  if (is_shared_ && flags & kShared) {
    CSS_TRACE(0, "clsssConfigLock: shared mode reentrant granted, count(%d)", int(holds_));
    ++holds_;
    return CLSSRET_SUCCESS;
  }
  CSS_TRACE(0,
            "clsssConfigLock: internal handle found, only one lock operation is allowed per client context");
  trace_refusal(CLSSRET_FAILURE, true, false, flags, 0);
  return CLSSRET_FAILURE;
}

uint32_t ConfigLock::unlock(LockCluster& cluster, uint32_t flags) {
  std::unique_lock guard(mutex_);
  if (holds_ == 0) {
    CSS_TRACE(
        0,
        "clsssConfigUnlock: no internal handle found, cannot unlock without first obtaining the config lock");
    return CLSSRET_FAILURE;
  }
  if (--holds_ > 0) return CLSSRET_SUCCESS;
  changed_.wait(guard, [&] { return !is_busy_; });    // until another thread has pushed
  if (!group_ || holds_ > 0) return CLSSRET_FAILURE;  // and has lost the lock, which may have been taken anew

  const Work work(*this, guard);
  const uint32_t code = code_of([&] {
    const GroupState identity = identity_of(*group_, "clsssConfigUnLock");
    if (flags != 0)
      CSS_FAIL(CLSSRET_BADARG, "clsssConfigUnlock: invalid flag option specified, flag(0x%x)", flags);
    Visit visit(cluster, *group_, "clsssConfigUnlock", identity);
    visit.with_structure([&](LockStructure& lock) {
      lock.release_from(group_->member());
      trace_structure(lock, "clsssConfigUnlock");
    });
  });
  group_.reset();  // from here on the others see that the lock is free, whatever came of the above
  return code;
}

uint32_t ConfigLock::push(LockCluster& cluster, const ConfigBlock* block, uint32_t limit, uint32_t flags) {
  const TimeLimit time(deadline_after(limit));
  uint32_t code = code_of([&] {
    std::unique_lock guard(mutex_);
    const auto is_decided = [&] { return !is_busy_ || holds_ == 0; };
    if (!changed_.wait_until(guard, TimeLimit::current().time(), is_decided)) throw Failure(CLSSRET_NOMSG);
    if (holds_ == 0) {
      CSS_FAIL(
          CLSSRET_FAILURE,
          "clsssConfigPush: no internal handle found, cannot push without first obtaining the config lock");
    }
    const Work work(*this, guard);
    return push_as_holder(cluster, block, limit, flags);
  });
  if (code == CLSSRET_NOMSG) code = CLSSRET_24;  // the time was up
  if (code != CLSSRET_SUCCESS)
    CSS_TRACE(0, "clsssConfigPush: Config push did not succeed, rc(%d), error(%d)", int(code), 1);
  return code;
}

uint32_t ConfigLock::push_as_holder(LockCluster& cluster, const ConfigBlock* block, uint32_t limit,
                                    uint32_t flags) {
  const GroupState identity = identity_of(*group_, "clsssConfigPush");
  if (!block) CSS_FAIL(CLSSRET_BADARG, "clsssConfigPush: NULL config input block, cfg(%p)", nullptr);
  if (flags != 0)
    CSS_FAIL(CLSSRET_BADARG, "clsssConfigPush: Invalid flag option specified, flags(0x%x)", flags);
  if (!block->is_sound()) throw Failure(CLSSRET_BADARG);

  Visit visit(cluster, *group_, "clsssConfigPush", identity);
  std::optional<uint32_t> pushed;
  const uint32_t failure = code_of([&] {
    visit.with_structure([&](LockStructure& lock) {
      lock.begin_push(*block, uint32_t(std::time(nullptr)));
      pushed = code_of([&] {
        group_->write(lock.bytes());
        cluster.push(*block, limit);
      });
      // Whoever repairs the structure would send again what stays marked, with rights of his own.
      lock.is_pushing = 0;
      if (pushed == CLSSRET_SUCCESS) trace_structure(lock, "clsssConfigPush");
    });
  });
  if (visit.has_turn()) {
    const uint32_t stuck = code_of([&] { visit.end_turn(); });
    if (visit.has_turn()) {
      CSS_TRACE(0, "clsssConfigPush: Failed to unlock group lock, rc(%d)", int(stuck));
      group_.reset();
    }
  }
  const bool is_in_force = pushed == CLSSRET_SUCCESS;
  const uint32_t code = pushed && !is_in_force ? *pushed : failure;
  return is_in_force && code == CLSSRET_NOMSG ? uint32_t(CLSSRET_SUCCESS) : code;
}

}  // namespace qvx::css

/*
 * Keeps what a process knows of a group it has joined and follows the group's events.
 * `DaemonGroup::join` fills the status and the member maps from the reply; later `next` or
 * `receive` fetch messages, and `apply` works them into that state under `mutex_`. `kill` and
 * `unlock` leave marks there that `apply` clears or compares. Leaving ends the memberships that
 * share this one before the group itself.
 */
#include "css/groups/group.h"

#include <algorithm>
#include <cstring>

#include "css/core/context.h"
#include "css/daemon/ask.h"
#include "css/daemon/calls.h"
#include "css/groups/group_requests.h"

namespace qvx::css {
namespace {

/// Events that qvx/clssgs.h has no name for. Maps have the numbers of MemberMaps.
enum : uint32_t {
  kMap2Changed = 4,
  kMap3Changed = 5,
  kMap4Changed = 6,
  kMap5Changed = 7,
  kKillDoneToo = 11,
  kMap6Changed = 15,
  kMap7Changed = 16,
};

/// Events that change nothing here. The configuration lock looks at 18 (LockGroup::Report).
constexpr uint32_t kPassedOn[] = {2, 3, 8, 9, 17, 18};

/// What the daemon says of a group's members, as far as the group goes.
MemberMap map_at(const Reply& message, uint64_t offset, size_t size) {
  MemberMap map;
  std::memcpy(map.bits.data(), message.bytes(offset, size).data(), size);
  return map;
}

/// Which of our maps an event replaces; 0 is none.
uint32_t changed_map(uint32_t event) {
  constexpr uint32_t kEvents[MemberMaps::kMost] = {
      CLSSGS_MEMBERS_CHANGED, kMap2Changed, kMap3Changed, kMap4Changed,
      kMap5Changed,           kMap6Changed, kMap7Changed};
  // A map's number is its event's place in this list plus one, so the order counts: event 15
  // stands at index 5 and replaces map 6.
  const auto* const found = std::ranges::find(kEvents, event);
  return found == std::end(kEvents) ? 0 : uint32_t(found - kEvents) + 1;
}

void keep_only(MemberMap& map, const MemberMap& members) {
  for (size_t i = 0; i < map.bits.size(); ++i) map.bits[i] &= members.bits[i];
}

}  // namespace

void Group::post() {
  // Set before the wake, so that the thread that wakes finds it.
  is_posted_ = true;
  if (!is_vendors()) connection().wake();
}

clssgsstatus Group::status() const {
  const std::lock_guard lock(mutex_);
  return status_;
}

// `type` must be 1 to 7: the maps are numbered from 1, and the index is not checked here.
MemberMap Group::map(uint32_t type) const {
  const std::lock_guard lock(mutex_);
  return maps_[type];
}

void Group::add(std::shared_ptr<Membership> share) {
  const std::lock_guard lock(shares_mutex_);
  // Tested under the mutex under which `end_shares` clears it, so no share can join after the list
  // has been found empty.
  if (!takes_shares_) throw Failure(CLSSRET_BADARG);
  shares_.push_back(std::move(share));
}

void Group::remove(const Membership& share) {
  const std::lock_guard lock(shares_mutex_);
  std::erase_if(shares_, [&](const auto& listed) { return listed.get() == &share; });
}

bool Group::takes_shares() const {
  const std::lock_guard lock(shares_mutex_);
  return takes_shares_;
}

void Group::end_shares() noexcept {
  for (;;) {
    std::shared_ptr<Membership> share;
    {
      const std::lock_guard lock(shares_mutex_);
      takes_shares_ = false;
      if (shares_.empty()) return;
      // A copy is held and the mutex released before the share ends, as `remove` takes that mutex
      // itself. Two threads that leave at once may pick the same share, so `Membership::end` has
      // to bear a second call.
      share = shares_.front();
    }
    share->end();
    remove(*share);  // not before: another thread may be leaving the group, too
  }
}

void Group::end() noexcept {
  CSS_TRACE(2, "clsssterm: terminating (%p) group %s, member %d", static_cast<void*>(this), name.c_str(),
            int(member));
  slosError error{};
  exit(0, error);
  HandleTable<clssgsgrp, Group>::only().remove(handle);
}

void DaemonGroup::join(uint32_t flags, std::string_view private_data, std::string_view public_data) {
  const Reply reply = clssgsGroupJoin(*this, flags, private_data, public_data);
  if (member >= kMostMembers) throw Failure(CLSSRET_COMM);  // maps have no place for it
  is_killable_ = flags & kKillable;
  const std::lock_guard lock(mutex_);
  status_ = at_join;
  maps_[1] = map_at(reply, kJoinedMap1, map_size());
  if (flags & kNodeGroup) {
    maps_[4] = maps_[5] = maps_[1];
  } else {
    maps_[2] = map_at(reply, kJoinedMap2, map_size());
    maps_[3] = map_at(reply, kJoinedMap3, map_size());
  }
}

uint32_t DaemonGroup::exit(uint32_t flags, slosError&) noexcept {
  end_shares();
  return leave(flags);
}

GroupEvent DaemonGroup::next(Deadline deadline, slosError&) {
  const auto trace_known = [&](const clssgsstatus& status) {
    CSS_TRACE(3, "clssgsGroupGetStatus: grkh %s master %d, incarn %d, count %d\n", name.c_str(),
              int(status.master), int(status.incarnation), int(status.members));
  };
  trace_known(status());
  for (;;) {
    const auto event = receive(deadline);
    if (event && !event->is_stale) return *event;
    // A stale event is dropped and the wait goes on with the same deadline. No event, or a stale
    // one past the deadline, ends in the known status with the type CLSSGS_NOTHING.
    if (event && !deadline.passed()) continue;
    const GroupEvent known{.status = status(), .map = map(MemberMaps::kMembers)};
    trace_known(known.status);
    return known;
  }
}

std::optional<GroupEvent> DaemonGroup::receive(Deadline deadline) {
  const auto message = clssgsGroupGetStatus(*this, deadline);
  return message ? std::optional(take(*message)) : std::nullopt;
}

GroupEvent DaemonGroup::take(const Reply& message) {
  const GroupEvent event = apply(message);
  CSS_TRACE(2, "clssgsProcessGrkhEvent: event %d, mc %d, mm %d, inc %d\n", int(event.type),
            int(event.status.members), int(event.status.master), int(event.status.incarnation));
  return event;
}

GroupEvent DaemonGroup::apply(const Reply& message) {
  constexpr uint32_t kLockGranted = 0xffffffff;
  GroupEvent event{
      .type = message.u32(kEventType),
      .status = {message.u32(kEventIncarnation), message.u32(kEventMembers), message.u32(kEventMaster)},
      .map = {}};
  const uint32_t changed = changed_map(event.type);
  // Events that replace a map must carry one; for others the length of the message decides. A
  // group of 100 has maps of 13 bytes, so kEventMap + 13 are needed. The `map` call locks `mutex_`
  // itself and therefore stands before the lock below.
  const bool has_map = changed != 0 || message.all().size() >= kEventMap + map_size();
  event.map = has_map ? map_at(message, kEventMap, map_size()) : map(MemberMaps::kMembers);
  const std::lock_guard lock(mutex_);
  if (changed != 0) maps_[changed] = event.map;
  switch (event.type) {
    case CLSSGS_MEMBERS_CHANGED:
      status_ = event.status;
      // Maps 6 and 7 start again as the new members, while 2 and 3 only lose those who are gone:
      // bits 0111 with members 1101 leave 0101.
      maps_[6] = maps_[7] = event.map;
      keep_only(maps_[2], event.map);
      keep_only(maps_[3], event.map);
      break;
    case kMap2Changed:
    case kMap3Changed:
      status_.incarnation = event.status.incarnation;
      break;
    case CLSSGS_KILL_DONE:
    case kKillDoneToo:
      is_killing_ = false;
      break;
    case CLSSGS_DATA_CHANGED:
      data_event_ = message.all();
      event.status = status_;  // the message has other things in these places
      event.map = maps_[MemberMaps::kMembers];
      break;
    case CLSSGS_MASTER_CHANGED:
      status_.master = event.status.master;
      break;
    case CLSSGS_LOCK_CHANGED: {
      // The place of the incarnation holds a request number here. After unlocks 5 and 6, an event
      // for 5 is stale and one for 6 counts, as does 0xffffffff at any time.
      const uint32_t request = event.status.incarnation;
      event.is_stale = request != kLockGranted && request != last_unlock_;
      if (event.is_stale) {
        CSS_TRACE(
            2,
            "clssgsProcessGrkhEvent: A recent unlock request id %u is in process, rejecting with seq number "
            "%u",
            last_unlock_, request);
      }
      break;
    }
    default:
      // Map events without a case of their own and those in `kPassedOn` go to the caller as they
      // are. Unknown ones are marked stale, so `next` waits on.
      if (changed != 0 || std::ranges::count(kPassedOn, event.type) > 0) break;
      CSS_TRACE(0, "clssgsProcessGrkhEvent: dropping unexpected event type %d.\n", int(event.type));
      event.is_stale = true;
  }
  return event;
}

std::string DaemonGroup::data_event() const {
  const std::lock_guard lock(mutex_);
  return data_event_;
}

void DaemonGroup::kill(std::string_view map, uint32_t requester, uint32_t flags) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS, 0, "clssgsmbrkill: Success from kill call rc %d\n", Tell::status_first},
      {kInvalidMember, CLSSRET_NOACCESS, 0, "clssgsmbrkill: Requesting member invalid rc %d\n",
       Tell::status_first},
      {kNotFound, CLSSRET_NOTFOUND, 0, "clssgsmbrkill: Invalid member(s) in kill call rc %d\n",
       Tell::status_first},
      {kOtherStatus, CLSSRET_NOTFOUND, 0, "clssgsmbrkill: bad status from kill call rc %d\n",
       Tell::status_first}};
  static constexpr Question kQuestion{kKillMembers, "clssgsmbrkill: RPC failure, rc %d\n", kOutcomes};
  constexpr size_t kSize = 144, kMapAt = 78;

  {
    const std::lock_guard lock(mutex_);
    if (!is_killable_) {
      CSS_FAIL(CLSSRET_NOACCESS,
               "clssgsmbrkill: Registration for group %s was not done as a killable group, i.e. with "
               "CLSSGS_REG_KILLABLE\n",
               name.c_str());
    }
    if (is_killing_) CSS_FAIL(CLSSRET_BUSY, "clssgsmbrkill: Only one kill allowed at a time.\n");
    // Stays set after a successful request until `apply` sees that the kill is done, so events
    // must be taken before another kill can pass. If asking throws, the handler below clears it,
    // or later calls would answer CLSSRET_BUSY.
    is_killing_ = true;
  }
  try {
    CSS_TRACE(2, "clssgsmbrkill: map copy: %d bytes\n", int(map.size()));
    Request request(kQuestion.type);
    // Bits 12 and 13 of the flags go along as a number from 0 to 3: 0x2000 becomes 2.
    request.u16(kSize).u16(0).u32(requester).u32(flags >> 12 & 3).u32(status().incarnation);
    request.u16(1).u16(kMapAt).u16(64).bytes(map).at(kSize);
    ask(connection(), kQuestion, std::move(request));
  } catch (...) {
    const std::lock_guard lock(mutex_);
    is_killing_ = false;
    throw;
  }
}

void DaemonGroup::lock(uint32_t word, bool waits) {
  // The value that `apply` takes for a granted lock; `unlock` never uses it as a number.
  constexpr uint32_t kTake = 0xffffffff;
  clssgsUpdateGroupProperty(*this, GroupProperty::lock, member_value(member, word), kTake, waits);
}

void DaemonGroup::unlock(uint32_t word, bool waits) {
  constexpr uint32_t kHighest = 0xfffffffe, kNobody = 0xffffffff;
  uint32_t number;
  {
    const std::lock_guard lock(mutex_);
    // Numbers run from 1 to 0xfffffffe and then start at 1 again, leaving out 0 and the value for
    // taking. The new one is stored before the request goes out, so that its answer is not found
    // stale.
    number = last_unlock_ = last_unlock_ == kHighest ? 1 : last_unlock_ + 1;
  }
  clssgsUpdateGroupProperty(*this, GroupProperty::lock, member_value(kNobody, word), number, waits);
}

uint32_t leave(Group& group, uint32_t flags, slosError& error) noexcept {
  // Holds what the list gives back until `exit` has answered, since the list may be the last owner
  // of the group.
  const auto kept = group.context->remove(group.context->registrations, static_cast<Registration&>(group));
  return group.exit(flags, error);
}

uint32_t leave(Group& group) noexcept {
  slosError error{};
  return leave(group, 0, error);
}

}  // namespace qvx::css

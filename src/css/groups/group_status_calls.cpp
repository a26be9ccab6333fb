/*
 * Answers status questions about groups and wakes a thread that waits for one. A status call on a
 * group handle waits for the next event, either inside the group's connection or by looking,
 * pausing and looking again, and copies event, status and member map out when that went well. A
 * query by name needs a context rather than a group handle, and goes to the cluster manager or to
 * the daemon depending on the connection and the flags. A post on the same handle ends a wait
 * early; the status call takes the post away again when it returns from waiting.
 */
#include <cstring>

#include "css/core/context.h"
#include "css/daemon/ask.h"
#include "css/daemon/calls.h"
#include "css/groups/group.h"
#include "platform/text.h"
#include "qvx/skgxn.h"

using namespace qvx;
using namespace qvx::css;

namespace {

/// How a caller wants to wait for the next event, in units of 10 milliseconds.
struct Waiting {
  static constexpr uint64_t kUnit = 10;

  uint32_t limit;
  void (*sleep)(void* context, uint32_t milliseconds);
  void* sleep_context;
  uint32_t interval;

  bool blocks() const { return limit == CLSSGS_NO_LIMIT && interval == 0; }
  // The unit is 64 bits wide, so the product can't wrap: a limit of 500,000,000 becomes
  // 5,000,000,000 ms.
  Deadline deadline() const {
    return limit == CLSSGS_NO_LIMIT ? Deadline::never()
                                    : Deadline::after(std::chrono::milliseconds(limit * kUnit));
  }

  /// Lets the time pass until the next look.
  void pause(Deadline deadline) const {
    // Without an interval the next look comes after 100 ms; an interval of 50 makes it 500 ms.
    // With just 120 ms left until the deadline, both numbers are cut to what is left, so the pause
    // is 100 or 120 ms.
    const uint64_t usual = interval != 0 ? interval * kUnit : 100;
    // A negative timeout would turn into a huge number in the cast, hence the lower bound of 0.
    // For an endless deadline the bound is UINT32_MAX, which keeps the sum that is slept within 32
    // bits.
    const uint64_t left = deadline.is_never() ? UINT32_MAX : uint64_t(std::max(deadline.poll_timeout(), 0));
    const auto time = uint32_t(std::min(usual, left));
    sleep ? sleep(sleep_context, time) : surroundings.sleep(time);
  }
};

// Returns an event of type CLSSGS_NOTHING when the deadline passes or a post arrives first.
// Failures of the group come out as exceptions, and the caller turns them into codes.
GroupEvent wait_for_event(Group& group, const Waiting& waiting, slosError& error) {
  constexpr std::string_view kInternal = "#CSS_CLS";
  // Local groups whose name starts with this prefix must come with a limit or an interval; a wait
  // without either is refused before anything is read.
  if (!group.is_vendors() && group.is_local && waiting.blocks() && group.name.starts_with(kInternal))
    CSS_FAIL(CLSSRET_BADARG, "clssgsGroupGetStatus: omon groups may not use blocking flag");

  // The caller's own waits have a reason, and the cluster manager wakes nobody. Otherwise the connection
  // waits.
  const Deadline deadline = waiting.deadline();
  const bool looks_again = group.is_vendors() || (waiting.sleep && !waiting.blocks());
  for (;;) {
    // When this thread does its own pausing, the group is asked with a deadline that is already
    // due, so the time is spent in pause() and the caller's sleep function gets its turn.
    const GroupEvent event = group.next(looks_again ? Deadline::after({}) : deadline, error);
    if (event.type != CLSSGS_NOTHING || deadline.passed()) return event;
    if (looks_again) waiting.pause(deadline);
    // Checked after the pause, since a post may have come during it. If neither a post nor the
    // deadline explains the empty event, the loop looks again.
    if (group.is_posted() || deadline.passed()) return event;
  }
}

// Both the outer and the inner pointer may be null when the caller wants no map. The buffer must
// hold size bytes, because its own size isn't known here.
void copy_map(const MemberMap& map, size_t size, uint8_t* const* out) {
  if (out && *out) std::memcpy(*out, map.bits.data(), size);
}

/// What the cluster manager knows of a group.
uint32_t list_vendors(slosError* error, Vendor& vendor, const char* name, uint8_t* const* map,
                      clssgsstatus& status) {
  constexpr size_t kLongestName = 17;
  if (std::strlen(name) > kLongestName) throw Failure(CLSSRET_NAMELEN);
  const uint32_t limit = std::min(vendor.member_limit, kMostMembers);
  MemberMap members;
  int result;
  {
    // The mutex is held for the call into the cluster manager alone. The block also ends the life
    // of room before members is read below.
    const VendorMap room(vendor, members);
    const std::lock_guard lock(vendor.mutex);
    result = skgxnqgrp(error, vendor.context(), name, room.place(), nullptr, nullptr);
  }
  // The size is rounded up to whole bytes: a limit of 100 members copies 13. Map and status are
  // filled before the result is judged, so they can carry data even beside CLSSRET_VENDOR.
  copy_map(members, (limit + 7) / 8, map);
  status = {0, members.count(limit), 0};
  // The lowest member number counts as the master: members 3 and 5 give a count of 2 and master 3.
  // An empty map leaves the master at 0.
  if (status.members > 0) status.master = members.lowest(limit);
  return result == 1 ? CLSSRET_SUCCESS : CLSSRET_VENDOR;
}

/// What the daemon knows of it.
void clssgsGroupGetList(const Global& global, const std::string& name, bool is_local, uint8_t* const* map,
                        clssgsstatus& status) {
  static constexpr Outcome kOutcomes[] = {
      {kNegativeStatus, CLSSRET_NOGROUP, 0,
       "clssgsGroupGetList: %s group %s failure status from server(%d)\n", Tell::status_last},
      {kOtherStatus, CLSSRET_SUCCESS}};
  static constexpr char kNoAnswer[] = "clssgsGroupGetList: %s group %s RPC failed status %d respmsgsz 0\n";
  static constexpr Question kGroup{kListMembers, kNoAnswer, kOutcomes},
      kNodeGroup{kListNodeGroup, kNoAnswer, kOutcomes};
  constexpr size_t kNameAt = 88, kLongestName = 255;

  if (name.size() > kLongestName) throw Failure(CLSSRET_NAMELEN);
  if (!global.is_connected()) throw Failure(CLSSRET_BADARG);
  CSS_TRACE(3, "clssgsGroupGetList: querying group(%s) flags(%d)\n", name.c_str(), int(is_local));
  // The node group has a question type of its own; the layout of the request is the same for both.
  const Question& question = name == global.node_group ? kNodeGroup : kGroup;
  Request request(question.type);
  // The length counts a zero byte after the name, so a name of 5 letters is announced with 6.
  request.at(68).u16(is_local ? 3 : 1).u16(kNameAt).u16(2).u16(64).u16(kNameAt).size(name.size() + 1);
  request.at(kNameAt).text(name);
  const Reply reply =
      ask(global.daemon(), question, std::move(request), {is_local ? "local" : "global", name});

  const std::string_view answered = reply.bytes(reply.u16(76), reply.u16(78));
  // The comparison takes in the zero byte behind the wanted name, so a longer name with the same
  // beginning fails: for "ab" the answer "abc" differs in its third byte.
  const size_t compared = std::min(answered.size(), name.size() + 1);
  if (answered.substr(0, compared) != std::string_view(name.c_str(), compared)) {
    CSS_FAIL(CLSSRET_NOGROUP, "clssgsGroupGetList: bad response from server(%s!=%s)\n",
             std::string(answered).c_str(), name.c_str());
  }
  const std::string_view members = reply.bytes(reply.u16(80), kMostMembers / 8);
  // The caller's map must have room for kMostMembers bits here, whatever the size of the group.
  if (map && *map) std::memcpy(*map, members.data(), members.size());
  status = {reply.u32(56), reply.u32(60), reply.u32(64)};
}

}  // namespace

uint32_t clssgsgrpstat(slosError* error, uint32_t* event, clssgsgrp* handle, uint8_t* const* map,
                       uint32_t limit, void (*sleep)(void* context, uint32_t milliseconds),
                       void* sleep_context, uint32_t interval, clssgsstatus* status) {
  // Stands in for the error record when the caller passes none, so the code below can write
  // without asking.
  slosError unwanted;
  if (!error) error = &unwanted;
  *error = {};
  // The results are reset before the handle is looked up, so a caller with a bad handle doesn't
  // read old values.
  if (event) *event = CLSSGS_NOTHING;
  if (status) *status = {};
  return on<Group>(handle, [&](Group& group) -> uint32_t {
    if (!event || !status) return CLSSRET_BADARG;
    GroupEvent next;
    // The code is caught instead of thrown on, so that the post is taken and the trace written
    // after a failed wait, too.
    const uint32_t code = code_of([&] {
      next = wait_for_event(group, {limit, sleep, sleep_context, interval}, *error);
    });
    const bool was_posted = group.take_post();
    uint32_t first_members;
    std::memcpy(&first_members, next.map.bits.data(), sizeof first_members);
    CSS_TRACE(2, "clssgsgrpstat: rc %d, gev %d, incarn %d, mc %d, mast %d, map 0x%08x, %sposted\n", int(code),
              int(next.type), int(next.status.incarnation), int(next.status.members), int(next.status.master),
              first_members, was_posted ? "" : "not ");
    if (code == CLSSRET_COMM) return CLSSRET_8;  // an event that makes no sense
    // On failure the event stays CLSSGS_NOTHING, the status stays cleared and the caller's map
    // isn't touched.
    if (code != CLSSRET_SUCCESS) return code;
    *event = next.type;
    *status = next.status;
    copy_map(next.map, group.map_size(), map);
    return code;
  });
}

uint32_t clssgspost(clssgsgrp* handle) {
  return on<Group>(handle, [](Group& group) {
    // A post is meant for a thread that is waiting in clssgsgrpstat meanwhile, so it takes a
    // process with several threads.
    if (!group.context->global->is(CLSSS_THREADED))
      CSS_FAIL(CLSSRET_BADARG, "clssgspost: Operation not supported, CSS not initialized as threaded\n");
    group.post();
  });
}

uint32_t clssgsmaster(void*, clssgsgrp* handle, uint32_t* master) {
  return on<Group>(handle, [&](const Group& group) {
    if (!master) throw Failure(CLSSRET_BADARG);
    // Without a known master the caller's variable keeps its old value and no failure is raised.
    if (const auto found = group.master()) *master = *found;
  });
}

uint32_t clssgsqgrp(slosError* error, clsssctx* handle, const char* name, uint8_t* const* map,
                    clssgsstatus* status, uint32_t flags) {
  return on<Context>(handle, [&](const Context& context) {
    if (!name || !status) throw Failure(CLSSRET_BADARG);
    *status = {};
    const Global& global = *context.global;
    Vendor* const vendor = global.vendor();
    slosError unwanted{};
    const uint32_t code = code_of([&]() -> uint32_t {
      // The cluster manager answers when the daemon isn't connected or the flags ask for it. With
      // neither a connection nor a cluster manager the daemon's branch runs and fails with
      // CLSSRET_BADARG.
      if (vendor && (!global.is_connected() || flags & CLSSGS_VENDOR_GROUP))
        return list_vendors(error ? error : &unwanted, *vendor, name, map, *status);
      clssgsGroupGetList(global, name, flags & CLSSGS_LOCAL_GROUP, map, *status);
      return CLSSRET_SUCCESS;
    });
    CSS_TRACE(2, "clssgsqgrp: rc %d, mc %d, map 0x%08x\n", int(code), int(status->members),
              map && *map ? unsigned((*map)[0]) : 0u);
    return code;
  });
}

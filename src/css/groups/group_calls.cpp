/*
 * Serves the exported clssgs calls: checks their arguments and passes them to the group objects
 * behind the handles. A registration picks the daemon or the vendor's cluster manager, is checked
 * against that side's limits, and goes through `enter`, which lists, joins and publishes the group
 * or undoes it all. Later calls find the group by its handle, and those that need the daemon
 * refuse a vendor's group. Inside, failures are thrown, and `code_of` turns them into codes.
 */
#include <cstring>

#include "css/core/context.h"
#include "css/daemon/ask.h"
#include "css/daemon/calls.h"
#include "css/groups/agent_group.h"
#include "css/groups/group.h"
#include "platform/text.h"

using namespace qvx;
using namespace qvx::css;

namespace {

using Groups = HandleTable<clssgsgrp, Group>;

/// What a kind of group takes at most, and the words with which a trace says that something is more.
struct Limits {
  uint32_t name, private_data, public_data;
  const char* verdict;
  const char* public_word;
};
// The limits themselves are still allowed: a vendor's group may have a name of 17 characters,
// while 18 end in CLSSRET_NAMELEN.
constexpr Limits kOfDaemon{255, 600, 600, "big (CSS)", "public"};
constexpr Limits kOfVendor{17, 96, 255, "large (SKG)", "private"};

// What the caller wants, by its own pointers: the views show the caller's memory and hold only
// during the call, and `check` may write through `size`.
struct Wish {
  const char* name;
  uint32_t* member;
  std::string_view private_data, public_data;
  uint32_t* size;
  uint32_t flags;

  bool has(uint32_t flag) const { return flags & flag; }
};

/// The flags of a registration as a join request has them. Most go through unchanged.
uint32_t join_flags(uint32_t flags) {
  constexpr uint32_t kSame = 0xc000ff00;
  constexpr std::pair<uint32_t, uint32_t> kOthers[] = {{CLSSGS_REG_KILLABLE, Registration::kKillable},
                                                       {CLSSGS_REG_LOCAL, Registration::kLocal},
                                                       {0x04000000, 0x00040000},
                                                       {0x10000000, 0x00100000},
                                                       {0x00000020, 0x04000000},
                                                       {0x00000080, 0x08000000},
                                                       {0x00010000, 0x02000000}};
  uint32_t result = flags & kSame;
  for (const auto& [given, sent] : kOthers) {
    // Tests `flags` and not `result`, because 0x04000000 is both a given bit and a sent one: 0x20
    // becomes it, while the caller's own becomes 0x00040000. Bits that are neither in `kSame` nor
    // listed are dropped.
    if (flags & given) result |= sent;
  }
  return result;
}

void check(const Wish& wish, const Limits& limits, uint32_t most) {
  if (std::strlen(wish.name) > limits.name) throw Failure(CLSSRET_NAMELEN);
  const auto check_data = [&](const char* what, std::string_view data, uint32_t limit) {
    if (data.size() <= limit) return;
    CSS_FAIL(CLSSRET_BADARG, "clssgsreg: %s data too %s. %d > %d\n", what, limits.verdict, int(data.size()),
             int(limit));
  };
  check_data("private", wish.private_data, limits.private_data);
  check_data(limits.public_word, wish.public_data, limits.public_data);

  const uint32_t size = *wish.size, member = *wish.member;
  // A size beyond `most` fails, but the caller finds the largest possible one in `size` for
  // another try.
  if (size > most) {
    *wish.size = most;
    throw Failure(CLSSRET_LIMIT);
  }
  if (member == CLSSGS_ANY_MEMBER) return;
  // With a size of 8, member 9 is out of range. A size of 0 means that none was given; the number
  // is then held against `most`, which is written to `size` on failure.
  if (size != 0 && member > size) throw Failure(CLSSRET_RANGE);
  if (member <= most) return;
  if (size == 0) *wish.size = most;
  throw Failure(CLSSRET_RANGE);
}

/// Enters a group into its context, joins it with `join` and gives it a handle.
template <class Joined, class Join>
std::shared_ptr<Group> enter(const std::shared_ptr<Context>& context, const std::shared_ptr<Joined>& group,
                             const Join& join) {
  // Listed before joining, so that a context that ends meanwhile can find the group. The handle is
  // made after the join, so callers get none for a group that has not joined.
  context->add(context->registrations, std::static_pointer_cast<Registration>(group));
  try {
    join(*group);
    group->handle = hand_out<Group>(group);
    if (context->has_ended()) throw Failure(CLSSRET_BADARG);  // perhaps too early to take the group along
    return group;
  } catch (...) {
    // The handle goes first, so that no other call finds the group while it leaves. `leave` also
    // runs when `join` itself threw, so `exit` must bear a group that never joined.
    Groups::only().remove(group->handle);
    leave(*group);
    throw;
  }
}

std::shared_ptr<Group> join_vendors(slosError* error, const std::shared_ptr<Context>& context,
                                    const Wish& wish) {
  const Vendor* const vendor = context->global->vendor();
  if (!vendor) {
    CSS_FAIL(CLSSRET_FAILURE, "clssgsreg: requested skgxn group, but CSS not initialized for skgxn groups\n");
  }
  if (wish.has(CLSSGS_REG_KILLABLE))
    CSS_FAIL(CLSSRET_BADARG, "clssgsreg: requested skgxn group and register as a killable group\n");
  // The cluster manager may allow more members than our maps have places for.
  const uint32_t most = std::min(vendor->member_limit, kMostMembers);
  check(wish, kOfVendor, most);
  // Noted here because the group gets a size either way: without one it is `most`, and `made.join`
  // is told the difference.
  const bool has_size = *wish.size != 0;
  const auto group = std::make_shared<VendorGroup>(context, wish.name, has_size ? *wish.size : most);
  group->member = *wish.member;
  return enter(context, group, [&](VendorGroup& made) {
    made.join(error, wish.has(CLSSGS_REG_SILENT), has_size, wish.private_data, wish.public_data);
  });
}

std::shared_ptr<Group> join_daemons(const std::shared_ptr<Context>& context, const Wish& wish) {
  if (wish.has(CLSSGS_REG_KILLABLE) && wish.has(CLSSGS_REG_SILENT))
    CSS_FAIL(CLSSRET_BADARG, "clssgsreg: requested no notification for a killable group\n");
  check(wish, kOfDaemon, kMostMembers);
  const auto group =
      std::make_shared<DaemonGroup>(context, wish.name, *wish.size != 0 ? *wish.size : kMostMembers);
  group->member = *wish.member;
  return enter(context, group, [&](DaemonGroup& made) {
    made.join(join_flags(wish.flags), wish.private_data, wish.public_data);
  });
}

/// The group behind a handle, when the daemon keeps it. `function` stands in traces.
std::shared_ptr<DaemonGroup> daemon_group(const clssgsgrp* handle, const char* function) {
  const auto found = look_up<Group>(handle);
  auto group = std::dynamic_pointer_cast<DaemonGroup>(found);
  if (group) return group;
  CSS_FAIL(CLSSRET_BADARG, "%s: Request invalid, %s is a skgxn group\n", function, found->name.c_str());
}

}  // namespace

uint32_t clssgsreg(slosError* error, clsssctx* handle, clssgsgrp** out, const char* name, uint32_t* member,
                   const void* private_data, uint32_t private_size, const void* public_data,
                   uint32_t public_size, uint32_t* size, uint32_t flags) {
  slosError unwanted;
  if (!error) error = &unwanted;
  *error = {};
  return code_of([&] {
    const auto context = look_up<Context>(handle);
    if (!out || !name || !member || !size) throw Failure(CLSSRET_BADARG);
    *out = nullptr;
    const auto bytes = [](const void* data, uint32_t length) {
      // Without data the length is ignored, so null with a length of 10 gives an empty view.
      return std::string_view(static_cast<const char*>(data), data ? length : 0);
    };
    const Wish wish{name, member, bytes(private_data, private_size), bytes(public_data, public_size),
                    size, flags};
    // Without a connection to the daemon, a registration goes to the cluster manager even if the
    // flag is missing.
    const bool is_vendors = wish.has(CLSSGS_REG_VENDOR) || !context->global->is_connected();
    const auto group = is_vendors ? join_vendors(error, context, wish) : join_daemons(context, wish);
    *out = group->handle;
    *size = group->size();
    *member = group->member;
  });
}

uint32_t clssgsdereg(slosError* error, clssgsgrp* group) { return clssgsderegx(error, group, 0); }

uint32_t clssgsderegx(slosError* error, clssgsgrp* handle, uint32_t flags) {
  if (!handle) return CLSSRET_SUCCESS;
  // Taking the handle out of the table decides who leaves: a second call with it finds nothing and
  // answers CLSSRET_BADARG. The pointer keeps the group alive until `leave` is through.
  const auto group = Groups::only().remove(handle);
  if (!group) return CLSSRET_BADARG;
  CSS_TRACE(3, "clssgsderegx: deregistering from grp %s, handle (%p)", group->name.c_str(),
            static_cast<void*>(handle));
  slosError unwanted{};
  return leave(*group, flags, error ? *error : unwanted);
}

uint32_t clssgsregnodegrp(clsssctx* handle, clssgsgrp** out) {
  return code_of([&] {
    if (!out) throw Failure(CLSSRET_BADARG);
    *out = nullptr;
    const auto context = look_up<Context>(handle);
    if (!context->global->is_connected())
      CSS_FAIL(CLSSRET_FAILURE, "clssgsregnodegrp: CSS must be initialized for CSS groups\n");
    const auto group = std::make_shared<DaemonGroup>(context, kNodeGroupName, Global::kNodeLimit);
    group->member = 0;
    // `kNodeGroup` makes `DaemonGroup::join` fill maps 4 and 5 from the members instead of reading
    // maps 2 and 3 from the reply.
    const auto join = [](DaemonGroup& made) { made.join(Registration::kNodeGroup | Registration::kLocal); };
    *out = enter(context, group, join)->handle;
  });
}

uint32_t clssgsmbrstate(clssgsgrp* handle, uint32_t type, uint8_t* const* map, uint32_t* count) {
  return code_of([&] {
    constexpr uint32_t kCounted = 3;
    const auto group = daemon_group(handle, "clssgsmbrstate");
    if (!map || !*map || !count) throw Failure(CLSSRET_BADARG);
    *count = 0;
    if (type < 1 || type > MemberMaps::kMost)
      CSS_FAIL(CLSSRET_BADARG, "clssgsmbrstate: Invalid state type, %d\n", int(type));
    const MemberMap members = group->map(type);
    // Writes `map_size()` bytes, which the caller's buffer must hold: 8 for a group of 64.
    std::memcpy(*map, members.bits.data(), group->map_size());
    // For the members the count comes from the status, for maps 2 and 3 from their bits; for maps
    // 4 to 7 it stays 0.
    if (type == MemberMaps::kMembers) {
      *count = group->status().members;
    } else if (type <= kCounted) {
      *count = members.count(group->size());
    }
  });
}

uint32_t clssgsgetgrpgblunique(clssgsgrp* handle, uint32_t* first, uint32_t* second) {
  return code_of([&] {
    const auto group = daemon_group(handle, "clssgsgetgrpgblunique");
    if (!first || !second) throw Failure(CLSSRET_BADARG);
    *first = group->unique[0];
    *second = group->unique[1];
  });
}

uint32_t clssgsumemid(void*, clssgsgrp* handle, int32_t member, uint32_t* id) {
  static constexpr Outcome kOutcomes[] = {
      {kNoSuchNumber, CLSSRET_NOTFOUND, 3, "clssgsumemid: group(%s) member(%d) bounced\n"},
      {kNotFound, CLSSRET_NOTFOUND, 3, "clssgsumemid: group(%s) member(%d) not found\n"},
      {kNegativeStatus, CLSSRET_FAILURE, 0, "clssgsumemid: odd status(%d) returned from server\n",
       Tell::status_first},
      {kOtherStatus, CLSSRET_SUCCESS}};
  static constexpr Question kId{kIdentifyMember, "clssgsumemid: RPC failure %d\n", kOutcomes};
  constexpr size_t kSize = 324;

  return code_of([&] {
    if (!id) throw Failure(CLSSRET_BADARG);
    *id = 0;
    const auto group = daemon_group(handle, "clssgsumemid");
    CSS_TRACE(3, "clssgsumemid: group(%s) member(%d)\n", group->name.c_str(), int(member));
    Request request(kId.type);
    // Sends the incarnation last known here; the id stands at offset 56 of the reply. If asking
    // fails, the caller's `id` is left at 0.
    request.u32(0).u32(uint32_t(member)).u32(group->status().incarnation).text(group->name).at(kSize);
    *id = ask(group->connection(), kId, std::move(request), {group->name, member}).u32(56);
  });
}

uint32_t clssgsmbrkill(clssgsgrp* handle, uint8_t* const* map, uint32_t requester, uint32_t flags) {
  return code_of([&] {
    const auto found = look_up<Group>(handle);
    if (!map || !*map) throw Failure(CLSSRET_BADARG);
    const auto group = std::dynamic_pointer_cast<DaemonGroup>(found);
    if (!group) throw Failure(CLSSRET_NOACCESS);  // the cluster manager's groups are never killable
    CSS_TRACE(0, "clssgsmbrkill: Member kill request: Members map 0x%08x\n", unsigned((*map)[0]));
    // `kill` gets as many bytes as the group's own maps have, so the caller's map must be at least
    // that long.
    group->kill({reinterpret_cast<const char*>(*map), group->map_size()}, requester, flags);
  });
}

uint32_t clssgsRegKillGrp(clsssctx* context, clssgsgrp** group) {
  constexpr AgentGroup kKills{"#CSS_CLSSKD", 0x0c0000e0, "clssgsRegKillGrp", "KillGrp"};
  const uint32_t code = join(kKills, context, group);
  // Only success is traced here, since `join` has already traced a failure.
  if (code == CLSSRET_SUCCESS) CSS_TRACE(0, "clssgsRegKillGrp: registration of KillGrp SUCCESS\n");
  return code;
}

uint32_t clssgsGetKillReqs(clsssctx* handle, clssgsgrp* group_handle, void** requests, uint32_t* count,
                           uint32_t* size) {
  constexpr size_t kHeader = 88;
  return on<Context>(handle, [&](const Context& context) {
    if (!requests || !count || !size) throw Failure(CLSSRET_BADARG);
    *requests = nullptr;
    *count = *size = 0;
    const auto group = daemon_group(group_handle, "clssgsGetKillReqs");
    std::optional<Reply> message;
    const uint32_t code =
        code_of([&] { message = group->connection().receive(kKillRequest, Deadline::never()); });
    CSS_TRACE(2, "clssgsGetKillReqs: got event rc=%d", int(code));
    must(code);
    if (!message) throw Failure(CLSSRET_NOMSG);
    // The last field read below is four bytes at offset 84, hence 88. A shorter message answers
    // success with no requests and a count of 0.
    if (message->all().size() < kHeader) return;
    // Count times size, in 64 bits: 0x10000 entries of 0x10000 bytes would come to 0 in 32 bits
    // and pass as an empty range.
    const uint64_t entries = uint64_t{message->u32(84)} * message->u32(76);
    *requests = context.copy(message->bytes(message->u32(80), entries));
    *count = message->u32(84);
    *size = message->u32(76);
  });
}

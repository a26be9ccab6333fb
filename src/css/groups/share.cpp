/*
 * Registers shares of group memberships with the daemon, either beside a context or under a
 * primary group. A share of a member is a Share object: it is entered in its owner's list, joined
 * at the daemon and then handed out, and deregistering goes back in the opposite order. The end of
 * the owner and the destructor lead to the same exit, so the object guards joining and leaving
 * with a lock of its own. A share of a whole group has no object and no handle; its calls speak to
 * the daemon directly over the primary group's connection.
 */
#include <cstring>

#include "css/core/context.h"
#include "css/daemon/ask.h"
#include "css/daemon/calls.h"
#include "css/groups/group.h"
#include "qvx/clssgs_share.h"

using namespace qvx;
using namespace qvx::css;

namespace {

// The numbers go to the daemon as they are, so they must not change. The kind same_group comes
// with a connection of its own; the other two use that of a primary group.
enum class Kind : uint32_t { same_group = 1, member = 2, group = 3 };

constexpr size_t kNameLimit = 255;

/// What is shared.
struct Subject {
  Kind kind;
  std::string name;
  uint32_t member;
  bool is_local;

  const char* scope() const { return is_local ? "local" : "global"; }
};

void clssgsShareJoin(Connection& connection, const Subject& subject) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS, 2, "clssgsShareJoin: Successful share type %d, group %s member %d"},
      {kShuttingDown, CLSSRET_SHUTDOWN, 0, "clssgsShareJoin: CSS shutting down. Register refused.\n"},
      {kFull, CLSSRET_RANGE},
      {kNoMemory, CLSSRET_NOMEM},
      {kNotFound, CLSSRET_NOTFOUND},
      {kOtherStatus, CLSSRET_FAILURE, 0, "clssgsShareJoin: Unexpected status, %d\n", Tell::status_first}};
  static constexpr Question kQuestion{kJoinShare, "clssgsShareJoin: RPC failure, rc %d\n", kOutcomes};

  Request request(kQuestion.type);
  request.u32(uint32_t(subject.kind)).u32(subject.is_local).u32(subject.member);
  // The name starts at 76, and its size leaves out a zero byte: 5 letters are sent as 5.
  request.u16(76).size(subject.name.size()).u16(76).at(76).text(subject.name);
  ask(connection, kQuestion, std::move(request), {uint32_t(subject.kind), subject.name, subject.member});
}

// Tells the daemon that a share ends, waiting for the answer no longer than the deadline. Failure
// and NotSent are passed on to the caller.
void clssgsShareExit(Connection& connection, const Subject& subject, Deadline deadline) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS},
      {kInvalidMember, CLSSRET_REFUSED},
      {kOtherStatus, CLSSRET_COMM, 0, "clssgsShareExit: bad status, status %d\n", Tell::status_first}};
  static constexpr Question kQuestion{kLeaveShare, "clssgsShareExit: RPC failure, rc %d\n", kOutcomes};

  CSS_TRACE(3, "clssgsShareExit: exiting from grp %s, conmgmt (%p)", subject.name.c_str(),
            static_cast<void*>(&connection));
  // The daemon knows a share of the same group by its connection.
  const bool has_name = subject.kind != Kind::same_group;
  Request request(kQuestion.type);
  request.u32(0).u32(subject.member).u32(0x10000 | (subject.is_local ? 4 : 0)).u16(80).u16(2);
  // Without a name, position and size are both 0.
  request.u32(uint32_t(subject.kind)).u16(has_name ? 80 : 0).size(has_name ? subject.name.size() : 0);
  // Zero bytes then take the place of the name, so the message keeps its length: a name of 5
  // letters leaves 5 of them.
  request.text(has_name ? subject.name : std::string(subject.name.size(), '\0'));
  try {
    // A copy is passed because the original may still be needed in the handler below.
    ask(connection, kQuestion, Request(request), {}, deadline);
  } catch (const NotSent&) {  // another thread's request waits for the daemon, too
    // The message is at least put on its way without waiting for an answer, so that the daemon can
    // still learn of the exit. The caller gets the exception all the same.
    connection.send(std::move(request));
    throw;
  }
}

/// A share that callers hold.
class Share final : public Membership {
 public:
  using Handle = clssgsshare;

  /// `primary`: whose connection it uses; null for one of its own.
  Share(std::shared_ptr<Context> context, std::shared_ptr<Group> primary, Subject subject)
      : context_(std::move(context)), primary_(std::move(primary)), subject_(std::move(subject)) {
    // A share under a primary group borrows its connection. The other kind opens one, and a
    // failure there means the object never comes into being.
    if (primary_) return;
    try {
      own_connection_ = context_->global->connect_further();
    } catch (const Failure& failure) {
      CSS_FAIL(CLSSRET_FAILURE, "clssgsShareInit: Failure at connect, ret (%d)", int(failure.code));
    }
  }
  // Leaves at the daemon if nobody did before, as after a registration that failed halfway. After
  // an earlier exit() the mark is already gone and no second message is sent.
  ~Share() override { exit(); }

  /// Throws Failure.
  void join() {
    const auto turn = take_turn();
    // Checked while holding the turn, which exit() needs as well. If the owner has ended by now,
    // nothing is sent; if it ends later, its exit() comes after this join and finds the mark.
    if (!has_place()) throw Failure(CLSSRET_BADARG);
    clssgsShareJoin(connection(), subject_);
    // Set after the daemon agreed, so a refused join leaves nothing to undo.
    is_joined_ = true;
  }

  /// Leaves. Answers a code.
  uint32_t exit() noexcept {
    uint32_t code = CLSSRET_SUCCESS;
    {
      // The daemon may just be letting it in. A silent one still does so later, and reads this then.
      const auto turn = take_turn();
      // The exchange lets one of several callers send the message: the first finds true and asks,
      // the next finds false and answers CLSSRET_SUCCESS. Without the turn the mark proves
      // nothing, because a join may still be under way in another thread, so the exit is sent
      // regardless.
      if (is_joined_.exchange(false) || !turn.owns_lock())
        code = code_of_vital([&] { clssgsShareExit(connection(), subject_, context_->leave_by()); });
    }
    // Just a connection of its own is closed. That of a primary group goes on serving the group.
    if (own_connection_) own_connection_->close();
    return code;
  }

  // Called when the context or the primary group ends, possibly while a caller deregisters the
  // same share.
  void end() noexcept override {
    // Removing the handle succeeds for one side alone, so the end is traced here just when
    // deregister() hasn't taken it already.
    if (HandleTable<clssgsshare, Share>::only().remove(handle)) {
      // Tells the end of the whole context from that of the primary group alone.
      if (context_->has_ended()) {
        CSS_TRACE(2, "clsssterm: terminating %s share (%p) of group %s, member number %d",
                  primary_ ? "xgrpmbr" : "same grp", static_cast<void*>(handle.load()), subject_.name.c_str(),
                  int(subject_.member));
      }
      trace_end(primary_ ? "clssgsXgrpSharedMbrDeReg" : "clssgsshdereg");
    }
    exit();  // also when another thread has begun to: what it shares must not go first
  }

  // Its place is in the list of its primary group, or else of its context, which end it.

  /// Throws Failure when they end.
  static void enlist(const std::shared_ptr<Share>& share) {
    // An owner that is ending refuses the share with a Failure, so none slips into the list after
    // the list was worked through.
    if (share->primary_) return share->primary_->add(share);
    share->context_->add<Membership>(share->context_->shares, share);
  }
  /// The caller keeps it alive.
  void unlist() {
    if (primary_) return primary_->remove(*this);
    context_->remove<Membership>(context_->shares, *this);
  }
  /// False when they end.
  bool has_place() const { return primary_ ? primary_->takes_shares() : !context_->has_ended(); }

  void trace_end(const char* function) const {
    CSS_TRACE(2, "%s: (%p) deregistering from %s grp %s, member %d%s%s", function,
              static_cast<void*>(handle.load()), subject_.scope(), subject_.name.c_str(),
              int(subject_.member), primary_ ? ", primary grp " : "", primary_ ? primary_->name.c_str() : "");
  }

  // Null until the share is handed out. It is atomic because end() may read it in another thread
  // while the registration is still setting it.
  std::atomic<clssgsshare*> handle = nullptr;  ///< the caller's

 private:
  Connection& connection() const { return primary_ ? primary_->connection() : *own_connection_; }

  /// The right to ask the daemon. The end of a context doesn't wait for it longer than for answers.
  std::unique_lock<std::timed_mutex> take_turn() {
    // The returned lock may not own the mutex when the limit ran out first, so code that depends
    // on it must ask owns_lock().
    const Deadline limit = context_->leave_by();
    if (limit.is_never()) return std::unique_lock(turn_);
    // The thread sanitizer knows no other clock here.
    return std::unique_lock(turn_, std::chrono::system_clock::now() + (limit.time() - Clock::now()));
  }

  const std::shared_ptr<Context> context_;
  // Holding the group keeps the connection that the share borrows alive as long as the share.
  const std::shared_ptr<Group> primary_;
  const Subject subject_;
  // Null when there is a primary group.
  std::unique_ptr<Connection> own_connection_;
  // Held while the daemon is asked to join or leave, so the two requests of one share don't
  // overlap.
  std::timed_mutex turn_;
  // True from a successful join until the first exit().
  std::atomic<bool> is_joined_ = false;
};

using Shares = HandleTable<clssgsshare, Share>;

clssgsshare* clssgsCommonShareReg(const std::shared_ptr<Context>& context, std::shared_ptr<Group> primary,
                                  Subject subject) {
  // Copies for the messages below, since the subject is moved into the Share.
  const std::string name = subject.name;
  const uint32_t member = subject.member;
  if (name.size() > kNameLimit) {
    CSS_FAIL(CLSSRET_NAMELEN, "clssgsCommonShareReg: group name %s length greater than max of %d\n",
             name.c_str(), int(kNameLimit));
  }
  if (member > kMostMembers) {
    CSS_FAIL(CLSSRET_RANGE, "clssgsCommonShareReg: member number %d for group %s is greater than max of %d\n",
             int(member), name.c_str(), int(kMostMembers));
  }
  const auto kind = int(subject.kind);
  const auto share = std::make_shared<Share>(context, std::move(primary), std::move(subject));
  // Entered in the list before the join, so an owner that ends meanwhile finds the share and ends
  // it. Joining first would leave a gap in which nobody knew of it.
  Share::enlist(share);
  try {
    share->join();
    share->handle = hand_out(share);
    // An end() that ran before the line above saw no handle and could not remove it. Asking once
    // more catches that case, and the handler takes the new handle back.
    if (!share->has_place())
      throw Failure(CLSSRET_BADARG);  // it has ended meanwhile, perhaps before its handle
  } catch (...) {
    Shares::only().remove(share->handle);
    // With handle and list entry gone, the destructor runs when the last reference goes, and its
    // exit() undoes a join that had succeeded.
    share->unlist();
    throw;
  }
  CSS_TRACE(2, "clssgsCommonShareReg: (%p) Completed share type %d of member number %d in group %s",
            static_cast<void*>(share->handle.load()), kind, int(member), name.c_str());
  return share->handle;
}

uint32_t deregister(const char* function, clssgsshare* handle) {
  // Taking the handle out first decides between two calls for the same share: the second finds
  // nothing and gets CLSSRET_BADARG. The handle is used up even if the daemon then reports a
  // failure.
  const auto share = Shares::only().remove(handle);
  if (!share) return CLSSRET_BADARG;
  share->trace_end(function);
  const uint32_t code = share->exit();
  // Unlisted after the exit, so an owner that ends meanwhile still finds the share and waits in
  // its exit(). The local pointer keeps the object alive beyond the list.
  share->unlist();
  return code;
}

/// The group behind a handle, when it may share the subject. `function` stands in traces.
std::shared_ptr<Group> sharing_group(const char* function, const clssgsgrp* handle, const char* name,
                                     uint32_t member) {
  constexpr size_t kLongestName = 256;
  auto group = look_up<Group>(handle);
  if (!name) throw Failure(CLSSRET_BADARG);
  if (group->is_vendors()) {
    CSS_FAIL(CLSSRET_BADARG, "%s: handle passed is for a skgxn group %s", function, group->name.c_str());
  }
  if (std::strlen(name) > kLongestName) {
    CSS_FAIL(CLSSRET_NAMELEN, "%s: group %s name length greater than max length of %u", function, name,
             unsigned(kLongestName));
  }
  // Member numbers start at 0, so kMostMembers itself is already out of range.
  if (member >= kMostMembers) {
    CSS_FAIL(CLSSRET_RANGE, "%s: member number %u greater than max member number of %u", function, member,
             kMostMembers - 1);
  }
  return group;
}

/// The same for a new share.
std::shared_ptr<Group> sharing_group(const char* function, const clssgsgrp* handle, const char* name,
                                     uint32_t member, uint32_t flags) {
  // The handle comes first, so a bad one is reported before any complaint about the flags.
  const auto first = look_up<Group>(handle);
  // One flag may remain after this, which is why the callers can read flags != 0 as local.
  if (flags & ~CLSSGS_REG_LOCAL)
    CSS_FAIL(CLSSRET_BADARG, "%s: unsupported flag(s) passed, 0x%x", function, flags);
  if (first->name == kNodeGroupName)
    CSS_FAIL(CLSSRET_BADARG, "%s: set fencing not supported for the node group", function);
  return sharing_group(function, handle, name, member);
}

}  // namespace

// Registers beside the context, without a primary group, so the Share opens a connection of its
// own. On failure the caller's pointer is null once the arguments were accepted.
uint32_t clssgsshreg(void*, clsssctx* handle, clssgsshare** share, const char* name, uint32_t member,
                     uint32_t flags) {
  return code_of([&] {
    const auto context = look_up<Context>(handle);
    if (!share || !name) throw Failure(CLSSRET_BADARG);
    *share = nullptr;
    // The flag for a cluster manager's group is refused just where there is one; without a
    // connection to the daemon nothing can be shared at all.
    if (!context->global->is_connected() || (flags & CLSSGS_REG_VENDOR && context->global->vendor())) {
      CSS_FAIL(CLSSRET_NOTSUPPORTED, "clssgsshreg: Shared registration in skgxn groups not supported\n");
    }
    CSS_TRACE(2, "clssgsshreg: Registering as same grp share for grp %s, member number %d", name,
              int(member));
    *share = clssgsCommonShareReg(context, nullptr,
                                  {Kind::same_group, name, member, bool(flags & CLSSGS_REG_LOCAL)});
  });
}

uint32_t clssgsshdereg(void*, clssgsshare* share) { return deregister("clssgsshdereg", share); }

uint32_t clssgsXgrpSharedMbrReg(clssgsgrp* handle, clssgsshare** share, const char* name, uint32_t member,
                                uint32_t flags) {
  return code_of([&] {
    if (!share) throw Failure(CLSSRET_BADARG);
    *share = nullptr;
    // Checks the arguments and yields the primary group, whose connection carries the share and
    // whose end will end it.
    const auto group = sharing_group("clssgsXgrpSharedMbrReg", handle, name, member, flags);
    const Subject subject{Kind::member, name, member, flags != 0};
    CSS_TRACE(2, "clssgsXgrpSharedMbrReg: Registering as cross grp share for %s grp %s, member number %d",
              subject.scope(), name, int(member));
    *share = clssgsCommonShareReg(group->context, group, subject);
  });
}

uint32_t clssgsXgrpSharedMbrDeReg(clssgsshare* share, uint32_t flags) {
  return code_of([&] {
    // The share remembers its own scope, so there is nothing left for flags to say.
    if (flags != 0) CSS_FAIL(CLSSRET_BADARG, "clssgsXgrpSharedMbrDeReg: flags must be 0");
    return deregister("clssgsXgrpSharedMbrDeReg", share);
  });
}

// No handle is given out: the caller ends the share with clssgsXgrpSharedGrpDeReg, naming the same
// group and member again.
uint32_t clssgsXgrpSharedGrpReg(clssgsgrp* handle, const char* name, uint32_t member, uint32_t flags) {
  return code_of([&] {
    const auto group = sharing_group("clssgsXgrpSharedGrpReg", handle, name, member, flags);
    const Subject subject{Kind::group, name, member, flags != 0};
    CSS_TRACE(2, "clssgsXgrpSharedGrpReg: Registering as cross grp share for %s grp %s, member number %d",
              subject.scope(), name, int(member));
    clssgsShareJoin(group->connection(), subject);
  });
}

uint32_t clssgsXgrpSharedGrpDeReg(clssgsgrp* handle, const char* name, uint32_t member, uint32_t flags) {
  return code_of([&] {
    if (flags != 0) CSS_FAIL(CLSSRET_BADARG, "clssgsXgrpSharedGrpDeReg: flags must be 0");
    // The variant without flags skips the checks that concern new shares, such as the one for the
    // node group.
    const auto group = sharing_group("clssgsXgrpSharedGrpDeReg", handle, name, member);
    CSS_TRACE(2, "clssgsXgrpSharedGrpDeReg: deregistering from %s group %s, member %d", "global", name,
              int(member));
    // No Share object stands behind this call, so there is no leave_by() limit; it waits for the
    // daemon's answer without a deadline.
    clssgsShareExit(group->connection(), {Kind::group, name, member, false}, Deadline::never());
  });
}

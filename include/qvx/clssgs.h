#ifndef QVX_CLSSGS_H
#define QVX_CLSSGS_H

#include "qvx/clsss.h"

// Groups: named sets of members on all nodes. A member has a number, may attach data to its membership
// (qvx/clssgs_data.h), and hears of every change.
//
//   uint32_t member = CLSSGS_ANY_MEMBER, size = 0, event;
//   uint8_t members[64], *map = members;
//   clssgsreg(NULL, context, &group, "name", &member, NULL, 0, NULL, 0, &size, 0);
//   clssgsgrpstat(NULL, &event, group, &map, 0, NULL, NULL, 0, &status);  // who is there now
//   clssgsgrpstat(NULL, &event, group, &map, CLSSGS_NO_LIMIT, NULL, NULL, 0, &status);  // the next change
//   clssgsdereg(NULL, group);
//
// Groups are kept by the synchronization-services daemon, or by a vendor's cluster manager (qvx/skgxn.h),
// which serves contexts that aren't connected to the daemon. `error` tells what the cluster manager says, and
// may be null. Maps have a bit for each member: number n is bit n % 8 of byte n / 8. They are passed as the
// address of a pointer to a buffer, for which 64 bytes (512 members) always suffice.
//
// Memberships end with the daemon. Members notice it when they wait for changes: clssgsgrpstat answers
// CLSSRET_8, or CLSSRET_SHUTDOWN when the daemon ends in order.

typedef struct clssgsgrp clssgsgrp;

/// What a group consists of. `incarnation` counts the changes.
typedef struct clssgsstatus {
  uint32_t incarnation;
  uint32_t members;
  uint32_t master;  ///< a member's number
} clssgsstatus;

#define CLSSGS_ANY_MEMBER 0xffffffffu
#define CLSSGS_NO_LIMIT 0xffffffffu

// Flags of clssgsreg; others go to the daemon.
#define CLSSGS_REG_VENDOR 0x2u
#define CLSSGS_REG_SILENT 0x100u  ///< no events
#define CLSSGS_REG_KILLABLE 0x02000000u
#define CLSSGS_REG_LOCAL 0x08000000u  ///< a group of this node only

/// Becomes member `*member` of a group, or any one, and waits until the daemon is active. `*size` is the
/// number of members that the group may have, 0 for as many as possible; both tell afterwards what holds.
/// Data of up to 600 bytes (96 and 255 with the cluster manager) may be given. The name has at most 255
/// characters (17 with the cluster manager), else the answer is CLSSRET_NAMELEN.
///
/// CLSSRET_RANGE: no such member number, or the group is full. CLSSRET_LIMIT: the size is too large; `*size`
/// is the largest. CLSSRET_INUSE: somebody has that number. CLSSRET_BUSY, CLSSRET_SHUTDOWN: what the daemon
/// is.
///
/// The synchronization-services daemon doesn't learn the size, so a group of size 1 takes any number of
/// members. It bounds the number that may be asked for here, and the maps that this member gets.
QVX_API uint32_t clssgsreg(slosError* error, clsssctx* context, clssgsgrp** group, const char* name,
                           uint32_t* member, const void* private_data, uint32_t private_size,
                           const void* public_data, uint32_t public_size, uint32_t* size, uint32_t flags);

/// Leaves a group, which may be null. The handle has ended whatever the result. `flags` 1 and 2 go to the
/// daemon.
QVX_API uint32_t clssgsdereg(slosError* error, clssgsgrp* group);
QVX_API uint32_t clssgsderegx(slosError* error, clssgsgrp* group, uint32_t flags);

/// Joins the group of all nodes.
QVX_API uint32_t clssgsregnodegrp(clsssctx* context, clssgsgrp** group);

// What happens in a group
// ----------------------------------------------------------------------------------------------------------

enum {
  CLSSGS_NOTHING = 0,
  CLSSGS_MEMBERS_CHANGED = 1,
  CLSSGS_KILL_DONE = 10,  ///< and 11: a kill has ended
  CLSSGS_DATA_CHANGED = 14,
  CLSSGS_MASTER_CHANGED = 19,
  CLSSGS_LOCK_CHANGED = 20  ///< `incarnation` is the lock's sequence number
};

/// Tells the next change: one of the above or another number, which is the daemon's. Changes that nobody has
/// taken yet come first, the oldest before the others, each with the group as it was then. Waits up to
/// `limit` times 10 milliseconds; then, and after clssgspost, it answers CLSSGS_NOTHING with what is known.
/// `map` (may be null) gets the members.
///
/// With `sleep` it looks every `interval` times 10 milliseconds (0: 100 milliseconds) and lets the caller
/// wait in between, unless there is neither a limit nor an interval. One thread at a time does this for a
/// group. CLSSRET_8: the connection or the cluster manager failed.
QVX_API uint32_t clssgsgrpstat(slosError* error, uint32_t* event, clssgsgrp* group, uint8_t* const* map,
                               uint32_t limit, void (*sleep)(void* context, uint32_t milliseconds),
                               void* sleep_context, uint32_t interval, clssgsstatus* status);

/// Ends a clssgsgrpstat of another thread, or else the next one. The context must be CLSSS_THREADED.
QVX_API uint32_t clssgspost(clssgsgrp* group);

/// Copies one of the maps that events change, 1 to 7: 1 is the members. `*count` is the number of members in
/// the first three, else 0.
QVX_API uint32_t clssgsmbrstate(clssgsgrp* group, uint32_t type, uint8_t* const* map, uint32_t* count);

/// CLSSRET_NOSTATUS: not known before the first clssgsgrpstat.
QVX_API uint32_t clssgsmaster(void* unused, clssgsgrp* group, uint32_t* master);

/// Two numbers that tell a group from earlier ones of its name.
QVX_API uint32_t clssgsgetgrpgblunique(clssgsgrp* group, uint32_t* first, uint32_t* second);

/// A number that tells a member from earlier ones; CLSSRET_NOTFOUND, and 0, when there is no such member.
QVX_API uint32_t clssgsumemid(void* unused, clssgsgrp* group, int32_t member, uint32_t* id);

#define CLSSGS_VENDOR_GROUP 0x2u  ///< one of the vendor's cluster manager
#define CLSSGS_LOCAL_GROUP 0x4u   ///< one of this node only

/// The members of any group; the map needs room for 64 bytes. `flags`: either of the above. CLSSRET_NOGROUP:
/// there is none.
QVX_API uint32_t clssgsqgrp(slosError* error, clsssctx* context, const char* name, uint8_t* const* map,
                            clssgsstatus* status, uint32_t flags);

// Ending members
// ----------------------------------------------------------------------------------------------------------

/// Has the daemon end the members in the map, in the name of member `requester`. The group must be
/// CLSSGS_REG_KILLABLE; CLSSRET_BUSY until clssgsgrpstat has told that the last kill is done.
QVX_API uint32_t clssgsmbrkill(clssgsgrp* group, uint8_t* const* map, uint32_t requester, uint32_t flags);

/// For an agent that carries kills out: joins the group in which requests come, and waits for the next ones.
/// They lie in one block of the context's own memory: `*count` of `*size` bytes.
QVX_API uint32_t clssgsRegKillGrp(clsssctx* context, clssgsgrp** group);
QVX_API uint32_t clssgsGetKillReqs(clsssctx* context, clssgsgrp* group, void** requests, uint32_t* count,
                                   uint32_t* size);

#endif

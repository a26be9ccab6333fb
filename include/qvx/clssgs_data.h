#ifndef QVX_CLSSGS_DATA_H
#define QVX_CLSSGS_DATA_H

#include "qvx/clssgs.h"

// Data that members attach to a group or to their membership, the group's master and its lock. Public data
// can be read by everybody who knows the group's name, private data by its members.
//
// Reading: `*length` is the size of the data; CLSSRET_TOOSMALL when the buffer (which may be null) is
// smaller, and CLSSRET_NOTFOUND when there is no such member. Flags are 0 unless something else is said.

/// A member's data. `flags`: CLSSGS_VENDOR_GROUP or CLSSGS_LOCAL_GROUP.
QVX_API uint32_t clssgspubdata(slosError* error, clsssctx* context, const char* group, uint32_t member,
                               void* buffer, uint32_t size, uint64_t* length, uint32_t flags);
QVX_API uint32_t clssgspridata(slosError* error, clssgsgrp* group, uint32_t member, void* buffer,
                               uint32_t size, uint64_t* length);

/// A group's own data. CLSSRET_NOGROUP: there is no such group. `flags`: CLSSGS_LOCAL_GROUP.
QVX_API uint32_t clssgsgrppubdata(clsssctx* context, const char* group, void* buffer, uint32_t size,
                                  uint64_t* length, uint32_t flags);
QVX_API uint32_t clssgsgrppridata(clssgsgrp* group, void* buffer, uint32_t size, uint64_t* length,
                                  uint32_t flags);

/// Replace the data of this member, at most 600 bytes, or of the group. Null and 0 leave none.
QVX_API uint32_t clssgsupdatepublic(clssgsgrp* group, const void* data, uint32_t length, uint32_t flags);
QVX_API uint32_t clssgsupdateprivate(clssgsgrp* group, const void* data, uint32_t length, uint32_t flags);
QVX_API uint32_t clssgsupdategrppublic(clssgsgrp* group, const void* data, uint32_t length, uint32_t flags);
QVX_API uint32_t clssgsupdategrpprivate(clssgsgrp* group, const void* data, uint32_t length, uint32_t flags);

/// Makes another member the group's master.
QVX_API uint32_t clssgsGroupSetMaster(clssgsgrp* group, uint32_t member, uint32_t flags);

#define CLSSGS_WAIT 0x1u

/// Ask for the group's lock, which one member at a time has, and give it back. `word` goes to the other
/// members. With CLSSGS_WAIT they wait for the daemon's answer, CLSSRET_NOTFOUND when somebody else has the
/// lock; otherwise CLSSGS_LOCK_CHANGED tells of it.
QVX_API uint32_t clssgsGroupLock(clssgsgrp* group, uint32_t word, uint32_t flags);
QVX_API uint32_t clssgsGroupUnlock(clssgsgrp* group, uint32_t word, uint32_t flags);

#endif

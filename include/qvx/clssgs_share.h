#ifndef QVX_CLSSGS_SHARE_H
#define QVX_CLSSGS_SHARE_H

#include "qvx/clssgs.h"

// Further ways to take part in groups that the daemon keeps, without a membership of one's own. `flags` of
// what begins is CLSSGS_REG_LOCAL or 0, of what ends 0.
//
// Results: CLSSRET_NAMELEN, CLSSRET_RANGE and CLSSRET_NOTFOUND for a name or number of no member;
// CLSSRET_REFUSED when the daemon doesn't let the share go, which has ended for this process all the same.

typedef struct clssgsshare clssgsshare;

/// Shares member `member` of a group. CLSSRET_NOTSUPPORTED with the vendor's cluster manager.
QVX_API uint32_t clssgsshreg(void* unused, clsssctx* context, clssgsshare** share, const char* name,
                             uint32_t member, uint32_t flags);
QVX_API uint32_t clssgsshdereg(void* unused, clssgsshare* share);

/// Lets the member that `group` is take part in another group too. Ends with `group` at the latest.
QVX_API uint32_t clssgsXgrpSharedMbrReg(clssgsgrp* group, clssgsshare** share, const char* name,
                                        uint32_t member, uint32_t flags);
QVX_API uint32_t clssgsXgrpSharedMbrDeReg(clssgsshare* share, uint32_t flags);

/// Has the daemon share another group with the member that `group` is, and ends that.
QVX_API uint32_t clssgsXgrpSharedGrpReg(clssgsgrp* group, const char* name, uint32_t member, uint32_t flags);
QVX_API uint32_t clssgsXgrpSharedGrpDeReg(clssgsgrp* group, const char* name, uint32_t member,
                                          uint32_t flags);

#endif

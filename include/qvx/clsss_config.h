#ifndef QVX_CLSSS_CONFIG_H
#define QVX_CLSSS_CONFIG_H

#include <stdint.h>

#include "qvx/clsss.h"
#include "qvx/export.h"

// The cluster's configuration: time limits of the nodes' monitoring, the active version, and the ids of the
// voting files. To change it, take the lock, retrieve the configuration, set values, push it and give the
// lock back:
//
//   clsssConfigLock(context, CLSSS_LOCK_EXCLUSIVE);
//   clsssConfigRetrieve(context, &configuration, 0);
//   clsssConfigSetMisscount(context, configuration, 60);
//   clsssConfigPush(context, configuration, CLSSS_NO_LIMIT, 0);
//   clsssConfigDestroy(context, configuration);
//   clsssConfigUnlock(context, 0);
//
// All functions answer a CLSSRET_ code. Where nothing else is said, `flags` is 0.

#define CLSSS_NO_LIMIT 0xffffffffu  ///< as a time limit in milliseconds

/// A block with a copy of the configuration, which changes nothing until it is pushed. Callers may copy and
/// keep it; a copy serves as well, with any context.
typedef struct clssscfg clssscfg;

/// Gets the configuration that is in force. clsssConfigDestroy gives the block back, and answers
/// CLSSRET_BADARG for any other one.
QVX_API uint32_t clsssConfigRetrieve(clsssctx* context, clssscfg** configuration, uint32_t flags);
QVX_API uint32_t clsssConfigDestroy(clsssctx* context, clssscfg* configuration);

/// How many bytes such a block has.
QVX_API uint32_t clsssGetMaxConfigSZ(clsssctx* context, uint32_t* size);

QVX_API uint32_t clsssConfigGetMisscount(clsssctx* context, const clssscfg* configuration, uint32_t* value);
QVX_API uint32_t clsssConfigGetDiskTimeout(clsssctx* context, const clssscfg* configuration, uint32_t* value);
QVX_API uint32_t clsssConfigGetRebootLatency(clsssctx* context, const clssscfg* configuration,
                                             uint32_t* value);
QVX_API uint32_t clsssConfigGetDiagwait(clsssctx* context, const clssscfg* configuration, uint32_t* value);
/// A packed release number.
QVX_API uint32_t clsssConfigGetActiveVersion(clsssctx* context, const clssscfg* configuration,
                                             uint32_t* value);

/// The number of voting files, and the 16 bytes of one's id.
QVX_API uint32_t clsssConfigGetVFListSZ(clsssctx* context, const clssscfg* configuration, uint32_t* count);
QVX_API uint32_t clsssConfigGetVFGuid(clsssctx* context, const clssscfg* configuration, uint8_t* id,
                                      uint32_t index);

// The misscount is to be greater than the reboot latency and less than the disk timeout. CLSSRET_BADARG, and
// nothing changes, when the new value contradicts that, but a new misscount isn't compared with the disk
// timeout. 0xffffffff is always taken, and nothing is compared with it.

QVX_API uint32_t clsssConfigSetMisscount(clsssctx* context, clssscfg* configuration, uint32_t value);
QVX_API uint32_t clsssConfigSetRebootLatency(clsssctx* context, clssscfg* configuration, uint32_t value);
QVX_API uint32_t clsssConfigSetDiskTimeout(clsssctx* context, clssscfg* configuration, uint32_t value);
QVX_API uint32_t clsssConfigSetDiagwait(clsssctx* context, clssscfg* configuration, uint32_t value);

#define CLSSS_LOCK_TRY 1u  ///< don't wait, or a second at most while other calls are under way
#define CLSSS_LOCK_EXCLUSIVE 2u
#define CLSSS_LOCK_SHARED 4u

/// Takes the cluster-wide configuration lock, once the daemon is active: who only tries waits for that, too.
/// A context can have it once, or several times shared. CLSSRET_FAILURE when it can't be had,
/// CLSSRET_NOTSUPPORTED when clients of a later release use it, CLSSRET_COMM without the daemon, and
/// CLSSRET_NOMSG when that is silent for five seconds while somebody tries.
QVX_API uint32_t clsssConfigLock(clsssctx* context, uint32_t flags);

/// Gives it back. CLSSRET_FAILURE, at once, when the context doesn't have it, also while another thread waits
/// for it.
QVX_API uint32_t clsssConfigUnlock(clsssctx* context, uint32_t flags);

/// Puts a configuration into force. The context must have the lock. CLSSRET_NOACCESS without the right,
/// CLSSRET_27 or CLSSRET_8 when the daemon rejects it, CLSSRET_NOTSUPPORTED when a node's version doesn't
/// support it, CLSSRET_24 when `limit` milliseconds have passed: then it may still come into force, and the
/// context still has the lock.
QVX_API uint32_t clsssConfigPush(clsssctx* context, const clssscfg* configuration, uint32_t limit,
                                 uint32_t flags);

/// Whether the daemon could find its voting files with another discovery string: CLSSRET_REFUSED when not.
#define CLSSS_CHECK_VOTING_FILES 4u
QVX_API uint32_t clsssDiscoStrCheck(clsssctx* context, const char* discovery, uint32_t flags);

/// Raises the cluster's active version, a packed release number, and backs the configuration up.
/// CLSSRET_REGISTRY when only the backup failed. With flag 1 all of it takes `limit` milliseconds at most,
/// and CLSSRET_24 says that they have passed.
QVX_API uint32_t clsssSetActiveVersion(clsssctx* context, const uint32_t* version, uint32_t limit,
                                       uint32_t flags);

#endif

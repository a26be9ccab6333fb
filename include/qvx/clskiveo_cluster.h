#ifndef QVX_CLSKIVEO_CLUSTER_H
#define QVX_CLSKIVEO_CLUSTER_H

#include "qvx/clsk_err.h"
#include "qvx/clskiveo_profile.h"
#include "qvx/clsss.h"

// Changing the cluster's profile on all of its nodes at once, and comparing what they have.
//
// Calls with `errors` leave there one error object for each host whose call went wrong (null for the others),
// which the caller ends with clskErrDelete; without it the records stay on the thread's error stack, which
// each call empties first. All of this takes seconds, and needs a context with discovery.
//
// Anybody in the network can announce a daemon under a host's name. So all that do are called, and the host
// has the newest signed profile that one of them has. It has taken a change when one of them has: then an
// error object says all the same that others refused it, or have an older profile.
//
// The cluster's profile is the newest that a host has; of equally new ones that which most have.

/// Gives a new profile to the daemons of all hosts, signed and with a version above theirs, whichever it was
/// made of. `old_profile` names the cluster. When a host does not take it, all get the cluster's former
/// profile back, also with a new version: then the result is 0 and `*pushed` too, and `errors` say why. With
/// any other result nobody knows which host has which. The caller holds the cluster's lock.
QVX_API uint32_t clskiveo_vorel_ensuredSignAndPush(clskiveop* old_profile, clskiveop* new_profile,
                                                   uint32_t count, const char* const* hosts, clskErr** errors,
                                                   uint32_t* pushed);

/// Whether the daemons of all hosts have this profile; 29 when one has another, be it of the same version.
/// With `flags` 1 it stops at the first host that does not answer.
QVX_API uint32_t clskiveo_vorel_checkHosts(clskiveocx* context, clskiveop* profile, uint32_t count,
                                           const char* const* hosts, clskErr** errors, uint32_t flags);
QVX_API uint32_t clskiveo_vorel_checkMatch(clskiveocx* context, clskiveop* profile, const char* host);

/// The hosts of a cluster whose daemons announce themselves. It looks for them six times, `seconds` each. The
/// names are released with rd_cxStrFree. 6 when there are more than `most`: `*count` says how many.
QVX_API uint32_t clskiveo_vorel_gethosts(clskiveocx* context, uint32_t most, char** hosts, uint32_t* count,
                                         const char* cluster, uint32_t seconds);

/// The names of the cluster's nodes, as the synchronization services know them; `flags` are those of
/// clssnsNodeList (qvx/clssns.h). Names are released with clskiveoFree, also after a failure. 6 when there
/// are more than `most`.
QVX_API uint32_t clskiveo_vorel_getcsshosts(clskiveocx* context, clsssctx* services, uint32_t flags,
                                            uint32_t most, char** names, uint32_t* count);

/// The lock that everybody holds who changes the cluster's profile. Results are those of qvx/clssls.h; with
/// `try_only` 1 when somebody else holds it. `error` may be null.
QVX_API uint32_t clskiveo_vorel_cssLockUpdates(clsssctx* services, uint32_t try_only, slosError* error);
QVX_API uint32_t clskiveo_vorel_cssUnlockUpdates(clsssctx* services, slosError* error);

// Settings that databases need before the cluster's storage is up
// ----------------------------------------------------------------------------------------------------------

enum {
  CLSKIVEO_DB_PARAMETER_FILE = 1,  ///< of the instance that manages storage
  CLSKIVEO_DB_STORAGE = 2,         ///< where that looks for its disks
  CLSKIVEO_DB_VOTING_FILES = 3     ///< where the synchronization services look for theirs
};

/// Copies a setting from the profile of this node's daemon. `*length` is that of the text, also when the
/// buffer is too small (6).
QVX_API uint32_t clskiveo_dbmsGetItem(clskiveocx* context, uint32_t item, uint64_t size, char* buffer,
                                      uint64_t* length);

/// Changes a setting of the cluster's profile on all nodes, which takes seconds.
/// `*was_set` tells whether it has the value afterwards: not when a node refused and all have the old one
/// again (result 0). 32 when it had the value already, here and on all other nodes that could be asked;
/// finding that out takes some seconds while a node is away or its daemon is busy, and then waits for a
/// change that others are making.
QVX_API uint32_t clskiveo_dbmsSetItem(clskiveocx* context, clsssctx* services, uint32_t item, uint64_t length,
                                      const char* value, uint32_t* was_set);

#endif

#ifndef QVX_CLSKIVEO_CLUSTER_H
#define QVX_CLSKIVEO_CLUSTER_H

#include "qvx/clsk_err.h"
#include "qvx/clskiveo_profile.h"

// Changing the cluster's profile on all of its nodes at once, and comparing what they have.
//
// Calls with `errors` leave there one error object for each host whose call went wrong (null for the others),
// which the caller ends with clskErrDelete; without it the records stay on the thread's error stack, which
// each call empties first. All of this takes seconds, and needs a context with discovery.

/// Gives a changed profile to the daemons of all hosts, signed and with a new version. When one of them does
/// not take it, all get the old one back, also with a new version: then the result is 0 and `*pushed` too.
/// With another result nobody knows which host has which. The caller holds the cluster's lock.
QVX_API uint32_t clskiveo_vorel_ensuredSignAndPush(clskiveop* old_profile, clskiveop* new_profile,
                                                   uint32_t count, const char* const* hosts, clskErr** errors,
                                                   uint32_t* pushed);

/// Whether the daemons of all hosts have this version of the profile; 29 when one has another. With `flags` 1
/// it stops at the first host that does not answer.
QVX_API uint32_t clskiveo_vorel_checkHosts(clskiveocx* context, clskiveop* profile, uint32_t count,
                                           const char* const* hosts, clskErr** errors, uint32_t flags);
QVX_API uint32_t clskiveo_vorel_checkMatch(clskiveocx* context, clskiveop* profile, const char* host);

/// The hosts of a cluster whose daemons announce themselves; it looks for them that many seconds. The names
/// are released with rd_cxStrFree. 6 when there are more than `most`: `*count` says how many.
QVX_API uint32_t clskiveo_vorel_gethosts(clskiveocx* context, uint32_t most, char** hosts, uint32_t* count,
                                         const char* cluster, uint32_t seconds);

#endif

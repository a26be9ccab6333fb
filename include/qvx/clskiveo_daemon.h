#ifndef QVX_CLSKIVEO_DAEMON_H
#define QVX_CLSKIVEO_DAEMON_H

#include "qvx/clskiveom.h"

// Getting the cluster's profile from the profile daemon, and giving it a changed one. What comes from a
// daemon has a valid signature. Profiles that are handed out are the caller's; unless said otherwise there is
// one only with result 0.
//
//   clskiveocx* context;
//   clskiveop* profile;
//   char* name;
//   clskiveo_Init(&context, CLSKIVEO_THREADED, CLSKIVEO_PEER, 0, NULL);
//   if (clskiveo_getProfile(context, &profile) == CLSKIVEO_OK) ...

/// The profile of this node's daemon. 13 when there is none.
QVX_API uint32_t clskiveo_getProfile(clskiveocx* context, clskiveop** profile);

/// Of `flags`, 0x1 goes to the daemon, and with 0x2 a failure raises no alert.
QVX_API uint32_t clskiveo_getProfileEx(clskiveocx* context, uint32_t flags, clskiveop** profile);

// From this node's cache. Nobody has checked the signature of a cached profile.

/// `type`: CLSKIVEO_CURRENT (also 0) or CLSKIVEO_PENDING (qvx/clskiveo_cache.h).
QVX_API uint32_t clskiveo_getCachedProfile(clskiveocx* context, uint32_t type, clskiveop** profile);

/// The current one, while no daemon runs; else 26. The two numbers have no effect.
QVX_API uint32_t clskiveo_getCachedProfileEx(clskiveocx* context, uint32_t, uint32_t, clskiveop** profile);

/// The same for administrators only.
QVX_API uint32_t clskiveo_getOfflineProfile(clskiveocx* context, clskiveop** profile);

// From other daemons
// ----------------------------------------------------------------------------------------------------------
//
// `type` is one of CLSKIVEOM_GET_PROFILE, CLSKIVEOM_PUT_PROFILE and CLSKIVEOM_KILL. With 25, 29 and 30 too
// the daemon's own profile may be handed out.

QVX_API uint32_t clskiveo_reqProfile(clskiveocx* context, uint32_t, const char* url, uint32_t,
                                     clskiveop** profile);

/// `profile` is what is sent, `reply` (may be null) gets what comes back. `discovery` only appears in traces.
QVX_API uint32_t clskiveo_profileCallUrl(clskiveocx* context, clskiveop* profile, const char* url,
                                         const char* discovery, uint32_t type, clskiveop** reply);
QVX_API uint32_t clskiveo_profileCallSi(clskiveocx* context, clskiveop* profile, rdsi* daemon, uint32_t type,
                                        clskiveop** reply);

/// The same with all there is to choose. Without a URL this node's daemon is called; `verify` checks the
/// signatures of both profiles, and the name and version that the caller claims.
QVX_API uint32_t clskiveo_profileCallUrlInt(clskiveocx* context, clskiveop* profile, const char* url,
                                            const char* discovery, uint32_t type, uint32_t flags,
                                            uint32_t verify, const char* host, const char* authority,
                                            const char* cluster, const char* version, clskiveop** reply);

/// Offers a signed profile to this node's daemon.
QVX_API uint32_t clskiveo_profileUpdate(clskiveop* profile);

/// Ends this node's daemon. 8 unless the caller is an administrator; a test environment is open to all.
QVX_API uint32_t clskiveo_killServer(clskiveocx* context);

// Where daemons are
// ----------------------------------------------------------------------------------------------------------

/// Whether a daemon is known: this node's with `local`, else another one.
QVX_API uint32_t clskiveoDaemonFound(clskiveocx* context, uint32_t local);
QVX_API void clskiveoDaemonLost(clskiveocx* context, uint32_t local);

/// Finds it if need be.
QVX_API uint32_t clskiveoDaemonFind(clskiveocx* context, uint32_t local);
QVX_API uint32_t clskiveo_getDaemon(clskiveocx* context);

/// Writes the address of this node's daemon, whether or not it runs. 6 when the buffer is too small.
QVX_API uint32_t clskiveo_getDaemonLocalName(clskiveocx* context, char* buffer, uint64_t size);

#endif

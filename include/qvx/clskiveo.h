#ifndef QVX_CLSKIVEO_H
#define QVX_CLSKIVEO_H

#include <pthread.h>

#include "qvx/clsinet.h"
#include "qvx/clskiveo_status.h"
#include "qvx/clskvx.h"
#include "qvx/clsxdsig.h"
#include "qvx/rd.h"
#include "qvx/xml.h"

// The profile service: the cluster's signed profile, an XML document with its name, networks and settings.
//
//   clskiveo.h            contexts, which every call needs
//   clskiveo_profile.h    profiles: their text, document and version, and the values in them
//   clskiveo_signature.h  signing profiles and telling who did
//   clskiveo_network.h    the networks of a profile
//   clskiveo_daemon.h     getting profiles from the profile daemon
//   clskiveom.h           the messages that go to the daemon and back
//   clskiveo_discovery.h  finding daemons on other nodes
//   clskiveo_cache.h      cached profiles
//   clskiveo_key.h        wallets and keys
//   clskiveo_tools.h      small helpers
//
// Results are those of qvx/clskiveo_status.h. An invalid handle ends the process, and so does want of memory
// for what callers get. What is handed out is released with clskiveoFree.
//
// A forked process can go on with its parent's contexts, as daemons do that go into the background. If
// another thread was in a call on a context when the process forked, that one stays with the parent: a call
// on it may never return. The forked process leaves it alone, also when it ends, and makes one of its own.

typedef struct clskiveocx clskiveocx;

/// Who the caller acts as. Two of them can also stand together as a mask.
enum {
  CLSKIVEO_PEER = 1,       ///< a node
  CLSKIVEO_AUTHORITY = 2,  ///< who may sign for all nodes
  CLSKIVEO_PRODUCER = 4,
  CLSKIVEO_ROOT = 8
};

/// Flags of clskiveo_Init. Bits up to 0x7f are handed on to the components that the context stands on.
///
/// Who starts Zelk (qvx/zelk.h) first decides for the whole process whether it is for threads. So
/// CLSKIVEO_THREADED fails (1) while there is a context without threads, be it of this header, of clsss.h or
/// of clsinet.h.
enum {
  CLSKIVEO_THREADED = 0x1,        ///< the process has several threads
  CLSKIVEO_THREADS = 0x2,         ///< threaded, and a daemon's context may start threads of its own
  CLSKIVEO_NO_ZELK = 0x80,        ///< for work on profiles alone: no daemon is asked, no keys are loaded
  CLSKIVEO_TOLERANT = 0x100,      ///< go on without discovery, communication or keys when they fail
  CLSKIVEO_NO_DISCOVERY = 0x200,  ///< only daemons at known addresses
  CLSKIVEO_STDERR = 0x1000,       ///< alerts go to standard error
  CLSKIVEO_NO_ALERTS = 0x2000
};

/// Objects that the caller shares with a context. Each may be null, and the context never ends one.
typedef struct clskiveoinitparams {
  const char* log_name;  ///< of the client log that the context starts
  clskvxctx* tool;
  /// logf and tracef may be called after the context's end, while others use Zelk or the exception layer.
  const clscb* callbacks;
  const void* catalogue;  ///< this and the next two have no effect
  const void* message_file;
  const void* security;
  rd_cx* discovery;
  qvx_xml* xml;
  clsxdsigctx* signatures;
  uint64_t zelk;  ///< a context of qvx/zelk.h
  clsinetctx* network;
} clskiveoinitparams;

/// Makes a context. `parameters` may be null. On failure `*context` is null. A host without the node's
/// wallets (qvx/clskiveo_key.h) is a failure (1), unless the flags say that the context can do without keys.
QVX_API uint32_t clskiveo_Init(clskiveocx** context, uint32_t flags, uint32_t identity, int32_t trace_level,
                               const clskiveoinitparams* parameters);

/// Makes a new context that of the profile daemon: it opens the profile cache and, with CLSKIVEO_THREADS,
/// waits in the background for the cluster's registry. The process ends when the context's flags say that it
/// could do without discovery or communication.
QVX_API uint32_t clskiveo_InitDaemon(clskiveocx* context);

/// Ends a context. Release its profiles before: as long as there is one, the context isn't gone. Calls that
/// still wait for a daemon fail at once.
QVX_API void clskiveo_Term(clskiveocx* context);

/// Memory from the caller's own allocator. When there is none, the process ends.
QVX_API void* clskiveoAlloc(uint64_t size, clskiveocx* context);
QVX_API void clskiveoFree(void* memory, clskiveocx* context);

/// 0 to 6; a higher level counts as 6.
QVX_API uint32_t clskiveo_setTraceLevel(clskiveocx* context, uint32_t level);
QVX_API uint32_t clskiveo_getTraceLevel(clskiveocx* context);

/// Write a line of at most 10,239 characters to the caller's trace (the function's name may be null) or
/// log. The library's own, which contexts without `callbacks` have, keep 1,023. Always 0.
QVX_API uint32_t clskiveo_Tprintf(clskiveocx* context, const char* function, uint32_t level,
                                  const char* format, ...) QVX_PRINTF(4, 5);
QVX_API uint32_t clskiveo_Eprintf(clskiveocx* context, const char* format, ...) QVX_PRINTF(2, 3);

/// Trace an error of the operating system below a title (may be null), with `flags` 1 also the name of its
/// category; and an XML node with all that is in it.
QVX_API void clskiveo_Tslos(clskiveocx* context, const char* function, uint32_t level, const slosError* error,
                            uint32_t flags, const char* title);
QVX_API void clskiveo_Txml(clskiveocx* context, const char* function, uint32_t level, qvx_xml* xml,
                           const char* label, const qvx_xml_node* node, uint32_t flags);

// What the context stands on; it stays the context's. 1 when there is none.

QVX_API uint32_t clskiveo_getXMLcx(clskiveocx* context, qvx_xml** xml);
QVX_API uint32_t clskiveo_getZELKcx(clskiveocx* context, uint64_t* zelk);
QVX_API uint32_t clskiveo_getRDcx(clskiveocx* context, rd_cx** discovery);

/// What messages to the daemon and access to URLs need: nothing but a pointer that is not null.
QVX_API uint32_t clskiveo_getXMLSOAPcx(clskiveocx* context, void** soap);
QVX_API uint32_t clskiveo_getXMLURLcx(clskiveocx* context, void** url);

/// 1 after clskiveo_InitDaemon.
QVX_API uint32_t clskiveo_getInDaemon(clskiveocx* context);

// Mutexes of the caller; they are not recursive. 3 in a context without threads.

QVX_API uint32_t clskiveoLockCreate(clskiveocx* context, pthread_mutex_t* lock);
QVX_API uint32_t clskiveoLockDestroy(clskiveocx* context, pthread_mutex_t* lock);
QVX_API uint32_t clskiveoLock(clskiveocx* context, pthread_mutex_t* lock);
QVX_API uint32_t clskiveoUnlock(clskiveocx* context, pthread_mutex_t* lock);

#endif

#ifndef QVX_CLSSS_H
#define QVX_CLSSS_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/clsu_debug.h"
#include "qvx/export.h"
#include "qvx/scls_pid.h"
#include "qvx/slos.h"

// Client of the node's synchronization-services daemon: contexts. Groups (qvx/clssgs.h), locks (qvx/clssls.h)
// and nodes (qvx/clssns.h) all need one.
//
//   clsssctx* context;
//   clsssinitrec record = {.allocate = clsuslmmalloc, .release = clsuslmfree};  // of qvx/clsu.h
//   uint16_t version[2] = {2, 1};
//   if (clsssinit(&error, &context, version, &record, CLSSS_CONNECT) == CLSSRET_SUCCESS) ...
//   clsssterm(&error, context);
//
// `error` may be null. All contexts of a process share one connection to the daemon; when that is lost, all
// of them must end before the process can connect again. Any number of threads may use a context. A forked
// process has no part in its parent's contexts, groups and locks: it makes its own, whatever its parent's
// threads do.
//
// Calls without a time limit wait for a daemon that is stopped until it goes on. Only who tries for a lock or
// ends a context gives up after five seconds.
//
// A daemon counts only when it runs as root, as the caller's own account or as that of the state directory's
// owner, or administers the stack (scls_iddb_has_ha_privs); others are CLSSRET_COMM. The daemon asks for the
// caller's account, which must have a name.
//
// Who starts the communication library first decides whether it is for threads. A program that calls
// clskiveo_Init with CLSKIVEO_THREADED, or zelkInitializeF with ZELK_THREADED, after clsssinit gives that
// CLSSS_THREADED. In the other order, clsssinit with CLSSS_THREADED answers CLSSRET_COMM when the library was
// started without threads.

/// What the functions of the client answer, unless they say otherwise. The codes without an explanation here
/// mean something else in each call.
enum clssret {
  CLSSRET_SUCCESS = 0,
  CLSSRET_FAILURE = 1,
  CLSSRET_VENDOR = 2,  ///< the vendor's cluster manager is missing or failed
  CLSSRET_COMM = 3,    ///< no connection to the daemon, or an answer that makes no sense
  CLSSRET_NOMEM = 4,
  CLSSRET_NAMELEN = 5,  ///< the name is too long
  CLSSRET_RANGE = 6,    ///< no such node or member number, or the group is full
  CLSSRET_LIMIT = 7,    ///< more members than a group can have
  CLSSRET_8 = 8,
  CLSSRET_9 = 9,
  CLSSRET_NOSTATUS = 10,
  CLSSRET_11 = 11,
  CLSSRET_NOTFOUND = 12,  ///< the daemon doesn't know that node, member or share
  CLSSRET_TOOSMALL = 13,  ///< the buffer is too small; where a length is returned, it's the one needed
  CLSSRET_INUSE = 14,
  CLSSRET_NOACCESS = 15,  ///< the caller lacks the right
  CLSSRET_BADARG = 16,    ///< a wrong argument, or a context or handle that is none (any more)
  CLSSRET_BUSY = 17,
  CLSSRET_NOTSUPPORTED = 19,
  CLSSRET_NOGROUP = 20,
  CLSSRET_REGISTRY = 21,  ///< the cluster's registry cannot be opened or read
  CLSSRET_SHUTDOWN = 22,  ///< the daemon is shutting down
  CLSSRET_NOMSG = 23,     ///< nothing has come yet, or the time limit passed
  CLSSRET_24 = 24,
  CLSSRET_REFUSED = 26,  ///< not in the state that the node or the registration is in
  CLSSRET_27 = 27,
};

typedef struct clsssctx clsssctx;

/// Functions of the caller that get messages or are handed to the vendor's cluster manager. Each may be null.
typedef struct clsssfunctions {
  clsuwriter print;
  clsuwriter trace;
  void (*others[23])(void);
} clsssfunctions;

/// What a context is made with.
typedef struct clsssinitrec {
  void* memory_context;                           ///< first argument of the next two
  void* (*allocate)(void* context, size_t size);  ///< for what is handed to the caller
  void (*release)(void* context, void* memory);
  void* thread_context;             ///< not needed
  const scls_pid* process;          ///< the process that the caller works for; may be null
  uint32_t functions_size;          ///< 200
  const clsssfunctions* functions;  ///< copied; may be null
  void* functions_context;          ///< their first argument
} clsssinitrec;

// Flags of clsssinit. CLSSS_THREADED and those below it count only in the process's first context.
#define CLSSS_CONNECT 0x1u          ///< fail without the daemon, as without any of the first five
#define CLSSS_CONNECT_ONLY 0x2u     ///< the same, and not together with CLSSS_VENDOR_ONLY
#define CLSSS_MAY_CONNECT 0x4u      ///< go on without the daemon, unless one of the two above is given
#define CLSSS_VENDOR_ONLY 0x20u     ///< fail without the vendor's cluster manager, go on without the daemon
#define CLSSS_VENDOR 0x40u          ///< use the vendor's cluster manager too, if there is one
#define CLSSS_EMULATION 0x80u       ///< a client in an emulated cluster, apart from others of the process
#define CLSSS_THREADED 0x200u       ///< waits can be ended with clssgspost
#define CLSSS_READ_REGISTRY 0x400u  ///< only read the cluster's registry
#define CLSSS_AGENT 0x10000u
#define CLSSS_MONITOR 0x20000u

/// Makes a context. Unless the process is connected, it connects to the daemon within two minutes, and waits
/// without limit to be let in. `version` is the caller's: 2 and 1. On failure `*context` is null:
/// CLSSRET_BADARG for flags that exclude each other, CLSSRET_COMM when the daemon isn't running,
/// CLSSRET_NOTSUPPORTED when it is older than 11.2, CLSSRET_11 when the cluster manager is not ready.
QVX_API uint32_t clsssinit(slosError* error, clsssctx** context, const uint16_t* version,
                           const clsssinitrec* record, uint32_t flags);

/// Leaves all groups, gives all locks back and ends the context, which may be null. A daemon that doesn't
/// answer holds it up for five seconds. Other threads that wait for events of the context's groups and locks
/// get a failure at once, those whose requests the daemon hasn't answered with the process's last context.
/// CLSSRET_FAILURE when the process's slot table was gone already.
QVX_API uint32_t clsssterm(slosError* error, clsssctx* context);

/// A test for tools: connects, joins a group, takes a lock, and tells each step through `print`, which may be
/// null. Answers the first failure but that of the group.
QVX_API uint32_t clssscheck(void* argument, clsuwriter print);

/// Sets how much is traced, 0 to 3, and the level of the vendor's cluster manager, in the upper half of
/// `vendor_level`. CLSSRET_FAILURE for no context, CLSSRET_VENDOR when the cluster manager refuses.
QVX_API uint32_t clssstrace(slosError* error, clsssctx* context, uint16_t level, int32_t vendor_level);

/// Sets how much the connection to the daemon traces. CLSSRET_FAILURE also without one.
QVX_API uint32_t clssstracezelk(clsssctx* context, uint16_t level);

typedef struct clsssconn clsssconn;

/// Sends a message of the daemon's protocol and waits for the answer of type `reply_type`, `limit`
/// milliseconds or without limit (0xffffffff). The request has its whole size in its first four bytes and its
/// type in the next two. `connection` is null for that of the process.
///
/// The daemon answers with the request's own type. When another `reply_type` is awaited, that answer gives
/// CLSSRET_COMM, and when neither comes in time, the process's connection ends: nobody could tell what comes
/// from answers to later requests.
///
/// With `*length` 0 the answer lies in new memory that clsssFreeBuffer gives back; otherwise `*reply` is a
/// buffer of that size, and CLSSRET_FAILURE means that the answer didn't fit. CLSSRET_NOMSG: the time passed.
QVX_API uint32_t clsssServerRPC(clsssctx* context, clsssconn* connection, const void* request,
                                uint16_t reply_type, void** reply, uint32_t* length, uint32_t limit);

/// `buffer` may be null.
QVX_API void clsssFreeBuffer(clsssctx* context, void* buffer);

#endif

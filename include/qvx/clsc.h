#ifndef QVX_CLSC_H
#define QVX_CLSC_H

#include <stdint.h>

#include "qvx/export.h"

// The message layer: whole messages between processes, over TCP or local sockets.
//
// A context (clscinit) owns blocks (clscugblmini); a block owns connections and is what a thread waits on.
// Connections are opened by clscconnect here, and answered by a server (qvx/clsc_server.h). Several handles
// can share one connection. Any thread may use any of them; threads that want speed take a block each.
// Handles are numbers: one that was given up finds nothing (status 5).
//
// An address is "(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=61003))" or
// "(ADDRESS=(PROTOCOL=IPC)(KEY=name))".
//
// IPC keys and proofs of accounts need the state directory, /var/lib/qvxruvogen11 or what QVX_STATE_DIR
// names, and the same one at both ends. Otherwise clients find no such key (9) and proofs fail (2); where its
// folders can't be written, clsclisten answers 3. Its owner can act as those who use it can, so root uses
// only one that nobody else can change: otherwise clsclisten answers 3, too, and clscconnect 9. After an
// upgrade of this library, restart all programs of a host that prove their accounts: new ones don't answer
// the challenges of those that still run the old one.
//
// A forked process has copies of its parent's connections. What comes there may reach either of the two, so a
// server that has a process for each client calls clscmute(connection, 1) before it forks and
// clscmute(connection, 0) in the child. The parent has copies of what had come before: it calls
// clscconquiesce(connection, 0) after the fork, and clscdisc once the child has ended. A connection on which
// the parent was just sending or receiving has ended in the child. A daemon that closes all its descriptors
// does so after it has forked and before its first call here: the layer can't do without those that it has
// opened since. Next the daemon opens /dev/null as 0, 1 and 2. Otherwise connections get these numbers, and
// what the daemon or this library prints goes to their peers.

typedef struct clscctx clscctx;
typedef struct clscugblm clscugblm;
typedef struct clsccon clsccon;

// A host that is gone is noticed after two minutes, and its TCP connections end then. Where something was on
// its way to it, that takes a quarter of an hour before Linux 6.15. A peer that lives may be silent and read
// nothing as long as it likes.

/// Statuses of all functions here.
#define CLSC_DONE 0u
#define CLSC_TIMEOUT 1u
#define CLSC_FAILED 2u
#define CLSC_NETWORK 3u
#define CLSC_MEMORY 4u
#define CLSC_BAD_ARGUMENT 5u  ///< or no such handle, or a call that the connection's flags don't allow
#define CLSC_NOT_ACTIVE 6u
#define CLSC_NO_MESSAGE 7u
#define CLSC_NO_EVENT 8u
#define CLSC_UNREACHABLE 9u
#define CLSC_DISCONNECTED 10u  ///< by the peer
#define CLSC_LOST 11u          ///< the connection failed with a transport error, or its host is gone
#define CLSC_TOO_LONG 12u      ///< the message is larger than the buffer
#define CLSC_NOT_AUTHORISED 14u
#define CLSC_NOT_READY 15u
#define CLSC_NAME_TOO_LONG 16u  ///< the user name does not fit its buffer
#define CLSC_ADDRESS_IN_USE 18u
#define CLSC_POSTED 19u  ///< the wait was ended by clscpostcon

/// The header that begins every message. The caller fills length, type and version; the layer fills the rest
/// when it sends, in the caller's memory.
typedef struct clscmsghdr {
  uint32_t length;  ///< of the whole message: 48 to 0x80000000
  uint16_t type;
  uint16_t flags;
  uint8_t version[4];
  uint32_t sequence;  ///< of the sending handle: from 2 on the first one of a connection, else from 1
  uint32_t reserved1;
  uint16_t connection;  ///< number of the sending handle
  uint16_t reserved2;
  uint32_t stamp;  ///< when the sending connection was made
  uint8_t reserved3[20];
} clscmsghdr;

/// Flags of clscconnect, clsclisten and clscanswer.
#define CLSC_CON_AUTHENTICATE 0x002u       ///< prove accounts right after connecting
#define CLSC_CON_AUTH_BACKGROUND 0x004u    ///< listeners: authenticate in the background
#define CLSC_CON_ASYNC_CONNECT 0x008u      ///< return at once; event 5 or clscwaitconnectcompl tells the end
#define CLSC_CON_LISTENER_OPTIONAL 0x010u  ///< a missing listener is nothing to report
#define CLSC_CON_MARK_FIRST 0x100u         ///< first messages of further handles carry header flag 0x0100
#define CLSC_CON_ASYNC_SEND 0x400u   ///< sends complete later and report through requests (qvx/clsc_send.h)
#define CLSC_CON_SEND_THREAD 0x800u  ///< sends may have a time limit; only in a threaded context

/// Takes a trace line: printf-like, with the caller's argument first. It may be called under a lock of the
/// layer and must not call the layer.
typedef void (*clsctracefn)(void* argument, const char* format, ...) QVX_PRINTF(2, 3);

/// Asked whether a user may connect; 0 refuses.
typedef int (*clscauthfn)(void* user_pointer, const char* user);

/// Starts the layer for its caller. Mode 1 is plain; in mode 2 each block has a thread that reads for it.
/// Without a trace function lines go to the diagnostic service, which the layer starts if nobody did: then
/// all processes share the log "clsc" in log/HOST/client below QUARVEX_HOME. The trace function and its
/// argument are those of the first context, and serve until the last one has ended: both must last so long. A
/// daemon starts the diagnostic service itself beforehand, with CLSD_INIT_THREAD: otherwise it stops when the
/// log's disk hangs.
QVX_API uint32_t clscinit(void* trace_argument, clsctracefn trace, clscctx** context, uint32_t mode);

/// Ends a context with all its blocks.
QVX_API void clscterm(clscctx* context);

/// Makes a block. Flag 0x4: no thread for it even in a threaded context.
QVX_API uint32_t clscugblmini(clscctx* context, clscugblm** block, uint32_t flags);

/// Ends a block with all its connections.
QVX_API uint32_t clscugblmterm(clscugblm* block);

/// 0 when the context is threaded, else 5. `flags` must be 0.
QVX_API uint32_t clscserverthrds(clscctx* context, void* unused, uint32_t flags);

/// Connects. The peer has to be a message layer too and introduce itself. `connection` is null unless it
/// answers 0. 9: nobody is there, the address is wrong, or the peer closed without a word. 2: any other
/// failure, also a refusal or a time-out. The name of a host is looked up in the call, also with
/// CLSC_CON_ASYNC_CONNECT.
///
/// `seconds` (0: no limit) counts only with CLSC_CON_AUTHENTICATE; without it the call waits as long as the
/// peer says nothing. Who wants a limit then connects with CLSC_CON_ASYNC_CONNECT.
///
/// With CLSC_CON_AUTHENTICATE, which both sides must use, the accounts are proved. A side that gives
/// `repository` learns the peer's account: its name is put into `user`, and `authorise` decides; without
/// `authorise` everybody may connect. A side that doesn't ask gives null and 0 for all of these. The
/// repository is any path of up to 458 characters, of which slash, backslash, dot and colon count twice.
///
/// Any user of a host can take the address of a server that is not running. A client that must know whom it
/// talks to gives `repository`, and the name in `user` is that of the account which the server runs under.
QVX_API uint32_t clscconnect(clscugblm* block, const char* address, void* user_pointer, clsccon** connection,
                             const char* repository, clscauthfn authorise, char* user, uint32_t user_size,
                             uint32_t seconds, uint32_t flags);

/// A further handle on the same connection. A server gets its own with this one's first message; it has to
/// answer it (event 3). A client of this layer has nobody who would take one, so it drops what a server sends
/// on its own. Only the end of the whole connection is told: a server answers before it gives a further
/// handle up, and who waits on one sets a limit.
QVX_API uint32_t clscconnectshr(clsccon* connection, void* user_pointer, clsccon** shared, uint32_t flags);

/// Waits for the end of an asynchronous connect in a threaded block: `limit` milliseconds, 0 looks only; flag
/// 0x20 waits without limit.
QVX_API uint32_t clscwaitconnectcompl(clsccon* connection, uint32_t limit, uint32_t flags);

/// The connection's own address as text, with flag 0x40 the peer's. 3 when it doesn't fit.
QVX_API uint32_t clscgetaddr(clsccon* connection, char* address, uint32_t size, uint32_t flags);

/// Replaces the user pointer that callbacks get.
QVX_API void clscsetpctx(clsccon* connection, void* user_pointer);

/// Sends a whole message and returns when the network has it, however long the peer doesn't read. 9 or 10
/// when the peer has closed, though the first message after that may still get 0. What it sent before can
/// still be received.
QVX_API uint32_t clscsend(clsccon* connection, void* message, uint32_t length);

/// Flags of clscreceive.
#define CLSC_RECEIVE_ONCE 0x10u   ///< look at the network once; not in a block with a thread of its own
#define CLSC_RECEIVE_BLOCK 0x20u  ///< wait without limit

/// Takes the next message. Waits at most `limit` milliseconds; 0 looks only. The poll interval is not used.
/// With 12 the buffer holds the beginning and the message stays. The buffer may be written although the call
/// fails.
QVX_API uint32_t clscreceive(clsccon* connection, void* message, uint32_t size, uint32_t limit,
                             uint32_t interval, uint32_t flags);

/// Gives a handle up; the last one ends the connection. With one of several the others go on: a message that
/// is just being sent on it still goes out, and the peer hears nothing.
QVX_API uint32_t clscdisc(clsccon* connection);

/// Stops all traffic on the whole connection, with flag 0x1 only on this handle unless it is the last one.
/// Messages that wait in a queue can still be received; what comes later is dropped. A listener takes no new
/// connections any more.
QVX_API uint32_t clscconquiesce(clsccon* connection, uint32_t flags);

#endif

#ifndef QVX_ZELK_H
#define QVX_ZELK_H

#include <stdint.h>

#include "qvx/clscb.h"
#include "qvx/export.h"
#include "qvx/zelk_codes.h"

// Communication between processes: over TCP, datagrams or local sockets, from any number of threads.
//
//   uint64_t context, endpoint, address;
//   zelkInitializeF(ZELK_HERE, NULL, 1);
//   zelkContextF(ZELK_HERE, &context, 1);
//   zelkAddressF(ZELK_HERE, context, &address, "tcp://127.0.0.1:5000", 0);
//   zelkEndpointF(ZELK_HERE, context, &endpoint, NULL, 0);
//   zelkConnectSyncF(ZELK_HERE, endpoint, address, 0);
//   zelkSendSyncF(ZELK_HERE, endpoint, 0, "hello", 5, NULL, 0);
//
// A context owns endpoints, addresses and containers. All are named by handles; one that was destroyed finds
// nothing, and no handle is used twice. The transports carry bytes: what was sent in one piece may arrive in
// several, unless both endpoints are made with ZELK_FRAMED.
//
// Ports can have names: "zelk://HOST:NAME" carries messages over TCP, and others connect to what the
// listener's attribute "name" then says. "zelkha://HOST:NAME" does the same, or goes over the
// high-availability layer (qvx/zelkha.h) when ZELKD_PASSTHROUGH is "false" at the library's start. Such names
// need the cluster's private network: README.md tells how to name one where the stack's daemons don't run.
//
// Synchronous calls wait without limit, unless their endpoint has one in milliseconds: its attributes
// "timeout.syncConnect", "timeout.syncSend", "timeout.syncRecv" and "timeout.syncAccept"
// (qvx/zelk_attribute.h). A signal ends neither these calls nor zelkWaitF. A program that is to stop at a
// signal waits with a limit, and looks after each wait whether the signal has come.
//
// A forked process has copies of its parent's endpoints. What comes there may reach either of the two: a
// server that has a process for each client forks first, and lets the child accept. A connection on which the
// parent was still sending has ended in the child, and when the parent disconnects or destroys an endpoint,
// its connection ends for both.
//
// Every call begins with the place that it is made from, for traces (ZELK_HERE), and answers a zelkret.

#define ZELK_HERE __func__, __FILE__, __LINE__

/// Flag of every call: a failure is thrown (qvx/clsk_try.h) in place of being returned.
#define ZELK_RETHROW 0x4000u

/// Flags of zelkInitializeF.
#define ZELK_THREADED 0x1u  ///< several threads use the library
/// The component of the stack that starts the library, one bit each from here on: css, evm, vorel, pegra,
/// kiveo, mdns, ctss, qruvod. For those that ZELK_BOOTSTRAP_HA names (1: css, 2: evm, ...) the
/// high-availability layer works before there is a daemon. Peers know a process by its component then, so
/// there may be one of each on a host: a second one cuts off the first.
#define ZELK_FIRST_COMPONENT 0x10000u

/// Flags of what is created.
#define ZELK_CONTEXT_THREADED 0x1u       ///< contexts: the default in a threaded library
#define ZELK_CONTEXT_CHECKED 0x4u        ///< contexts: refuse a second thread in one that isn't threaded
#define ZELK_CONTEXT_UNTHREADED 0x2000u  ///< contexts
#define ZELK_CONTEXT_FIRST 0x40000u      ///< the library's own, in place of a new one: never destroy it
#define ZELK_REUSE_ADDRESS 0x8000u       ///< endpoints
#define ZELK_POSTABLE 0x20000u           ///< endpoints and containers: zelkPostF may end waits
#define ZELK_FRAMED 0x20u  ///< endpoints: messages arrive as they were sent, one with each receive
/// With ZELK_FRAMED: messages of the message layer, as on endpoints of the type "clsc", without its
/// introduction.
#define ZELK_CLSC_MESSAGES 0x80000000u
/// Endpoints: one of many on a connection, which carries messages. Once it connects, others of its context
/// join it by the name that its attribute "shareName" gives. Joining asks nobody, so it succeeds also when
/// the peer's host is gone. The peer gets each as an accept on the endpoint that it accepted first, with its
/// first message: who joins has to speak first. With the type "clsc" the peer doesn't hear that one of
/// several has ended: who waits for its answer sets a limit. What one of them leaves unread holds up the
/// others only when it's more than the share of the connection, which clsc_server.h explains. What has come
/// of an unfinished message doesn't count.
#define ZELK_SHARED 0x10u
/// Endpoints that carry messages, on both sides: each new connection is authenticated before a caller gets
/// it. An endpoint whose attribute "authRepository" is set, to any path, challenges its peer, who must run on
/// the same host then; "userName" tells the account that has answered. All accounts get through: the caller
/// decides.
#define ZELK_AUTHENTICATED 0x10000u

/// Flags of zelkWaitF: what to report, all by default.
#define ZELK_WAIT_SENDS 0x100u
#define ZELK_WAIT_RECEIVES 0x200u
#define ZELK_WAIT_CONNECTS 0x400u
#define ZELK_WAIT_ACCEPTS 0x800u
#define ZELK_WAIT_PEEK 0x40u               ///< leave it for the next wait
#define ZELK_WAIT_IGNORE_POSTS 0x8000000u  ///< of synchronous calls, too
#define ZELK_WAIT_MANY 0x40000000u         ///< more than one record

/// Flags of zelkDestroyF.
#define ZELK_DESTROY_MEMBERS 0x800000u  ///< containers: with what they hold
#define ZELK_DESTROY_FORCED 0x80000000u

/// No time limit.
#define ZELK_INFINITE 0xffffffffu

/// What a wait reports.
typedef struct zelkreqinfo {
  void* req;      ///< tells requests apart
  uint32_t type;  ///< zelkreqtype
  uint64_t endp;
  uint32_t ret;    ///< how it went
  void* cookie;    ///< sends and connects: of the call, also null; others: of the endpoint
  uint64_t endpA;  ///< accepts: the new endpoint, which belongs to the caller now
  uint64_t addr;   ///< sends: the one given; connects: the endpoint's own, which names its peer
  char name[128];  ///< receives: the sender
  void* buf;       ///< sends: what was sent; receives: the data, for zelkReleaseBufferF
  uint32_t len;    ///< of the buffer
  uint32_t olen;   ///< bytes sent or received
} zelkreqinfo;

/// Starts the library, or counts one more user of it. `callbacks` may bring a trace writer; null for none.
/// Only that of the first user counts, and it is called until the last user has ended the library.
/// zelkretInitialization when it runs already, but not for threads.
QVX_API uint32_t zelkInitializeF(const char* func, const char* file, uint32_t line, const clscb* callbacks,
                                 uint32_t flags);

/// Ends the use of the library. The last one ends every context and waits until all threads have left them;
/// in a callback of the high-availability layer it returns at once, and the library ends after the callback
/// unless somebody has started it again. In a forked process it leaves its parent's connections alone. Its
/// failures are never thrown.
QVX_API uint32_t zelkShutdownF(const char* func, const char* file, uint32_t line, uint32_t flags);

// Objects
// ----------------------------------------------------------------------------------------------------------

QVX_API uint32_t zelkContextF(const char* func, const char* file, uint32_t line, uint64_t* ctx,
                              uint32_t flags);

/// `name`, or null for none yet:
///
///   tcp://HOST:PORT, ipc://NAME, npipe://NAME: connections.
///   clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=HOST)(PORT=PORT)): connections to peers of the message layer
///     (qvx/clsc.h). They carry its messages, each with its header; what is sent must lie in memory that can
///     be written, since the endpoint completes the headers. Made with ZELK_FRAMED they receive nothing.
///   udp://HOST:PORT: datagrams. Broadcasts reach endpoints that are bound to the subnet's broadcast address.
///   mcast://GROUP:PORT/ADDRESS: multicast, over the interface that has this IP address.
///   icmp://HOST: ICMP messages. What is received begins with its IP header.
///   inf://MAC:ADDRESS: an Ethernet interface of this host, whose attributes tell what is known of it. "inf"
///     has a list of all ("macList"). Endpoints carry IPv4 datagrams with their headers.
///
/// Hosts have IPv4 addresses. PORT is the number that its text begins with, modulo 65536: "80000" is 14464.
/// Without one it is 0, for which a listener gets a free port. Endpoints of the last two need privileges.
QVX_API uint32_t zelkAddressF(const char* func, const char* file, uint32_t line, uint64_t ctx, uint64_t* addr,
                              const char* name, uint32_t flags);

/// With a name the endpoint is bound to it.
QVX_API uint32_t zelkEndpointF(const char* func, const char* file, uint32_t line, uint64_t ctx,
                               uint64_t* endp, const char* name, uint32_t flags);

/// Makes something to wait on for many endpoints at once.
QVX_API uint32_t zelkContainerF(const char* func, const char* file, uint32_t line, uint64_t ctx,
                                uint64_t* cont, uint32_t flags);
QVX_API uint32_t zelkAssociateF(const char* func, const char* file, uint32_t line, uint64_t cont,
                                uint64_t obj, uint32_t flags);
QVX_API uint32_t zelkDissociateF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                 uint32_t flags);

/// Not implemented: answers zelkretNotImplemented.
QVX_API uint32_t zelkGetContainerF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                   uint64_t* cont, uint32_t flags);

/// Ends an object, a context with all that it owns. When the call returns, no buffer of the caller's is used
/// any more.
QVX_API uint32_t zelkDestroyF(const char* func, const char* file, uint32_t line, uint64_t obj,
                              uint32_t flags);

// Connections
// ------------------------------------------------------------------------------------------------------

QVX_API uint32_t zelkResolveF(const char* func, const char* file, uint32_t line, uint64_t addr,
                              uint32_t flags);
QVX_API uint32_t zelkBindF(const char* func, const char* file, uint32_t line, uint64_t endp, uint64_t addr,
                           uint32_t flags);
QVX_API uint32_t zelkListenF(const char* func, const char* file, uint32_t line, uint64_t endp,
                             uint32_t flags);

/// Starts to connect; a wait reports the end, also that nobody knows the host.
QVX_API uint32_t zelkConnectF(const char* func, const char* file, uint32_t line, uint64_t endp, uint64_t addr,
                              void* cookie, uint32_t flags);
QVX_API uint32_t zelkConnectSyncF(const char* func, const char* file, uint32_t line, uint64_t endp,
                                  uint64_t addr, uint32_t flags);
QVX_API uint32_t zelkAcceptSyncF(const char* func, const char* file, uint32_t line, uint64_t endp,
                                 uint64_t* accepted, uint32_t flags);
QVX_API uint32_t zelkDisconnectF(const char* func, const char* file, uint32_t line, uint64_t endp,
                                 uint32_t flags);

// Data
// -------------------------------------------------------------------------------------------------------------

/// Starts to send. The data isn't copied: it must stay as it is until a wait has reported the end. `addr`:
/// where a datagram goes, once it is resolved; 0 for what the endpoint is connected to. On a connection all
/// goes to its peer. A datagram that is longer than 10,240 bytes fails where it is received. When the peer
/// has left, sends fail, but what it said before can still be received: the end of the connection is reported
/// after that.
QVX_API uint32_t zelkSendF(const char* func, const char* file, uint32_t line, uint64_t endp, uint64_t addr,
                           const void* buf, uint32_t len, void* cookie, uint32_t flags);

/// After a time-out the data is still being sent, and a wait reports the end. `olen` may be null.
QVX_API uint32_t zelkSendSyncF(const char* func, const char* file, uint32_t line, uint64_t endp,
                               uint64_t addr, const void* buf, uint32_t len, uint32_t* olen, uint32_t flags);

/// Receives into `*buf`, or hands out a buffer when that is null: zelkReleaseBufferF takes it back. `olen`
/// and `name` (of the sender) may be null.
QVX_API uint32_t zelkRecvSyncF(const char* func, const char* file, uint32_t line, uint64_t endp, void** buf,
                               uint32_t len, uint32_t* olen, char* name, uint32_t name_size, uint32_t flags);

/// Gives received data back, before its context ends. After that the data is gone.
QVX_API uint32_t zelkReleaseBufferF(const char* func, const char* file, uint32_t line, void* buf,
                                    uint32_t flags);

/// Waits until an endpoint, or one in a container, has something to report. zelkretTimeout and zelkretPosted
/// come without records. Each wait reports a lost connection (zelkreqtypeDisconnect) anew until the endpoint
/// is destroyed. A host that is gone is noticed after two minutes: its TCP connections are lost then. Where
/// something was on its way to it, that takes a quarter of an hour before Linux 6.15.
QVX_API uint32_t zelkWaitF(const char* func, const char* file, uint32_t line, uint64_t obj,
                           zelkreqinfo* records, uint32_t nreq, uint32_t* creq, uint32_t timeout,
                           uint32_t flags);

/// Each post ends one wait on the object, or else one of the next two. No more are kept than the process has
/// threads. A post to an endpoint in a container is one to the container, which must be postable, too.
QVX_API uint32_t zelkPostF(const char* func, const char* file, uint32_t line, uint64_t obj, uint32_t flags);

// Diagnosis
// --------------------------------------------------------------------------------------------------------

/// Write all there is to know of an object, or of a received buffer, to the trace. Handle 0 is the library's
/// own context.
QVX_API uint32_t zelkDumpF(const char* func, const char* file, uint32_t line, uint64_t obj, uint32_t flags);
QVX_API uint32_t zelkDumpBufferF(const char* func, const char* file, uint32_t line, void* buf,
                                 uint32_t flags);

#endif

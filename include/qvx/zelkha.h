#ifndef QVX_ZELKHA_H
#define QVX_ZELKHA_H

#include <stdint.h>

#include "qvx/export.h"
#include "qvx/zelk_codes.h"

// The high-availability layer: connections between processes that live on while networks fail. Peers are
// known by the name of their process (haName) on a host, endpoints by the name of their port.
//
//   zelkInitializeF(ZELK_HERE, NULL, ZELK_THREADED);
//   zelkhaInitializeF(ZELK_HERE, &layer, 0);
//   zelkhaEndpointCreateF(ZELK_HERE, layer, &endpoint, 0, callback, 0);
//
// One side waits for others:
//
//   zelkhaGroupCreateF(ZELK_HERE, layer, &group, 0);
//   zelkhaGroupAssociateF(ZELK_HERE, layer, group, endpoint, 0);
//   zelkhaPublishF(ZELK_HERE, layer, endpoint, "port", 0);
//
// The other side connects:
//
//   zelkhaResolveF(ZELK_HERE, layer, endpoint, "host", "port", name, sizeof name, 0);
//   zelkhaConnectF(ZELK_HERE, layer, endpoint, "host", "port", name, 0, 0);
//
// The stack's Zelk daemon must run on each host. Bootstrap mode does without it: set the context's attribute
// "haBootstrap" to "true" before all else. Peers are then found by broadcast and multicast, on other hosts
// only, and callers must know their names (zelkhaRegisterF): zelkhaResolveF answers the caller's own.
// examples/lasting_connection.c does this.
//
// In bootstrap mode no two hosts may have the same name: a process aborts when it is called from a host that
// is named like its own. Containers count as hosts, too: those that share their host's network mostly share
// its name as well, and need a ZELK_HOST_NAME each.
//
// Each process of a host needs a name of its own. Peers take two of one name for one that has begun anew, and
// end the connections of the first. So ZELK_BOOTSTRAP_HA allows one process of each component on a host.
//
// What is sent in one piece arrives in one piece, and in order on each connection; connections take turns.
// One ends when its peer takes nothing for "haSendTime" (90 seconds), so it outlives any shorter failure of
// the network. When nothing is sent, a dead peer is noticed after "haLiveTime" (ten minutes) in bootstrap
// mode, otherwise when the daemon tells of it.
//
// Names of processes and hosts have at most 127 letters, or 255 in bootstrap mode. Calls refuse longer ones
// (zelkretBadArg). Of a port's name above 63 letters peers see the beginning and a digest.
//
// Any thread may call, also from a callback. But a callback must not wait: it doesn't publish, resolve or
// shut down, nor take a lock that another thread holds while it does one of these.
//
// Shut the context down before main returns. Otherwise callbacks go on while exit() destroys the program's
// static objects, and what was sent last may never arrive.
//
// A daemon goes into the background before it starts the threads. In a process that is forked later, calls on
// the context answer zelkretDaemonLost; a new context works, also that of endpoints named "zelkha://" when
// Zelk is started once more.
//
// Every call begins with the place that it is made from (ZELK_HERE) and answers a zelkret. With the flag
// ZELK_RETHROW a failure is thrown.

/// What a callback tells.
enum zelkhaRequestType {
  zelkhaRequestTypeSend = 0,
  zelkhaRequestTypeRecv = 1,
  zelkhaRequestTypeConnect = 2,
  zelkhaRequestTypeAccept = 3,      ///< a listener has a new connection: `endpId`
  zelkhaRequestTypeDisconnect = 4,  ///< the connection is over; `ret` says why
  zelkhaRequestTypeEndpClose = 5,   ///< the last one of an endpoint
  zelkhaRequestTypeMax = 6,
  zelkhaRequestTypeUnknown = 0x7fffffff,
};

/// Its name: a constant text, never null.
QVX_API const char* zelkhaRequestTypeTranslate(uint32_t type);

/// Valid during the callback only.
typedef struct zelkhaCbInfo {
  char addr[128];    ///< received data: the sender, "zelkha://HOST:PORT"
  uint64_t endpId;   ///< Accept: the new endpoint, which belongs to the callee now
  uint32_t reqType;  ///< zelkhaRequestType
  uint32_t ret;      ///< zelkret
  uint32_t len;      ///< of the data
  const void* data;
  uint64_t checksum;  ///< when traces want it, else 0
  uint32_t seq;       ///< number of the packet that the data came in
} zelkhaCbInfo;

/// Called by a thread of the layer, with no lock held. `context`: as the endpoint was given it; `cookie`:
/// that of the request that ends with this, or 0.
typedef void (*zelkhaCallback)(uint64_t context, uint64_t cookie, const zelkhaCbInfo* info);

/// Makes a context. Its threads start with the first endpoint, or with the first other call that needs them.
QVX_API uint32_t zelkhaInitializeF(const char* func, const char* file, uint32_t line, uint64_t* hctx,
                                   uint32_t flags);

/// Starts the threads and gives the process its name; null for that of the attribute "haName", or else a new
/// one. Does nothing when they run. After a failure the context can only be shut down.
QVX_API uint32_t zelkhaRegisterF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                 const char* name, uint32_t flags);

/// Ends all connections and the context with all its endpoints and groups. Returns when peers have what was
/// sent to them, when they have taken nothing for a second, or a second after "haSendTime".
QVX_API uint32_t zelkhaShutdownF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                 uint32_t flags);

// Endpoints
// --------------------------------------------------------------------------------------------------------

/// `callback` may be null: then nothing is told.
QVX_API uint32_t zelkhaEndpointCreateF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                       uint64_t* hendp, uint64_t context, zelkhaCallback callback,
                                       uint32_t flags);

/// What was sent still arrives. The handle ends with the callback of type EndpClose, which doesn't wait for
/// that. Flag 1: nothing that comes in until then is told. When the layer has lost its daemon, that callback
/// is part of the call, which then answers zelkretDaemonLost.
QVX_API uint32_t zelkhaEndpointCloseF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                      uint64_t hendp, uint32_t flags);

/// Has an endpoint of a group listen on a port and makes that known in the cluster. Waits for it.
QVX_API uint32_t zelkhaPublishF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                uint64_t hendp, const char* port, uint32_t flags);

/// Finds the process that has published a port on a host. Waits for the answer. What doesn't fit `len` bytes
/// is cut.
QVX_API uint32_t zelkhaResolveF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                uint64_t hendp, const char* host, const char* port, char* haName,
                                uint32_t len, uint32_t flags);

/// Has the layer find ways to a process before they are needed.
QVX_API uint32_t zelkhaMonitorF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                const char* host, const char* haName, uint32_t flags);

/// Starts to connect; the callback tells the end. An endpoint connects once. A port that is yet to be
/// published is waited for.
QVX_API uint32_t zelkhaConnectF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                uint64_t hendp, const char* host, const char* port, const char* haName,
                                uint64_t cookie, uint32_t flags);

/// Takes an endpoint that a callback has brought. Until then its events are kept.
QVX_API uint32_t zelkhaAcceptF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                               uint64_t hendp, uint64_t context, zelkhaCallback callback, uint32_t flags);

/// Starts to send a copy of the data: to a port, or on the connection when `host`, `haName` and `port` are
/// null. The callback tells when more may be sent, which is at once until "haNumSend" messages or 4 MiB are
/// on their way; whatever fails after that comes without a cookie. Messages above 77 MB go in packets that
/// are longer than most networks carry whole: where packets get lost, that can hold up all connections to the
/// peer for half a minute.
QVX_API uint32_t zelkhaSendF(const char* func, const char* file, uint32_t line, uint64_t hctx, uint64_t hendp,
                             const char* host, const char* haName, const char* port, const void* data,
                             uint32_t len, uint64_t cookie, uint32_t flags);

// Attributes, as text. `obj` is the context itself or an endpoint. The context has "haName", "haBootstrap",
// "haNumSend" and times in milliseconds ("haRetryTime"); endpoints have "name" and "peerName" (HOST:PORT),
// which can only be read. Without a daemon, interfaces that come back are looked for every
// "haInterfaceUpdateTime" (5000): with 1000, messages hardly pause when cables are pulled on two hosts in
// turn.
// ----------------------------------------------------------------------------------------------------------

QVX_API uint32_t zelkhaSetAttributeStringF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                           uint64_t obj, const char* name, const char* val, uint32_t len,
                                           uint32_t flags);

/// `olen` (or null): the bytes needed. With it a buffer that is too short is refused (zelkretMoreData),
/// without it the text is cut.
QVX_API uint32_t zelkhaGetAttributeStringF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                           uint64_t obj, const char* name, char* val, uint32_t len,
                                           uint32_t* olen, uint32_t flags);

// Groups hold the endpoints of one owner. Only an endpoint in a group takes connections; those belong to it
// too.
// ----------------------------------------------------------------------------------------------------------

QVX_API uint32_t zelkhaGroupCreateF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                    uint64_t* hgroup, uint32_t flags);

/// Its endpoints take no more connections, and their owner is no more told when they are closed.
QVX_API uint32_t zelkhaGroupDestroyF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                     uint64_t hgroup, uint32_t flags);
QVX_API uint32_t zelkhaGroupAssociateF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                       uint64_t hgroup, uint64_t hendp, uint32_t flags);

/// Closes the endpoint.
QVX_API uint32_t zelkhaGroupDissociateF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                                        uint64_t hendp, uint32_t flags);

#endif

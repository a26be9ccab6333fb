#ifndef QVX_CLSC_SEND_H
#define QVX_CLSC_SEND_H

#include "qvx/clsc.h"

// Sends with a time limit, and sends that complete later. On a connection with CLSC_CON_ASYNC_SEND each send
// makes a request: the message belongs to the layer until the request is complete, or clscdisc has returned.

typedef struct clscsendrqh clscsendrqh;

/// As clscsend, with a limit in seconds on a connection with CLSC_CON_SEND_THREAD; 1 when it passed, which
/// may be a second late. If a part was sent by then, the connection is over: the peer learns that from
/// clscdisc. `value` is not used.
QVX_API uint32_t clscsendtimed(clsccon* connection, void* message, uint32_t length, uint32_t seconds,
                               uint32_t value);

/// The general form. `request` must be given exactly on a connection with CLSC_CON_ASYNC_SEND and without
/// CLSC_CON_SEND_THREAD. It tells how the send ended; without one, the connection had failed before.
QVX_API uint32_t clscsendx(clsccon* connection, void* message, uint32_t length, clscsendrqh** request,
                           uint32_t seconds, uint32_t value);

/// Takes the oldest complete request of a handle; null when there is none. `flags` must be 0. After clscdisc
/// it gives out what is left, with 6 for what was not sent; who takes such a request must free it.
QVX_API uint32_t clscsendcompl(clsccon* connection, clscsendrqh** request, uint32_t flags);

/// The request's status. `state` is 0 new, 1 started, 2 complete; `user_pointer` may be null.
QVX_API uint32_t clscsendstatus(clscsendrqh* request, uint32_t* state, void** message, void** user_pointer);

/// Frees a complete request; the message stays the caller's. `flags` must be 0.
QVX_API uint32_t clscsendrqhdest(clscsendrqh* request, uint32_t flags);

#endif

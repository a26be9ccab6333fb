#ifndef QVX_CLSC_SELECT_H
#define QVX_CLSC_SELECT_H

#include "qvx/clsc.h"

// Waiting for many connections at once.

/// What a select callback is told.
#define CLSC_EVENT_CONNECTION 1u     ///< of a listening handle: clscanswer has one
#define CLSC_EVENT_MESSAGE 2u        ///< clscreceive has a message, or tells why the connection ended
#define CLSC_EVENT_SHARED 3u         ///< of a listening handle: a further handle on a connection that exists
#define CLSC_EVENT_AUTHENTICATED 4u  ///< of the new handle: clscauthcheck tells the outcome
#define CLSC_EVENT_CONNECTED 5u      ///< an asynchronous connect ended
#define CLSC_EVENT_SENT 6u           ///< clscsendcompl has a request

/// Runs in the thread that selects, without any lock of the layer: it may call everything here.
typedef void (*clscselectfn)(clsccon* connection, uint32_t event, clscugblm* block, void* user_pointer);

/// Wait. In a block without a thread of its own the limit does not count then.
#define CLSC_SELECT_BLOCK 0x20u
/// End when everybody was served once, also where more waits: one event for each handle, and for each
/// connection that waits at a listener.
#define CLSC_SELECT_ONE 0x40u

/// Waits at most `limit` milliseconds (0: none) for events and tells them to the callback. 0 there were
/// events, or without a callback there are; 1 time-out; 8 nothing, or clscpost; 5 nothing to wait for. The
/// poll interval is not used. In a block that has a thread of its own it never waits without a callback, and
/// without connections it times out at once.
///
/// Each handle is served once before any of them is served again. The call ends with what waited when it
/// began, or after the limit or a post, but not before everybody was served once. An event whose callback
/// takes nothing is told again by the next call. A wait also ends when the last connection of the block does.
QVX_API uint32_t clscselect(clscugblm* block, clscselectfn callback, uint32_t limit, uint32_t interval,
                            uint32_t flags);

/// Ends a clscselect that waits, or else the next one; in a plain context also a clscanswer that waits. Each
/// post ends one: a call that has events to tell leaves it to the next, and so does one that only looks in a
/// block with a thread of its own. So as many posts as there are threads end them all, also when they are at
/// work. More would end later waits; no more are kept than the process has threads.
QVX_API uint32_t clscpost(clscugblm* block);

/// Ends a clscreceive or clscanswer that waits on this handle, or else the next one that finds nothing. As
/// many posts are kept as with clscpost. Only in a threaded context.
QVX_API uint32_t clscpostcon(clsccon* connection);

/// Stops reading from a connection, or taking new ones on a listener; 0 goes on.
QVX_API uint32_t clscmute(clsccon* connection, int mute);

#endif

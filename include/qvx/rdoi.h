#ifndef QVX_RDOI_H
#define QVX_RDOI_H

#include "qvx/rdsi.h"

// Running operations. An instance lives until its caller destroys it; a registration ends with it.
//
// When the DNS-SD responder was restarted, a search reports anew what is there, and nothing of what has gone
// meanwhile.

typedef struct rdoi rdoi;

enum {
  RDOP_REGISTER = 1,        ///< needs a port; a name that is taken gets " #2" at its end
  RDOP_UNREGISTER,          ///< ends a registration of the same context, named by the same fields
  RDOP_CONFIRM,             ///< does nothing with DNS-SD
  RDOP_FIND_SERVICE_TYPES,  ///< results come as `text`
  RDOP_FIND_SERVERS,        ///< results come as `found`, with the text "found" or "lost"
  RDOP_FIND_DETAILS         ///< takes what a server search has found, and adds host, port and attributes
};

/// Told of each result, on the thread that works. `found` holds until it returns (rdsi_Clone keeps it); null
/// when the operation failed, with the reason in `state`. 0 accepts the result, RDRET_INUSE keeps the
/// operation going, anything else ends it.
typedef uint32_t (*rdoi_callback)(void* user, rdoi* instance, rdsi* found, const char* text, uint32_t state,
                                  uint32_t operation);

/// RDRET_INUSE from inside the instance's own callback. Null is ignored.
QVX_API uint32_t rdoi_Destroy(rdoi* instance);

/// Milliseconds without a report after which the instance counts as expired; 0 for never. Nothing is done
/// then: the caller decides.
QVX_API uint32_t rdoi_SetTTL(rdoi* instance, uint32_t milliseconds);
QVX_API uint32_t rdoi_GetTTL(rdoi* instance, uint32_t* milliseconds);
QVX_API uint32_t rdoi_IsExpired(rdoi* instance, uint32_t* expired);

// Millisecond ticks, 0 for what has not happened.

QVX_API uint32_t rdoi_GetCreateTime(rdoi* instance, uint32_t* tick);
QVX_API uint32_t rdoi_GetFirstWorkTime(rdoi* instance, uint32_t* tick);
QVX_API uint32_t rdoi_GetLastCallbackTime(rdoi* instance, uint32_t* tick);

QVX_API uint32_t rdoi_GetOp(rdoi* instance, uint32_t* operation);
QVX_API uint32_t rdoi_GetState(rdoi* instance, uint32_t* state);  ///< RDRET_INUSE while it goes on
QVX_API uint32_t rdoi_GetUsrp(rdoi* instance, void** user);
QVX_API uint32_t rdoi_GetSI(rdoi* instance, rdsi** identifier);
QVX_API uint32_t rdoi_GetCtx(rdoi* instance, rd_cx** context);

/// 0 once there was any report, else RDRET_NO_SERVER_FOUND.
QVX_API uint32_t rdoi_ServerFound(rdoi* instance);

/// Inside the callback: the index of the interface that the result came from.
QVX_API uint32_t rdoi_GetSourceId(rdoi* instance, uint32_t* source);
QVX_API uint32_t rdoi_Show(rdoi* instance);
QVX_API uint32_t rdoi_Format(void* argument, rdl* list, rdle* element);  ///< for lists of instances

// For programs that find services in a way of their own and report them through an instance, as providers do.

/// An instance that no provider works on. Null without identifier or for an unknown operation.
QVX_API rdoi* rdoi_Create(rd_cx* context, uint32_t operation, rdsi* identifier, rdoi_callback callback,
                          void* user);

/// Notes the time of the first call. `unused` is not looked at.
QVX_API uint32_t rdoi_SetWorked(rdoi* instance, uint32_t unused);

/// Reports a result and answers what the callback did. The state changes only for a `provider` that works on
/// the instance; null is none.
QVX_API uint32_t rdoi_Complete(rdoi* instance, rdsi* found, rdp* provider, const char* text, uint32_t state,
                               uint32_t no_callback);

#endif

#ifndef QVX_RD_H
#define QVX_RD_H

#include <stdarg.h>

#include "qvx/rdl.h"
#include "qvx/rdoi.h"
#include "qvx/rdret.h"
#include "qvx/rdsi.h"

// Resource discovery: services are registered under identifiers and found again. A context holds all that
// belongs to a caller; operations go on while one thread drives it with rd_cxWork or rd_cxWorkloop. There is
// one provider, DNS-SD, which needs the host's Avahi daemon. examples/find_service.c shows the whole road.
//
// While a thread is in one of these two calls, others may do nothing with the context but stop it (rd_cxStop,
// rd_cxStoploop). Begin and end operations in callbacks, or between the calls.
//
// What is found was published by whoever is in the network: nobody has checked that it's true. A host that
// vanishes without a word is found for some minutes yet, and a search for details of its services may never
// answer.
//
//   rd.h    contexts, and starting operations
//   rdsi.h  service identifiers
//   rdoi.h  running operations
//   rdl.h   lists and their elements
//   clsrd.h callbacks for programs that have none
//
// Results are those of qvx/rdret.h. An invalid handle ends the process, and so does want of memory. Only what
// is said to may be null. Texts that are handed out are released with rd_cxStrFree.

/// A clscb whose last words are used too. Functions may be null. logf and tracef may be called after the
/// context's end, while others use the exception layer (qvx/clsk.h).
typedef struct rdcb {
  uint32_t magic1, magic2;
  uint64_t version;
  void* memctx;
  void* (*allocf)(void* memctx, size_t size);
  void (*freef)(void* memctx, void* memory);
  void (*logf)(void* logctx, const char* format, ...) QVX_PRINTF(2, 3);
  void* logctx;
  void (*tracef)(void* tracectx, void* component, uint32_t level, const char* format, ...) QVX_PRINTF(4, 5);
  void* tracectx;
  void (*waitf)(void* waitctx, uint32_t milliseconds);  ///< every wait of the work loops
  void* waitctx;
  void (*notifyf)(void* notifyctx, const char* errors);  ///< told of every error that is recorded
  void* notifyctx;
  uint64_t reserved[2];
} rdcb;

enum {
  RD_THREADED = 0x1,           ///< the process has several threads
  RD_CHECK = 0x4,              ///< check all lists with every trace call, where one thread uses the context;
                               ///< RD_DEBUG=true does the same
  RD_THROW = 0x80,             ///< failures are thrown as errors of the exception layer
  RD_NEEDS_RESPONDER = 0x100,  ///< the DNS-SD provider can't start without the host's responder
  RD_NO_RECONNECTION = 0x200,  ///< what a lost responder ended isn't begun again
  RD_KEEP_TRYING = 0x400       ///< operations wait until there is a responder
};

#define RD_NO_LIMIT 0xFFFFFFFEu

/// Makes a context. `callbacks` may be null: then memory comes from malloc and nothing is written. `nls` is
/// not used. `trace_level` is that of the component "RD", unless the program has registered it before, as
/// clsrdInitialize does; rd_cxSetTraceLevel changes it. For RD_THROW the program must have called clskInit.
QVX_API uint32_t rd_cxInit(rd_cx** context, void* user, uint32_t flags, uint32_t trace_level,
                           const rdcb* callbacks, const void* nls);

/// Ends a context and everything that was made with it, services that are registered included. With RD_THROW
/// it then throws the errors that the thread still has. It may be called inside a callback, and nobody is
/// called back any more. Services and memory then go when the call that works returns, so the functions for
/// memory must last until then.
QVX_API uint32_t rd_cxTerm(rd_cx* context);

/// Both start an operation (RDOP_...). The identifier stays the caller's; the provider may bring its fields
/// into a standard form. The caller ends the instance with rdoi_Destroy. Until then somebody must work now
/// and then: the host's system bus keeps in its memory what nobody reads. `callback` may be null. A responder
/// that hangs holds them for 25 seconds, which is the time limit of its bus; sometimes rd_cxWork, too. With
/// RD_KEEP_TRYING they wait until there is a responder, or answer RDRET_INTR after rd_cxStop.
QVX_API uint32_t rd_cxRegister(rd_cx* context, rdsi* identifier, uint32_t operation, rdoi_callback callback,
                               void* user, rdoi** instance);
QVX_API uint32_t rd_cxFind(rd_cx* context, uint32_t operation, rdsi* identifier, rdoi_callback callback,
                           void* user, rdoi** instance);

/// Type 1: domains to search, 2: domains to register in. Null and 0 when no provider is ready, RDRET_ERR from
/// one that doesn't know them, as that for DNS-SD.
QVX_API uint32_t rd_cxFindDomains(rd_cx* context, uint32_t type, rdl** domains);

/// Works for `limit` milliseconds. RDRET_INTR when rd_cxStop ended it, which then ends each call at once
/// until another operation begins outside of callbacks. 55 when no provider is ready. Without a responder it
/// answers RDRET_PROVIDER_NOT_FOUND at once: whoever calls it in a loop must wait then.
QVX_API uint32_t rd_cxWork(rd_cx* context, uint32_t limit);

/// Works until rd_cxStoploop. That may also come first, and then counts until another operation begins
/// outside of callbacks. Any thread may stop.
QVX_API uint32_t rd_cxWorkloop(rd_cx* context);
QVX_API uint32_t rd_cxStoploop(rd_cx* context);
QVX_API uint32_t rd_cxStop(rd_cx* context);
QVX_API uint32_t rd_cxWait(rd_cx* context, uint32_t milliseconds);

/// How many seconds answers should be gathered: 3, or what _QVX_RD_GATHER_DELAY_SECS says (1 to 60).
QVX_API uint32_t rd_cxGetGatherDelay(rd_cx* context);

QVX_API uint32_t rd_cxCreateSI(rd_cx* context, rdsi** identifier);

/// Reads the text form of an identifier (qvx/rdsi.h). After a failure the caller still destroys what
/// `*identifier` holds. `option` is not used.
QVX_API uint32_t rd_cxStringToSi(rd_cx* context, uint32_t option, const char* text, rdsi** identifier);

/// Makes an identifier from its parts; only universe and service type are needed. `attributes` ends with
/// null. After a failure the caller still destroys what `*identifier` holds.
QVX_API uint32_t rd_cxAssembleSi(rd_cx* context, const rdtext* universe, const rdtext* service_type,
                                 const rdtext* protocol, const rdtext* domain, const rdtext* host,
                                 uint32_t port, const rdattribute* const* attributes,
                                 const rdtext* universe_part, rdsi** identifier);

/// Null for the universes "any", "all" and "service", which every provider serves.
QVX_API uint32_t rd_cxGetProviderByUniverse(rd_cx* context, const char* universe, rdp** provider);

/// Whether a provider is ready to serve the universe. With `record` 1 a failure is recorded.
QVX_API uint32_t rd_cxValidateUniverse(rd_cx* context, const rdtext* universe, uint32_t record);
QVX_API uint32_t rd_cxProviderValidateProtocol(rd_cx* context, const char* protocol,
                                               const char* const* supported);

typedef struct rdproperty {
  const char *name, *description, *value;
} rdproperty;

/// What a provider tells of itself: elements of type RDLET_NVPTR that point to rdproperty. The list stays the
/// provider's.
QVX_API uint32_t rdp_GetPropertyList(rdp* provider, rdl** properties);

/// A copy of one property's value; null, and 0 all the same, when there is none of that name.
QVX_API uint32_t rdp_GetProperty(rdp* provider, const char* name, char** value);

QVX_API uint32_t rd_cxGetListList(rd_cx* context, rdl** list);
QVX_API uint32_t rd_cxGetSIList(rd_cx* context, rdl** list);
QVX_API uint32_t rd_cxGetOIList(rd_cx* context, rdl** list);
QVX_API uint32_t rd_cxGetUniverseList(rd_cx* context, rdl** list);
QVX_API uint32_t rd_cxGetProtoList(rd_cx* context, rdl** list);
QVX_API uint32_t rd_cxGetUsrp(rd_cx* context, void** user);
QVX_API uint32_t rd_cxGetFlags(rd_cx* context);
QVX_API uint32_t rd_cxIsSanityCheckingEnabled(rd_cx* context);
QVX_API void rd_cx_check(rd_cx* context);        ///< ends the process when this is no context
QVX_API uint32_t rd_cxValidTag(rd_cx* context);  ///< 1 for a valid context; never ends the process
QVX_API const char* rd_cxGetOpStr(rd_cx* context, uint32_t operation);
QVX_API const char* rd_cxErrorToString(rd_cx* context, uint32_t code);

/// Both write a text, cut to the buffer, and answer its length, as `length` does.
QVX_API uint32_t rd_cxGetVersion(rd_cx* context, char* buffer, uint32_t size, uint32_t* length);
QVX_API uint32_t rd_cxGetBanner(rd_cx* context, const char* prefix, uint32_t status, uint32_t with_date,
                                char* buffer, uint32_t size, uint32_t* length);

QVX_API uint32_t rd_cxStrFree(rd_cx* context, char* text);

// Lines like discovery's own: traces up to the context's level, and errors. The answer is the line's length,
// 0 when none was written.

QVX_API uint32_t rd_cxTprintf(rd_cx* context, const char* function, uint32_t level, const char* format, ...)
    QVX_PRINTF(4, 5);
QVX_API uint32_t rd_cxTvprintf(rd_cx* context, const char* function, uint32_t level, const char* format,
                               va_list arguments) QVX_PRINTF(4, 0);
QVX_API uint32_t rd_cxEprintf(rd_cx* context, const char* function, const char* format, ...) QVX_PRINTF(3, 4);
QVX_API uint32_t rd_cxEvprintf(rd_cx* context, const char* function, const char* format, va_list arguments)
    QVX_PRINTF(3, 0);

/// The text of a message of discovery, cut to the buffer; RDRET_BADPARAM when there is none.
QVX_API uint32_t rd_cxGetMessage(rd_cx* context, uint32_t number, char* buffer, uint32_t size);

/// What went wrong last, or null. The text is the context's, until its next call that works or another
/// failure is asked for.
QVX_API const char* rd_cxGetErrStr(rd_cx* context);
QVX_API uint32_t rd_cxClearError(rd_cx* context);
QVX_API uint32_t rd_cxSetHandlingError(rd_cx* context, uint32_t value);

/// The level of the component "RD"; 0 while the diagnostic service is not running.
QVX_API uint32_t rd_cxSetTraceLevel(rd_cx* context, uint32_t level);
QVX_API uint32_t rd_cxGetTraceLevel(rd_cx* context, uint32_t* level);

#endif

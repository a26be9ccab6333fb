#ifndef QVX_CLSDNSSD_H
#define QVX_CLSDNSSD_H

// DNS-SD with waiting calls, for callers without a loop of their own. Failures are thrown as errors of
// facility "CLSDNSSD" (qvx/clsk_try.h), so the exception layer must be started; the error's name ends with
// the number that clsdnssdErrorToQuarvex gives. A context serves one thread at a time.

#include "qvx/clscb.h"
#include "qvx/dns_sd.h"

typedef struct clsdnssdctx clsdnssdctx;

/// A new context. `language`, `nls` and `formatter` are not used and may be null. Trace levels are 0 to 6.
QVX_API clsdnssdctx* clsdnssdInitialize(const clscb* callbacks, const void* language, const void* nls,
                                        const void* formatter, int32_t trace_level);

/// Ends a context. What was opened with it must be freed before. Always 0.
QVX_API uint32_t clsdnssdTerminate(clsdnssdctx* context);

/// Levels outside 0 to 6 become the nearest of these. Always 0.
QVX_API uint32_t clsdnssdSetTraceLevel(clsdnssdctx* context, int32_t level);

/// A connection to register records with, freed with clsdnssdFreeServiceReference.
QVX_API DNSServiceRef clsdnssdCreateConnection(clsdnssdctx* context);

typedef void (*clsdnssdRegistered)(void* argument);

/// Registers a record and waits until the responder has done so. `callback` may be null. As long as the
/// record lasts, give the connection to DNSServiceProcessResult now and then: the host's system bus keeps in
/// its memory what nobody reads.
QVX_API DNSRecordRef clsdnssdRegisterRecord(clsdnssdctx* context, DNSServiceRef connection,
                                            DNSServiceFlags flags, uint32_t interface_index,
                                            const char* full_name, uint16_t type, uint16_t record_class,
                                            uint16_t length, const void* data, uint32_t ttl,
                                            clsdnssdRegistered callback, void* argument);

/// Withdraws a record. Returns normally when the responder is gone, as the record is then too.
QVX_API void clsdnssdRemoveRecord(clsdnssdctx* context, DNSServiceRef connection, DNSRecordRef record,
                                  DNSServiceFlags flags);

/// Asks for records and gives each answer to `callback`, on this thread. Returns when the answers stop
/// coming, at the latest after `limit` microseconds; with 0 it waits for the first one, however long. The
/// query stays open until the caller frees the reference with clsdnssdFreeServiceReference.
QVX_API DNSServiceRef clsdnssdQueryRecord(clsdnssdctx* context, DNSServiceFlags flags,
                                          uint32_t interface_index, const char* full_name, uint16_t type,
                                          uint16_t record_class, DNSServiceQueryRecordReply callback,
                                          void* argument, uint32_t limit);

/// Both close a reference.
QVX_API void clsdnssdCancel(clsdnssdctx* context, DNSServiceRef reference);
QVX_API void clsdnssdFreeServiceReference(clsdnssdctx* context, DNSServiceRef reference);

/// Writes the message for a DNS-SD error, cut to the buffer, and returns the buffer. `context` may be null.
QVX_API char* clsdnssdGetErrorMessage(clsdnssdctx* context, DNSServiceErrorType code, char* buffer,
                                      size_t size);

/// The number of that message: 0 to 22, or 3999 for an unknown code.
QVX_API uint32_t clsdnssdErrorToQuarvex(DNSServiceErrorType code);

/// 1 when the reference has something to process, 0 when it has nothing within `limit` microseconds (0 waits
/// without limit) or when waiting fails.
QVX_API uint32_t sclsdnssdWaitOnReference(clsdnssdctx* context, DNSServiceRef reference, uint32_t limit);

/// 1 when this host has no DNS-SD responder running, or none that answers: that takes 25 seconds to find out.
QVX_API uint32_t sclsdnssdServiceStopped(void);

#endif

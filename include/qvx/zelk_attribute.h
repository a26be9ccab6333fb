#ifndef QVX_ZELK_ATTRIBUTE_H
#define QVX_ZELK_ATTRIBUTE_H

#include <stdint.h>

#include "qvx/export.h"
#include "qvx/zelk_codes.h"

// Named values of objects of the communication library: of contexts ("traceLevel"), endpoints ("peerName",
// "timeout.syncRecv", "nodelay") and addresses ("name", "host", "port"). A handle with all bits set stands
// for the library's own context. Of an endpoint that shares its connection, "shareName" names the connection.
//
// An endpoint's "cookie" stands in the records of what comes to it; accepted endpoints get their listener's.
// It is the pointer itself that zelkSetAttributeNativeF takes as `val`, with a length of 8.
//
// Endpoints and addresses of the type "clsc" have "clsc.id": four 4-byte numbers, which are the peer's
// process id, the numbers that this side and the peer have given the connection, and its own number. Of an
// address they are those of the side that it names.
//
// Those of interfaces ("inf://MAC:ADDRESS"): "macList", "ipList", "ifName", "mac", "ip", "ipMask", "subnet",
// "gateway", "gatewayMask", "mtu", "dhcp". In a list each text ends with a zero byte, and the list with one
// more.
//
// The first three arguments are the place of the call (ZELK_HERE in qvx/zelk.h), and the result is a zelkret.

/// Reads a value as it is stored: a number as 4 bytes. `olen` (may be null) gets the size that the value
/// needs, also when the buffer is too small or null (zelkretMoreData).
QVX_API uint32_t zelkGetAttributeNativeF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                         const char* name, void* val, uint32_t len, uint32_t* olen,
                                         uint32_t flags);

/// The same as text with its zero byte.
QVX_API uint32_t zelkGetAttributeStringF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                         const char* name, char* val, uint32_t len, uint32_t* olen,
                                         uint32_t flags);

/// zelkretPermissions when the value can only be read, zelkretFail for a null one with a length.
QVX_API uint32_t zelkSetAttributeNativeF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                         const char* name, const void* val, uint32_t len, uint32_t flags);

/// `len`: of the text; the zero byte need not be counted.
QVX_API uint32_t zelkSetAttributeStringF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                         const char* name, const char* val, uint32_t len, uint32_t flags);

// Not implemented: these answer zelkretNotImplemented.
QVX_API uint32_t zelkGetAttributeTypeF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                       const char* name, void* val, uint32_t len, uint32_t* olen,
                                       uint32_t flags);
QVX_API uint32_t zelkGetAttributeObjectF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                         const char* name, void* val, uint32_t len, uint32_t* olen,
                                         uint32_t flags);
QVX_API uint32_t zelkSetAttributeObjectF(const char* func, const char* file, uint32_t line, uint64_t obj,
                                         const char* name, uint64_t val, uint32_t len, uint32_t flags);

#endif

/*
 * Turns result codes, object types and request types into the names of their constants. Three
 * tables pair values with names, one template searches them, and each exported function picks its
 * table. The texts are string literals, so callers may keep the pointers and must not free them.
 */
#include <cstddef>

#include "qvx/zelk_codes.h"

namespace {

struct Name {
  uint32_t code;
  const char* name;
};

// Compares one entry after another, so a table may have gaps and needs no order; if two entries
// shared a code, the first would win. The result is never null, which lets callers such as
// code_text print it with %s unchecked.
template <size_t count>
const char* translate(const Name (&names)[count], uint32_t code) {
  for (const Name& known : names) {
    if (known.code == code) return known.name;
  }
  return "(uknown)";
}

// Makes value and text from one token, so the two can't drift apart: NAME(zelkretTimeout) becomes
// { zelkretTimeout, "zelkretTimeout" }.
#define NAME(code) \
  { code, #code }

// A code without an entry here still translates, but as "(uknown)", so a new constant needs a line
// of its own.
constexpr Name kCodeNames[] = {
    NAME(zelkretSuccess),
    NAME(zelkretFail),
    NAME(zelkretInitialization),
    NAME(zelkretInvalidObject),
    NAME(zelkretInvalidType),
    NAME(zelkretInvalidAttribute),
    NAME(zelkretAddressMismatch),
    NAME(zelkretTypeMismatch),
    NAME(zelkretInvalidAssignment),
    NAME(zelkretPermissions),
    NAME(zelkretNotImplemented),
    NAME(zelkretNotSupported),
    NAME(zelkretConnectionLost),
    NAME(zelkretConnectionInvalid),
    NAME(zelkretMoreData),
    NAME(zelkretRequestPending),
    NAME(zelkretTimeout),
    NAME(zelkretPosted),
    NAME(zelkretEndpointBlocked),
    NAME(zelkretAlreadyContained),
    NAME(zelkretAddressInUse),
    NAME(zelkretAddressNotFound),
    NAME(zelkretAuthFail),
    NAME(zelkretAuthReject),
    NAME(zelkretConnectionPending),
    NAME(zelkretFull),
    NAME(zelkretEmpty),
    NAME(zelkretNotFound),
    NAME(zelkretOutOfMemory),
    NAME(zelkretConnectionRefused),
    NAME(zelkretConnectionFailed),
    NAME(zelkretConnectionClosed),
    NAME(zelkretProtocolFailed),
    NAME(zelkretEndpointInUse),
    NAME(zelkretDaemonLost),
    NAME(zelkretDaemonTimeout),
    NAME(zelkretKeyNotFound),
    NAME(zelkretBadArg),
    NAME(zelkretDupKey),
    NAME(zelkretAddressNotAvailable),
    NAME(zelkretEndpointNotAvailable),
    NAME(zelkretHostUnreachable),
    NAME(zelkretMax),
    NAME(zelkretUnknown),
};

constexpr Name kTypeNames[] = {
    NAME(zelktypeInvalid), NAME(zelktypeObject),  NAME(zelktypeContext),   NAME(zelktypeEndpoint),
    NAME(zelktypeAddress), NAME(zelktypeRequest), NAME(zelktypeContainer), NAME(zelktypeList),
    NAME(zelktypeElement), NAME(zelktypeString),  NAME(zelktypeNumber),    NAME(zelktypeCLSINET),
    NAME(zelktypeNative),  NAME(zelktypeType),    NAME(zelktypePointer),   NAME(zelktypeMemory),
    NAME(zelktypeMax),     NAME(zelktypeUnknown),
};

// Kept apart from the object types, because each table is searched by number alone and numbers of
// different kinds may coincide.
constexpr Name kRequestTypeNames[] = {
    NAME(zelkreqtypeSend),       NAME(zelkreqtypeRecv),     NAME(zelkreqtypeConnect), NAME(zelkreqtypeAccept),
    NAME(zelkreqtypeDisconnect), NAME(zelkreqtypeInternal), NAME(zelkreqtypeUnknown),
};

}  // namespace

const char* zelkretTranslate(uint32_t code) { return translate(kCodeNames, code); }
const char* zelktypeTranslate(uint32_t type) { return translate(kTypeNames, type); }
const char* zelkreqtypeTranslate(uint32_t type) { return translate(kRequestTypeNames, type); }

#ifndef QVX_ZELK_CODES_H
#define QVX_ZELK_CODES_H

#include <stdint.h>

#include "qvx/export.h"

// Codes of the communication library. A value that has no name is shown as "(uknown)".

/// What a call answers, and why a request failed.
enum zelkret {
  zelkretSuccess = 0,
  zelkretFail = 1,
  zelkretInitialization = 2,    ///< the library is not started
  zelkretInvalidObject = 3,     ///< no such handle, or an object of another kind
  zelkretInvalidType = 4,       ///< an attribute takes no value of this kind
  zelkretInvalidAttribute = 5,  ///< the object has no attribute of that name
  zelkretAddressMismatch = 6,
  zelkretTypeMismatch = 7,
  zelkretInvalidAssignment = 8,
  zelkretPermissions = 9,  ///< an attribute can only be read
  zelkretNotImplemented = 10,
  zelkretNotSupported = 11,
  zelkretConnectionLost = 12,
  zelkretConnectionInvalid = 13,  ///< the endpoint's state does not allow it
  zelkretMoreData = 14,           ///< the buffer is too small
  zelkretRequestPending = 15,
  zelkretTimeout = 16,  ///< the time limit passed
  zelkretPosted = 17,   ///< zelkPostF ended the wait
  zelkretEndpointBlocked = 18,
  zelkretAlreadyContained = 19,
  zelkretAddressInUse = 20,
  zelkretAddressNotFound = 21,
  zelkretAuthFail = 22,
  zelkretAuthReject = 23,         ///< by the peer
  zelkretConnectionPending = 24,  ///< the endpoint connects already
  zelkretFull = 25,
  zelkretEmpty = 26,
  zelkretNotFound = 27,
  zelkretOutOfMemory = 28,
  zelkretConnectionRefused = 29,
  zelkretConnectionFailed = 30,
  zelkretConnectionClosed = 31,
  zelkretProtocolFailed = 32,
  zelkretEndpointInUse = 33,  ///< the endpoint has a connection
  zelkretDaemonLost = 34,
  zelkretDaemonTimeout = 35,
  zelkretKeyNotFound = 36,
  zelkretBadArg = 37,
  zelkretDupKey = 38,
  zelkretAddressNotAvailable = 39,
  zelkretEndpointNotAvailable = 40,
  zelkretHostUnreachable = 41,
  zelkretMax = 43,
  zelkretUnknown = 0x7fffffff,
};

/// Kinds of objects, and of attribute values.
enum zelktype {
  zelktypeInvalid = 0,
  zelktypeObject = 1,
  zelktypeContext = 2,
  zelktypeEndpoint = 3,
  zelktypeAddress = 4,
  zelktypeRequest = 5,
  zelktypeContainer = 6,
  zelktypeList = 7,
  zelktypeElement = 8,
  zelktypeString = 9,    ///< value: text that ends with a zero byte
  zelktypeNumber = 10,   ///< value: 32 bits
  zelktypeCLSINET = 11,  ///< value: a clsinet_addr
  zelktypeNative = 12,   ///< value: bytes as they are
  zelktypeType = 13,
  zelktypePointer = 14,  ///< value: a pointer
  zelktypeMemory = 15,
  zelktypeMax = 16,
  zelktypeUnknown = 0x7fffffff,
};

/// What a record of zelkWaitF reports.
enum zelkreqtype {
  zelkreqtypeSend = 0,
  zelkreqtypeRecv = 1,
  zelkreqtypeConnect = 2,
  zelkreqtypeAccept = 3,
  zelkreqtypeDisconnect = 4,
  zelkreqtypeInternal = 5,
  zelkreqtypeUnknown = 0x7fffffff,
};

// Names of codes: constant texts, never null. Any thread may ask, also before the library is started.
QVX_API const char* zelkretTranslate(uint32_t code);
QVX_API const char* zelktypeTranslate(uint32_t type);
QVX_API const char* zelkreqtypeTranslate(uint32_t type);

#endif

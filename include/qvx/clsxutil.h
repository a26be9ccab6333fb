#ifndef QVX_CLSXUTIL_H
#define QVX_CLSXUTIL_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/clscb.h"
#include "qvx/export.h"

// What all functions of the XML, signature and wallet family share. They allocate, print and trace only
// through the caller's callback record, whose `logf` and `tracef` may be null here. Arrays, lists and buffers
// keep its address, so it must outlive them.

/// Results of the family.
enum {
  CLSXERR_OK = 0,
  CLSXERR_FAIL = 10000,           ///< general failure; also: nothing found
  CLSXERR_UNIMPLEMENTED = 10001,  ///< operation not provided
  CLSXERR_INTERNAL = 10002,
  CLSXERR_NULL = 10003,  ///< a required argument is null
  CLSXERR_MEMORY = 10004,
  CLSXERR_IO = 10005,
  CLSXERR_XMLERR = 10006,      ///< XML that cannot be read or written
  CLSXERR_WRONG_NODE = 10007,  ///< a node of the wrong kind or name
  CLSXERR_BAD_TRANSFORM = 10008,
  CLSXERR_BUFFER_TOO_SMALL = 10009,  ///< the needed length is reported
  CLSXERR_SEC_NO_WALLET = 10010,
  CLSXERR_SEC_NO_PERSONA = 10011,
  CLSXERR_SEC_NO_IDENTITY = 10012,
  CLSXERR_SEC_NO_PRIVATE_KEY = 10013,
  CLSXERR_SEC_NO_CERTIFICATE = 10014,
  CLSXERR_SEC_NO_PUBLIC_KEY = 10015,
  CLSXERR_SEC_BSAFE_ERROR = 10016,  ///< signing or verifying failed
  CLSXERR_SEC_BSAFE_DATA = 10017    ///< malformed signature
};

/// Orders an element against a key: negative, 0 or positive.
typedef int32_t (*clsxcompare)(void* context, void* element, void* key);
/// Sees one element. Anything but 0 ends the walk and becomes its result.
typedef uint64_t (*clsxvisit)(void* context, void* element);
/// Releases an element.
typedef void (*clsxdestroy)(const clscb* cb, void* element);

/// Null for a size of 0 and when there is no memory.
QVX_API void* clsxutil_Alloc(const clscb* cb, uint64_t size);

/// The same for an array, filled with zero bytes.
QVX_API void* clsxutil_CAlloc(const clscb* cb, uint64_t count, uint64_t size);

QVX_API void clsxutil_Free(const clscb* cb, void* block);

/// Writes at most 4095 characters to the record's log. Always 0.
QVX_API uint64_t clsxutil_Eprintf(const clscb* cb, const char* format, ...) QVX_PRINTF(2, 3);

/// Writes at most 4095 characters to the record's trace; `function`, if not null, and ": " stand before them.
/// Always 0.
QVX_API uint64_t clsxutil_Tprintf(const clscb* cb, const char* function, void* component, uint32_t level,
                                  const char* format, ...) QVX_PRINTF(5, 6);

/// The names of a result, of an error of the XML parser ("XMLERR_...") and of its access to URLs.
QVX_API const char* clsxutil_getErrStr(uint64_t code);
QVX_API const char* clsxutil_getXmlErrStr(uint32_t code);
QVX_API const char* clsxutil_getXmlUrlErrStr(uint32_t code);

/// Trace a failed call into the security library or the XML parser. `api` names the call, or is null. The
/// text of a security error is written only when a security context (any pointer) is given. Always 0.
QVX_API uint64_t clsxutil_dumpdrovaerr(const clscb* cb, void* component, uint32_t level,
                                       const void* security_context, const char* api, uint32_t code);
QVX_API uint64_t clsxutil_dumpxmlerr(const clscb* cb, void* component, uint32_t level,
                                     const void* xml_context, const char* api, uint32_t code);

#endif

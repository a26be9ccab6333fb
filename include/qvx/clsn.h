#ifndef QVX_CLSN_H
#define QVX_CLSN_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/clscb.h"
#include "qvx/export.h"

// Messages of one facility by number, for components that need no more than that. Module and file records
// belong to one thread at a time.

typedef struct clsnCtx {
  uint32_t magic1, magic2;  ///< 0xc0debeef while valid, 0xdeadface afterwards; 0xbaba0101
  uint64_t size;
  const clscb* callbacks;  ///< the caller's, not copied
  const void* language;
} clsnCtx;

typedef struct clsnMessageFile {
  uint32_t magic1, magic2;  ///< as above; 0xbaba0202
  uint64_t size;
  const clsnCtx* module;
  const void* messages;  ///< null when no file is open
} clsnMessageFile;

#define CLSN_DATE_FAILED 5u
#define CLSN_NO_FILE 6u

/// Fills a module record and returns the language, which says nothing. The loader values are not used.
QVX_API const void* clsnInitialize(const clscb* callbacks, uint64_t loader1, uint64_t loader2,
                                   uint64_t loader3, uint64_t loader4, clsnCtx* module);
QVX_API void clsnTerminate(clsnCtx* module);

/// 0, or CLSN_NO_FILE when there are no messages of that facility, which the module's writers are told too.
QVX_API uint32_t clsnOpenMessageFile(const clsnCtx* module, const char* product, const char* facility,
                                     clsnMessageFile* file);

/// The text as it stands; empty when there is no such message.
QVX_API uint32_t clsnGetMessage(const clsnMessageFile* file, uint32_t number, char* buffer, size_t size);
QVX_API void clsnCloseMessageFile(clsnMessageFile* file);

/// Writes the current date and time. A format is made of Dy (day's name), Mon, mm, dd, hh24, hh, mi, ss, YYYY
/// and YY, in any case; FM before a part leaves out its leading zero up to the next FM; null is "FMDy Mon dd
/// FMhh24:mi:ss YYYY". `*room` shrinks by the length.
QVX_API uint32_t clsnGetDateString(const clsnCtx* module, const char* format, char* buffer, size_t size,
                                   size_t* room);

#endif

#ifndef QVX_CLSK_ERR_H
#define QVX_CLSK_ERR_H

// Error stacks: the story of a failure as a chain of records, the newest first. A stack has a fixed size and
// is used by one thread at a time. Where a function records or reads, a null stack means the calling thread's
// own.
//
// Everything here needs a started exception layer (clskInit); without one the process ends.

#include <stdarg.h>
#include <stdint.h>

#include "qvx/export.h"

struct slosError;

typedef struct clskErr clskErr;

/// The calling thread's record: its own error stack and its try frames.
typedef struct clskThr clskThr;

/// Where an error comes from. Entries never move and are never freed.
typedef struct clskFac {
  const char* product;
  const char* facility;
} clskFac;

/// What a record's parameter is. The recorders with a variable list read for each parameter its type (int),
/// then what stands here.
enum {
  CLSK_RAW = 1,   ///< const void*, uint64_t length
  CLSK_ZSTR = 2,  ///< const char*
  CLSK_PTR = 3,   ///< void*
  CLSK_SB8 = 4,   ///< int64_t: a plain int must be cast
  CLSK_SLOS = 5,  ///< const slosError*
};

/// A new, empty stack of the size that the attribute "errspace" gives. The caller ends it with
/// clskErrDelete or clskErrThrow.
QVX_API clskErr* clskErrCreate(void);
QVX_API void clskErrDelete(clskErr* err);

/// Replaces what `destination` holds and returns it. Both have the same size, else
/// "RUVO:CLSU:ERR:BADPARM" is thrown.
QVX_API clskErr* clskErrCopy(const clskErr* source, clskErr* destination);

/// Adds all records of `source` to `destination`, the oldest first.
QVX_API void clskErrAppend(const clskErr* source, clskErr* destination);

/// Adds the records to the calling thread's stack, frees `err` and throws the newest.
QVX_API void clskErrThrow(clskErr* err) __attribute__((noreturn));

// Recording. What doesn't fit is lost, and a record "RUVO:CLSU:ERR:ERRSPACE" on top says so.

/// Records an error that has a name of at most 79 characters, such as "RUVO:CLSU:ERR:BADVAL". An
/// operating-system error that is given and isn't empty comes directly below it. All but the name may be
/// null. Printf forms cut their message to 8191 characters.
QVX_API void clskErrRecord(clskErr* err, const char* name, const struct slosError* os_error,
                           const char* module, const char* location, const char* message);
QVX_API void clskErrRecordPrintf(clskErr* err, const char* name, const struct slosError* os_error,
                                 const char* module, const char* location, const char* format, ...)
    QVX_PRINTF(6, 7);
QVX_API void clskErrRecordPrintfVA(clskErr* err, const char* name, const struct slosError* os_error,
                                   const char* module, const char* location, const char* format,
                                   va_list arguments) QVX_PRINTF(6, 0);

/// Records message `code` of a facility with up to 7 parameters; further ones are ignored. Module and
/// location aren't kept.
QVX_API void clskErrRecordCode(clskErr* err, const char* product, const char* facility, const char* module,
                               const char* location, uint32_t code, uint32_t count, ...);
QVX_API void clskErrRecordCodeVA(clskErr* err, const char* product, const char* facility, const char* module,
                                 const char* location, uint32_t code, uint32_t count, va_list parameters);

/// The same with module and location (each may be null) and a list of message items: a type (int), then for 1
/// an int64_t, for 23 and 24 a pointer, for 25 a text, for 30 a pointer to bytes and one to their uint32_t
/// length. Type 0 ends the list. The items must be those that the message's text asks for. With module and
/// location 5 of them are kept, without them 7.
QVX_API void clskErrRecordCodeLSF(clskErr* err, const char* product, const char* facility, const char* module,
                                  const char* location, uint32_t code, ...);
QVX_API void clskErrRecordCodeLSFVA(clskErr* err, const char* product, const char* facility,
                                    const char* module, const char* location, uint32_t code, va_list items);

/// Records what the operating system refused, also when the record says that there is no error.
QVX_API void clskErrRecordSLOS(clskErr* err, const char* module, const char* location,
                               const struct slosError* os_error);

// The newest record. Texts belong to the stack and hold until it changes.

/// The name of a named error, else "clskec:product:facility:code". Empty when there is no record, and for a
/// name that is too long.
QVX_API const char* clskErrGetEx(const clskErr* err);
QVX_API const char* clskErrGetProd(const clskErr* err);  ///< null when there is no record
QVX_API const char* clskErrGetFac(const clskErr* err);
QVX_API uint32_t clskErrGetEcode(const clskErr* err);  ///< 0 when there is no record
QVX_API int clskErrGetCount(const clskErr* err);
QVX_API const char* clskErrGetMsg(const clskErr* err);  ///< null when there is none
QVX_API const char* clskErrGetMod(const clskErr* err);  ///< "(no mod)" when there is none
QVX_API const char* clskErrGetLoc(const clskErr* err);  ///< "(no loc)" when there is none

// The stack as text. New texts are released with clskFree and hold up to 8191 characters.

/// One line for each record with its parameters, the newest first.
QVX_API char* clskErrGetBufFormatted(const clskErr* err, char* buffer, uint64_t size);
QVX_API char* clskErrGetFormatted(const clskErr* err);

/// The messages for people, the oldest first, each further to the right. Leaves out the `start` - 1 newest
/// records. Here null is no stack: the text is empty.
QVX_API void clskErrGetBufExt(const clskErr* err, uint32_t start, char* buffer, uint64_t size);
QVX_API char* clskErrGetExt(const clskErr* err, uint32_t start);

/// Writes a trace line followed by the stack when the layer's trace level is at least `level`.
QVX_API void clskErrTrace(const clskErr* err, uint32_t level, const char* format, ...) QVX_PRINTF(3, 4);

#endif

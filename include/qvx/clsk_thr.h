#ifndef QVX_CLSK_THR_H
#define QVX_CLSK_THR_H

// The calling thread's error stack, and throwing. The parameters are those of the functions for error stacks
// (qvx/clsk_err.h). A thrown error goes to the innermost try statement (qvx/clsk_try.h) that can take it;
// when there is none the process ends with a report.

#include "qvx/clsk_err.h"

/// Records message `code` of a facility with `count` parameters, at most 7. Function and location aren't
/// kept.
QVX_API void clskThrRecordCode(const char* product, const char* facility, const char* function,
                               const char* location, uint32_t code, uint32_t count, ...);
QVX_API void clskThrRecordCodeVA(const char* product, const char* facility, const char* function,
                                 const char* location, uint32_t code, uint32_t count, va_list parameters);

/// The same with module and location, and a list of message items that type 0 ends. They must be those that
/// the message's text asks for.
QVX_API void clskThrRecordCodeLSF(const char* product, const char* facility, const char* module,
                                  const char* location, uint32_t code, ...);
QVX_API void clskThrRecordCodeLSFVA(const char* product, const char* facility, const char* module,
                                    const char* location, uint32_t code, va_list items);

/// Records an error that has a name, above the operating-system error when there is one.
QVX_API void clskThrRecord(const char* name, const struct slosError* os_error, const char* module,
                           const char* location, const char* message);
QVX_API void clskThrRecordPrintf(const char* name, const struct slosError* os_error, const char* module,
                                 const char* location, const char* format, ...) QVX_PRINTF(5, 6);
QVX_API void clskThrRecordPrintfVA(const char* name, const struct slosError* os_error, const char* module,
                                   const char* location, const char* format, va_list arguments)
    QVX_PRINTF(5, 0);

QVX_API void clskThrRecordSLOS(const char* module, const char* location, const struct slosError* os_error);

// Throwing: records the error, then delivers it. A thrown error always finds a place on the stack, at the
// cost of older records.

QVX_API void clskThrowCodeFunc(const char* product, const char* facility, const char* function,
                               const char* location, uint32_t code, uint32_t count, ...)
    __attribute__((noreturn));
QVX_API void clskThrowCodeLSF(const char* product, const char* facility, const char* module,
                              const char* location, uint32_t code, ...) __attribute__((noreturn));

/// Throws an error that has a name. With `with_stack` the record also holds the thread's stack trace.
/// `format` may be null; then people see no more than a number.
QVX_API void clskThrowPrintf(const char* name, const struct slosError* os_error, uint32_t with_stack,
                             const char* module, const char* location, const char* format, ...)
    QVX_PRINTF(6, 7) __attribute__((noreturn));

// The newest record, which is the exception while one is handled. Texts hold until the stack changes.

QVX_API uint32_t clskThrGetEcode(void);    ///< 0 when there is no record
QVX_API int clskThrGetCount(void);         ///< the number of records
QVX_API const char* clskThrGetFac(void);   ///< null when there is no record
QVX_API const char* clskThrGetProd(void);  ///< null when there is no record
QVX_API const char* clskThrGetEx(void);    ///< its name; empty when there is no record
QVX_API const char* clskThrGetMsg(void);   ///< null when there is none
QVX_API const char* clskThrGetLoc(void);   ///< "(no loc)" when there is none
QVX_API const char* clskThrGetMod(void);   ///< "(no mod)" when there is none

// The stack as text, as for any error stack. New texts are released with clskFree.

QVX_API char* clskThrGetBufFormatted(char* buffer, uint64_t size);
QVX_API char* clskThrGetFormatted(void);
QVX_API void clskThrGetBufExt(uint32_t start, char* buffer, uint64_t size);
QVX_API char* clskThrGetExt(uint32_t start);
QVX_API void clskThrTrace(uint32_t level, const char* format, ...) QVX_PRINTF(2, 3);

/// Removes all records.
QVX_API void clskThrClear(void);

/// The thread's stack itself; it stays the thread's.
QVX_API clskErr* clskThrGetErr(void);

/// Copies the thread's stack into `err`, which must have the same size, or into a new one when it is null.
/// Returns the copy.
QVX_API clskErr* clskThrToErr(clskErr* err);

#endif

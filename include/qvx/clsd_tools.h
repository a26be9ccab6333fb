#ifndef QVX_CLSD_TOOLS_H
#define QVX_CLSD_TOOLS_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/export.h"
#include "qvx/slos.h"

/// Writes an error line about the diagnostic service itself: to its open log, else to standard error. Nothing
/// while the service is not running.
QVX_API void clsdcwe(const char* format, ...) QVX_PRINTF(1, 2);

/// Writes the local time as "YYYY-MM-DD hh:mm:ss.mmm: ". The process ends when `size` is below 27.
QVX_API void sclsdGetDateStamp(char* buffer, size_t size);

/// The operating system's number of the calling thread, as alerts show it.
QVX_API uint32_t sclsdGetThreadId(void);

/// Sleeps for at least that many milliseconds.
QVX_API void sclsdSleepMs(uint32_t milliseconds);

/// Writes bytes as they stand to standard output (1) or standard error (2); nothing for other streams.
/// Returns the number of bytes, 0, or -2.
QVX_API int32_t sclsdStdWrite(uint32_t stream, const char* text, uint32_t length);

/// The file mode of rights for owner, group and others, 3 bits each. `file`, `flags` (set to 0) and `error`
/// are not needed and may be null. Returns 0.
QVX_API int32_t sclsdFilePerm(const char* file, uint16_t owner, uint16_t group, uint16_t others,
                              uint32_t* mode, uint32_t* flags, slosError* error);

#endif

#ifndef QVX_SCLSEMLOG_H
#define QVX_SCLSEMLOG_H

#include <stdarg.h>
#include <stdint.h>

#include "qvx/export.h"
#include "qvx/slos.h"

// The system's own log (syslog), where messages appear under the name "QvxClsem".

typedef struct sclsemlog sclsemlog;

enum { SCLSEMLOG_SYSTEM = 4 };  ///< any other selector: the log of applications

/// Null, with the reason in the error record, when nobody keeps a log. `name` and `option` are for other
/// platforms.
QVX_API sclsemlog* sclsemlog_open(slosError* error, const char* name, uint32_t option, int32_t selector);

/// Level 0 to 2 is information, 3 and 4 a warning, 5 to 8 an error. Messages are cut to 1023 characters.
/// Returns 0, or 1 when the message was not taken.
QVX_API int sclsemlog_log(sclsemlog* log, slosError* error, uint32_t level, const char* format, ...)
    QVX_PRINTF(4, 5);
QVX_API int sclsemlog_logVA(sclsemlog* log, slosError* error, uint32_t level, const char* format,
                            va_list arguments) QVX_PRINTF(4, 0);

/// Returns 0.
QVX_API int sclsemlog_close(sclsemlog* log, slosError* error);

#endif

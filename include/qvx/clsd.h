#ifndef QVX_CLSD_H
#define QVX_CLSD_H

#include <stdarg.h>
#include <stdint.h>

#include "qvx/clsd_component.h"
#include "qvx/export.h"

// Log lines. Any thread may log at any time: before, during, between and after runs of the diagnostic service
// (qvx/clsd_service.h); without a running service a line is refused.
//
// A signal handler must not log, nor call exit(): it may wait for ever for the log call that the signal has
// interrupted. To end the process it calls scls_exit_fast() (qvx/scls_node.h).
//
// A line is a date stamp, the component's name, the number of the thread and the text. It has at most 1023
// bytes; a longer text is split into several lines with the same beginning. A null component means "default".
// Level 0 is for what must not be missed, higher ones are for details. Lines that get lost are counted in the
// log, or else on standard error.
//
// Results of all of them:
//   above 0  the length of the line, or of the text alone when it was split; 1023 when the text could not be
//            formatted
//   -1       not a component that can log
//   -2       the component's log output is off, or the service has no log
//   -4       the service is not running, or is being configured by another thread, or the call comes from a
//            file function of the caller's, or back from his function for lines (qvx/clsd_service.h)
//   -8       the log file cannot be opened, or there is no memory
//   -11      the level is above the component's buffer level

/// Writes a line.
QVX_API int32_t clsdprintft(clsdcid* component, uint32_t level, const char* format, ...) QVX_PRINTF(3, 4);
QVX_API int32_t clsdprft(clsdcid* component, uint32_t level, const char* format, va_list arguments)
    QVX_PRINTF(3, 0);

/// The same, with the date stamp only when the component's log level is below its buffer level.
QVX_API int32_t clsdprintf(clsdcid* component, uint32_t level, const char* format, ...) QVX_PRINTF(3, 4);

/// The two above with the component's description in place of its name.
QVX_API int32_t clsdprintft_cdesc(clsdcid* component, uint32_t level, const char* format, ...)
    QVX_PRINTF(3, 4);
QVX_API int32_t clsdprintf_cdesc(clsdcid* component, uint32_t level, const char* format, ...)
    QVX_PRINTF(3, 4);

/// Lines of the default component, as clsdprintft and clsdprintf write them.
QVX_API int32_t clsdwftlv(uint32_t level, const char* format, ...) QVX_PRINTF(2, 3);
QVX_API int32_t clsdwflv(uint32_t level, const char* format, ...) QVX_PRINTF(2, 3);

/// The same at level 0.
QVX_API int32_t clsdwrft(const char* format, ...) QVX_PRINTF(1, 2);
QVX_API int32_t clsdwrf(const char* format, ...) QVX_PRINTF(1, 2);

/// Writes a text of at most 1023 bytes as it stands to standard output or standard error. Returns the number
/// of bytes written, or -2. When nobody reads standard error any more, clsdserr answers -2, too, and raises
/// no SIGPIPE.
QVX_API int32_t clsdsout(const char* format, ...) QVX_PRINTF(1, 2);
QVX_API int32_t clsdserr(const char* format, ...) QVX_PRINTF(1, 2);

/// Writes a text of at most 1023 bytes to the log of the system. Returns 0; -1 when nobody keeps one; 1 when
/// the text was not taken.
QVX_API int32_t clsdslog(const char* format, ...) QVX_PRINTF(1, 2);

/// Waits until all lines that were accepted before the call are written, at most `limit` milliseconds
/// (clsdfflush: 5000). Without CLSD_INIT_THREAD they are written already, and a disk that hangs, or a flush
/// function of the caller, takes its own time. `which` is 1 for the log, 2 for the trace file, 3 for alerts,
/// 4 for all.
QVX_API void clsdfflush_to(uint32_t which, uint32_t limit);
QVX_API void clsdfflush(uint32_t which);

#endif

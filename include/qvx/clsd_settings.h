#ifndef QVX_CLSD_SETTINGS_H
#define QVX_CLSD_SETTINGS_H

#include <stdint.h>

#include "qvx/clsd_service.h"
#include "qvx/export.h"

// Settings of the diagnostic service. Those of the first group act only in the configuration callback of
// clsdinitx (qvx/clsd_service.h), when the first user starts the service.

/// Sets where the log is: `name`.log in `directory` (null: the current one), which is made when it is
/// missing. With `append` an existing file is continued, otherwise a number is added to the name until it is
/// free. Returns 0; -1 outside of a configuration callback; -4 when the service is not running; -7 when the
/// log has a place already; -12 when name or directory have 128 or more characters.
QVX_API int32_t clsdset_logloc(const char* directory, const char* name, int append);

/// The same for the trace file, `name`.trc. -5 when it has a place already.
QVX_API int32_t clsdset_traceloc(const char* directory, const char* name, int append);

/// The same for the alert log, alert`name`.log, which is always continued. -9 when it has a place already.
QVX_API int32_t clsdset_alertloc(const char* directory, const char* name);

/// Sets the process name that alerts show. The first one stays.
QVX_API void clsdset_procname(const char* name);

/// Reads an initialisation file: lines "key=value", "#" begins a comment. Keys:
///   mesg_logging_level  log and buffer level of the default component
///   comploglvl          log levels of components that are registered later: NAME:level;NAME:level
///   comptrclvl          their trace levels
///   logbufsize          how many lines of level 0 may wait for the service's thread, and how many others:
///                       4096 unless given
/// A missing file changes nothing.
QVX_API void clsdset_ifile(const char* path);

/// Installs functions of the caller where there are none yet.
QVX_API void clsdset_usrcbk(const clsdusrcbk* callbacks);

/// Sets how many numbered copies of the log or trace file are kept; with 0 it grows without limit.
QVX_API void clsdset_logrollover(uint32_t copies);
QVX_API void clsdset_trcrollover(uint32_t copies);

/// Sets the rights of new alert logs for owner, group and others, 3 bits each.
QVX_API void clsdset_alertperm(uint16_t owner, uint16_t group, uint16_t others);

// These act at any time.

/// The same for the log and the trace file; an open one is changed at once, or, when the disk hangs, by the
/// service's thread before it writes on. A log that keeps its old rights is told on standard error.
QVX_API void clsdset_logperm(uint16_t owner, uint16_t group, uint16_t others);
QVX_API void clsdset_trcperm(uint16_t owner, uint16_t group, uint16_t others);

/// Sets the size in bytes above which the log or trace file becomes a numbered copy and a new one begins, if
/// copies are kept; 0 is no limit. What is written at once stays together: with CLSD_INIT_THREAD up to 57,342
/// bytes.
QVX_API void clsdset_maxlogfilesz(uint64_t size);
QVX_API void clsdset_maxtrcfilesz(uint64_t size);

// Getters. They copy a text and return its length, or -1 when there is no buffer or it is too small, or -4
// when the service is not running or the file has no place. The buffer is empty after a failure.

QVX_API int32_t clsdget_logdir(char* buffer, uint32_t size);
QVX_API int32_t clsdget_trcdir(char* buffer, uint32_t size);
QVX_API int32_t clsdget_alertdir(char* buffer, uint32_t size);
QVX_API int32_t clsdget_logname(char* buffer, uint32_t size);
QVX_API int32_t clsdget_trcname(char* buffer, uint32_t size);
QVX_API int32_t clsdget_alertname(char* buffer, uint32_t size);

/// The process name. 0 when none is set, -1 when the service is not running or the buffer is too small; the
/// buffer is untouched then.
QVX_API int32_t clsdget_procname(char* buffer, uint32_t size);

/// Copies the text of message `number` of the service, with its placeholders, and sets `*length`, the size of
/// the buffer, to what was copied. Returns 0, or -1 with an explanation in place of the text.
QVX_API int32_t clsdget_errmsg(int32_t number, char* buffer, uint32_t* length);

/// What `init` of the caller's file functions returned, or null.
QVX_API void* clsdget_usrfsctx(void);

#endif

#ifndef QVX_CLSU_LEVEL_H
#define QVX_CLSU_LEVEL_H

#include <stdint.h>

#include "qvx/clsd_component.h"
#include "qvx/export.h"

// Levels of components from QVX_DAEMON_LOGGING_LEVELS and QVX_DAEMON_TRACING_LEVELS: "NAME=level,NAME=level".
// The last entry of a name counts; a variable of 512 characters or more is ignored. What is done is told on
// `log`; null is the default component.

/// 0 and the level; 1 when the variable has none for this module or there is no memory, 3 for a null
/// argument.
QVX_API int clsu_get_ENV_level(const char* variable, const char* module, uint32_t* level);

/// Registers a component for each module that the two variables name, with its levels, in the diagnostic
/// service that runs. 0; 1 when there was no memory for all.
QVX_API int clsu_load_ENV_levels(clsdcid* log);

/// Sets levels in a running daemon (a key of qvx/clsdm.h): log levels when `of_log` is not 0, else trace
/// levels. A module without "=level" gets 0. 0 when all were set; 1 at the first one that could not be.
QVX_API int clsu_set_daemon_levels(clsdcid* log, uint32_t daemon, int of_log, const char* levels);

#endif

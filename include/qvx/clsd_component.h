#ifndef QVX_CLSD_COMPONENT_H
#define QVX_CLSD_COMPONENT_H

#include <stdint.h>

#include "qvx/export.h"

/// A component of the diagnostic service: whoever writes log lines under a name and with levels of its own.
/// The service makes the records; one that was handed out is valid for the rest of the process. Callers read
/// the fields and change them through the functions below.
typedef struct clsdcid {
  char name[9];  ///< at most 8 characters; what follows them in a longer name is ignored everywhere
  const char* description;  ///< null when none was given
  uint64_t caller_value;    ///< the address of the formatter for binary trace records, or 0
  uint32_t log_level;       ///< the I/O thread writes lines up to this level
  uint32_t buffer_level;    ///< log calls above this level are refused
  uint16_t flags;           ///< CLSD_COMPONENT_...
  uint16_t trace_level;     ///< binary trace records above this level are not kept
  uint64_t trace_buffer_size;
} clsdcid;

#define CLSD_COMPONENT_TRACE 0x0002    ///< binary tracing is on
#define CLSD_COMPONENT_ARCHIVE 0x0004  ///< kept for callers
#define CLSD_COMPONENT_LOG 0x0100      ///< log output is on
#define CLSD_COMPONENT_MARKS 0x4021    ///< every record has these bits, and none beyond the four names here

/// Registers a component, or finds the one whose name has the same first 8 characters: then the other
/// arguments are ignored. `buffer_size` is that of its binary trace buffer in bytes. Levels of the
/// initialisation file go before the given ones. Null for an empty name, and while the service is not
/// running, unless its start found no output.
QVX_API clsdcid* clsdcompreg(const char* description, const char* name, uint64_t buffer_size,
                             uint32_t trace_level, uint32_t log_level, uint64_t caller_value);

/// Does nothing: a component stays registered.
QVX_API void clsdcompunreg(clsdcid* component);

/// The registered component of that name, or null.
QVX_API clsdcid* clsdgetcompid(const char* name);

/// The record that stands for all components. Only the setters take it; log calls refuse it.
QVX_API clsdcid* clsdallcomp(void);

/// Fills `names` with the names of at most `*count` registered components, in order of registration, and sets
/// `*count` to the number registered. Returns 0, 3 when there are more than fitted, -1 when the service is
/// not running.
QVX_API int32_t clsdget_complist(const char** names, uint32_t* count);

/// The number of registered components, "allcomp" and "default" included.
QVX_API uint32_t clsdget_regcomp(void);

// The setters take null for the default component and clsdallcomp() for every component. They do nothing
// while the service is not running.

/// A switch is on when it is exactly 1.
QVX_API void clsdset_log(clsdcid* component, int on);
QVX_API void clsdset_trace(clsdcid* component, int on);
QVX_API void clsdset_archive(clsdcid* component, int on);

/// Sets the log level. The buffer level keeps its distance above it.
QVX_API void clsdset_loglvl(clsdcid* component, uint32_t level);

/// Sets the buffer level, to the log level at least. That of clsdallcomp() counts when all are set:
/// components with a higher one then refuse lines above their buffer level.
QVX_API void clsdset_buflvl(clsdcid* component, uint32_t level);
QVX_API void clsdset_tracelvl(clsdcid* component, uint16_t level);

/// Sets the log level of the default component and leaves its buffer level, above which lines are refused.
QVX_API void clsdset_msglvl(uint32_t level);

/// Sets the size of the binary trace buffer that a component gets with its first record: a multiple of 64,
/// 640 at least. For all components only in a configuration callback.
QVX_API void clsdset_trcbufsize(clsdcid* component, uint32_t size);

// Kept for old callers: these do nothing; the first two answer 0.
QVX_API int32_t clsddefds(void);
QVX_API int32_t clsdnewstate(void);
QVX_API void clsdchngstate(void);
QVX_API void clsddmpprc(void);

#endif

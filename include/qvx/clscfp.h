#ifndef QVX_CLSCFP_H
#define QVX_CLSCFP_H

#include <stdint.h>

#include "qvx/clsd_service.h"
#include "qvx/export.h"

// Logs of client programs. A program that wants a log of its own calls clscfpinit first, and after it has
// gone to the background: whoever starts the diagnostic service first decides on its files, and a forked
// child does not log.

/// What vorelwconfig makes settings of. Logs lie in log/HOST/PROCESS below QUARVEX_HOME, unless a directory
/// is given. A set-uid program doesn't take the home from its caller's environment: there it is the one that
/// the machine's registry names.
typedef struct vorelwcfg {
  const char* log_directory;
  const char* log_name;  ///< null: no log
  const char* trace_directory;
  const char* trace_name;  ///< null: no trace file
  const char* alert_directory;
  const char* alerts;  ///< not null: an alert log named after the host
  const char* process_name;
  const char* settings_file;  ///< null: admin/LOG NAME.ini beside the host's logs
  uint64_t max_log_size;      ///< here and below 0 leaves a setting as it is
  uint64_t max_trace_size;
  uint32_t log_copies;
  uint32_t trace_copies;
  uint32_t flags;  ///< 1 continue the log, 2 the trace file
} vorelwcfg;

/// A configuration callback for clsdinitx (qvx/clsd_service.h) whose context is a vorelwcfg. -1 when
/// QUARVEX_HOME is not set and a directory is missing.
QVX_API int32_t vorelwconfig(void* config, uint32_t value, uint32_t threaded);

/// Settings of clscfpinit, with their defaults.
typedef struct clscfpcfg {
  uint32_t value;          ///< 0: for the configuration callback
  clsdconfigfn configure;  ///< null: vorelwconfig; another one also chooses the files' rights
  uint32_t flags;          ///< 3
  uint32_t log_copies;     ///< 10
  uint32_t trace_copies;   ///< 10
  uint32_t max_log_size;   ///< 10485760
  uint32_t max_trace_size;
} clscfpcfg;

#define CLSCFP_PID 1u       ///< the process id follows in the files' name, which is cut to 127 characters
#define CLSCFP_SETTINGS 2u  ///< the last five settings of the record count
#define CLSCFP_BANNER 4u    ///< log the start; a `name` other than "client" has it on standard output, too

/// Starts the diagnostic service with files named after the program, which may be given with its path. `name`
/// is the user of the service and the files' folder, null for "client"; `extra` goes into the banner. Every
/// pointer may be null. Answers what clsdinitx does, and says on standard error what is missing.
QVX_API int32_t clscfpinit(const char* program, const char* name, const char* extra,
                           const clsdusrcbk* callbacks, uint32_t init_flags, uint32_t options,
                           const clscfpcfg* config);
QVX_API void clscfpterm(const char* name);

/// Sets a level of one of the cluster registry's components. 20 codes belong to each: 0 to 9 log levels, 10
/// to 19 trace levels; "PEGRAAPI" begins at 0, then come CLI, SRV, MAS, MSG, CAC, RAW, UTL and OSD.
QVX_API void vorelwset_pegralvl(uint32_t code);

/// Do nothing.
QVX_API void vorelwset_csslvl(uint32_t code);
QVX_API void vorelwset_vorellvl(uint32_t code);

#endif

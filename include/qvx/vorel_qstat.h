#ifndef QVX_VOREL_QSTAT_H
#define QVX_VOREL_QSTAT_H

#include <stdint.h>

#include "qvx/export.h"
#include "qvx/registry.h"

// The status query: what is the state of the cluster's resources? A resource daemon runs it over the registry
// (vorel_qstat_pegra); qvx/vorel_qstat_client.h has the exchange with the tool that prints the answer.
//
// A daemon calls vorel_qstat_init, vorel_qstat_pegra and vorel_qstat_term on a record of its own, from
// one thread at a time.

/// Receives every text that a query produces. `error` is 1 for what belongs to standard error, `length`
/// doesn't count the terminator. Any result but 0 ends the normal output of the query.
typedef uint8_t (*vorel_qstat_output)(void* argument, uint32_t error, const char* text, uint32_t length);

/// The name of a resource as the registry keeps it, with '!' for '.'.
typedef struct vorel_qstatname {
  char text[128];
} vorel_qstatname;

#define VOREL_QSTAT_ALL 0x01         ///< no resource was named
#define VOREL_QSTAT_ON_MEMBER 0x02   ///< -c
#define VOREL_QSTAT_CHECK 0x04       ///< -r or -g, also with -a: a yes or no for one resource
#define VOREL_QSTAT_VERBOSE 0x08     ///< -v
#define VOREL_QSTAT_PROFILE 0x10     ///< -p
#define VOREL_QSTAT_RUNNING 0x20     ///< -r
#define VOREL_QSTAT_REGISTERED 0x40  ///< -g
#define VOREL_QSTAT_TAIL 0x80        ///< -i

/// One query. The caller provides the memory; vorel_qstat_init clears it.
typedef struct vorel_qstatctx {
  vorel_qstat_output output;
  void* output_argument;
  uint8_t output_stopped;    ///< what the output function answered last
  uint8_t callers_registry;  ///< 1 when vorel_qstat_init was given a registry
  qvx_registry* registry;
  const void* main_key;            ///< not null when the registry has the key "VOREL.CUR"
  char cluster_member[128];        ///< of -c
  char indicated_tail[128];        ///< of -i, with '!' for '.'
  uint32_t flags;                  ///< VOREL_QSTAT_...
  uint32_t main_key_failed;        ///< 1 when vorel_qstat_init could not read that key
  uint32_t resnum_vorel_qstatctx;  ///< number of names in the table
  uint32_t capacity;               ///< of the table
  vorel_qstatname* names;          ///< from entry 1 on; freed by vorel_qstat_term
} vorel_qstatctx;

/// The size of a record: 0 vorel_qstatctx, 2 vorel_qstatconctx. Any other kind ends the process.
QVX_API uint32_t vorel_qstat_qsize(uint32_t kind);

/// Prepares a record, with output to the standard streams. The registry stays the caller's; the tool's side
/// has none (null). Returns 0, also when the registry can't be read: then it says so, and queries fail.
QVX_API uint32_t vorel_qstat_init(vorel_qstatctx* query, qvx_registry* registry);
QVX_API uint32_t vorel_qstat_term(vorel_qstatctx* query);

/// Reads a command line, whose first entry is the program's name. Returns 0, or 1 after it said what is
/// wrong.
QVX_API uint32_t vorel_qstat_get_options(vorel_qstatctx* query, uint32_t count, const char* const* arguments);

/// Runs the query of a command line and gives its text to `output`. Returns the exit status of the status
/// tool, also when `output` ends the text: 0 for done or yes; 1 for no or refused; 210 when a named resource
/// could not be found; with -p also the registry's own result. Resources with names above 127 characters are
/// passed over.
QVX_API uint32_t vorel_qstat_pegra(vorel_qstatctx* query, uint32_t count, const char* const* arguments,
                                   vorel_qstat_output output, void* argument);

/// The output function that writes to standard output and standard error. Returns 0.
QVX_API uint8_t vorel_qstat_defout(void* argument, uint32_t error, const char* text, uint32_t length);

/// Writes error text, of 1023 characters at most. Returns what the output function answered.
QVX_API uint8_t vorel_qstat_eprintf(vorel_qstatctx* query, const char* format, ...) QVX_PRINTF(2, 3);

/// Kept for old callers: does nothing.
QVX_API void vorel_qstat_msgf(void);

#endif

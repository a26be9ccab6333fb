#ifndef QVX_CLSKVX_H
#define QVX_CLSKVX_H

#include "qvx/clscb.h"
#include "qvx/clsd_component.h"
#include "qvx/clskiveo_status.h"

// What the profile service needs of a program that has no callbacks of its own: memory, a client log, a
// diagnostic component, and writers that use them. clskiveo_Init (qvx/clskiveo.h) starts this by itself when
// its caller hands over none.

/// Flags of clskvxInitialize.
enum {
  CLSKVX_THREADED = 0x3,       ///< either bit: the program has threads
  CLSKVX_STDERR = 0x20000,     ///< error lines go to standard error, not to the alert log
  CLSKVX_CONSOLE = 0x100000,   ///< errors and traces go to standard output
  CLSKVX_OWN_NAME = 0x200000,  ///< the log is a user's of that name, not a client's
  CLSKVX_NO_PID = 0x400000,    ///< the log's name doesn't end with the process id
  CLSKVX_BANNER = 0x800000     ///< the log tells that the program started
};

/// Callers may supply the record. All fields are the library's; the callbacks may be handed to other
/// components as long as the record lives.
typedef struct clskvxctx {
  uint32_t magic1, magic2;
  uint64_t size;
  uint32_t flags;
  clscb callbacks;
  clsdcid* component;
  uint64_t has_log;
  uint64_t reserved;
  uint32_t allocated;
  char log_name[260];
} clskvxctx;

/// Starts the client log `name` (null: "kiveo"; at most 259 characters, made lower case) and registers the
/// component KIVEO. Without a log, which is told on standard error, it works all the same. `callbacks` may be
/// null. `extra` (may be null) goes into the banner. `*context` is a record to fill, or null for a new one;
/// then it's null again after a failure. 0, 2 no memory, 3 no component.
QVX_API uint32_t clskvxInitialize(uint32_t flags, const char* name, const char* extra, const clscb* callbacks,
                                  clskvxctx** context);

/// Ends the log; whoever uses the callbacks must be ended before. Ignores null and what is ended already.
/// Always 0.
QVX_API uint32_t clskvxTerminate(clskvxctx* context);

/// Both give back their argument. The process ends when it is not what it should be.
QVX_API clskvxctx* clskvx_ctx_check(clskvxctx* context);
QVX_API clscb* clskvx_clscb_check(clscb* callbacks);

#endif

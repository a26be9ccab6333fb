#ifndef QVX_CLSD_SERVICE_H
#define QVX_CLSD_SERVICE_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/export.h"

// Start and stop of the diagnostic service. clsdini here and clscfpinit (qvx/clscfp.h) give a program a log
// in one call; clsdinitx leaves every setting to the caller. A process has one service; in a server host
// (qvx/scls.h) each thread has its own. Whoever starts it first decides on files, levels and mode; the others
// are counted, get 1, and their settings are ignored. So a program that wants a log of its own starts the
// service before it initialises anything else, and after it has gone to the background: a forked child does
// not log until it starts a service of its own.
//
// The first line opens the log, and the first alert the alert log. A program that gives up its rights
// with setuid() writes a line and an alert before: afterwards it may not be allowed to make these files.

/// A function of the caller that takes log lines, alerts or traces in place of a file. It's called like
/// printf, with "%s\n" and the text of one call. The text may hold line ends; zero bytes in it come as
/// blanks. A negative result means that it was not taken.
///
/// Call clsdterm() before main returns: then the function has got all lines. Without that, exit() still has
/// the waiting lines written before it destroys the static objects that the function made in its first call.
/// But the first call may be running just then, if the program logs once and returns. And what other threads
/// or destructors log later may reach the function when its objects have gone. A Python function can't be
/// called after the interpreter has ended, which is before exit(): there clsdterm() belongs in `atexit`.
///
/// The function may log and raise alerts itself. In the service's thread (CLSD_INIT_THREAD), what it says for
/// a function of this type comes when it has returned: it must not wait until that has been written. Standard
/// error gets it if the function calls exit() instead, or is called after exit() has ended that thread. If
/// the process ends in any other way meanwhile, it's lost.
///
/// In a service without that thread it comes at once, from inside, as traces always do. So the function must
/// not hold a lock that the other one needs, unless it's a recursive one. What would lead into the same
/// function a third time is refused.
typedef int32_t (*clsdlinefn)(const char* format, ...) QVX_PRINTF(1, 2);

/// File functions of the caller. They replace the file system when open, close and write are all there; the
/// rest may be null. Names come without a directory, that of the alert log begins with "alert". Each write is
/// one or several lines, the last one without its end. Log calls from inside these functions are refused.
typedef struct clsdfilefns {
  /// Called after the configuration callback; gives the context of the others.
  void* (*init)(void* argument);
  void (*term)(void* context);
  void* (*open)(void* context, const char* name, int32_t* status);  ///< null when it failed
  int32_t (*close)(void* context, void* file);
  /// 0: written. When `*length` is less afterwards, and not 0, the rest comes with the next call.
  int32_t (*write)(void* context, void* file, const char* text, size_t* length, uint32_t flags);
  int32_t (*flush)(void* context, void* file);
  int32_t (*exists)(void* context, const char* name);  ///< other than 0: there is such a file
  int32_t (*remove)(void* context, const char* name);
  int32_t (*rename)(void* context, const char* from, const char* to);
  /// Called after open made a new file.
  void (*made)(void* context, const char* name, uint32_t, uint32_t, uint32_t);
  int32_t (*directory)(void* context, void* file, char* name, size_t size);  ///< that the file is in; 0: done
  void* init_argument;
} clsdfilefns;

/// Functions of the caller that the service writes through. The record is copied; each of them may be null.
/// They may be called by any thread, and for a moment after the service has stopped.
typedef struct clsdusrcbk {
  void* caller_values[2];  ///< kept, never used
  clsdlinefn alert_line;
  clsdlinefn log_line;
  void (*binary_trace)(const char* component, uint32_t id, uint32_t level, const void* data, int32_t length);
  void (*flush)(const char* component, uint32_t components);
  clsdlinefn trace_line;
  clsdfilefns files;
  void* thread_context;    ///< not needed
  uint32_t callback_mode;  ///< CLSD_OUTPUT_...: outputs that must not go without a place or a callback
} clsdusrcbk;

#define CLSD_OUTPUT_ALERT 2
#define CLSD_OUTPUT_LOG 4
#define CLSD_OUTPUT_TRACE 8

/// Makes the settings (qvx/clsd_settings.h), which most of them can only be made here, and returns 0 for
/// success. `threaded` is 2 when the service will write through a thread of its own. Until it returns, the
/// service exists for its thread only.
typedef int32_t (*clsdconfigfn)(void* context, uint32_t value, uint32_t threaded);

// Flags of clsdinitx. 0x100, 0x200, 0x400 and 0x800 are accepted and change nothing.

/// Log calls leave their lines to a thread that opens and writes the files. Daemons need it: without it they
/// stop when the log's disk hangs. exit(), scls_exit_fast(), scls_abort() and failed assertions of the
/// library have it write what waits; _exit() and abort() don't, nor does daemon(), which ends the first
/// process with _exit(): clsdfflush() comes before them.
#define CLSD_INIT_THREAD 2
#define CLSD_INIT_NO_THREAD_ID 8  ///< lines carry no thread number

// What is amiss after a start with result 2.
#define CLSD_STATUS_NO_ALERT 1
#define CLSD_STATUS_NO_LOG 2
#define CLSD_STATUS_NO_TRACE 4
#define CLSD_STATUS_NO_THREAD 0x20
#define CLSD_STATUS_CONFIG 0x40

/// Starts the service for the user `name`, or counts that user in when it runs. Every pointer but `name` may
/// be null; `value` goes to the configuration callback. Returns
///   0   it runs
///   1   it ran already, or is being configured by this thread
///   2   it runs, and `*status` says what is missing
///   -1  no resources
/// or what the configuration callback returned when that was not 0: the service runs all the same. Only when
/// that is -1, and there is no output nor one that `callback_mode` asks for, it doesn't run: whoever comes
/// next starts it with settings of his own. Until then components (qvx/clsd_component.h) can be registered.
QVX_API int32_t clsdinitx(clsdconfigfn configure, void* context, const clsdusrcbk* callbacks, uint32_t flags,
                          uint32_t value, uint32_t* status, const char* name);

/// The same for the user "DeFaUlt".
QVX_API int32_t clsdinit(clsdconfigfn configure, void* context, const clsdusrcbk* callbacks, uint32_t flags,
                         uint32_t value, uint32_t* status);

/// Starts the service without a thread and without callbacks: log and trace file get the name `file` in
/// `directory` (null: the current one), levels come from the initialisation file `settings` (may be null).
/// Counts the user "clsdini". 0 it runs; 1 it ran already; -1 no resources. It also runs when there can
/// be no such log (-2) or no such trace file (-3).
QVX_API int32_t clsdini(const char* settings, const char* directory, const char* file);

/// 1 while the service exists for the caller, else 0.
QVX_API int32_t clsdinited(void);

/// Looks again for what is missing: 0, 2 with `*status` as above, or -1 when the service is not running.
QVX_API int32_t clsdinitcheck(uint32_t* status);

/// Ends the use of "DeFaUlt" or of `name`. Each call counts, whatever the name. The last one writes what was
/// logged and closes the files.
QVX_API void clsdterm(void);
QVX_API void clsdtermx(const char* name);

/// Stops the service whoever uses it, and names the users in the log. `mode` 1 names the components too.
QVX_API void clsdfinalize(uint32_t mode);

/// Does nothing.
QVX_API void clsdidle(void);

#endif

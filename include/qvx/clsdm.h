#ifndef QVX_CLSDM_H
#define QVX_CLSDM_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/export.h"

// Diagnostic commands: a tool reads and changes the log and trace levels of a running daemon, has it check
// itself or asks it to exit. The daemon runs a command server (clsdms_), the tool is its client (clsdmc_). A
// command is a type, a key (mostly the name of a component, "default" or "all") and a value; keys have no '/'
// and no ';', values no ';'.
//
// A daemon obeys its own account and the stack's administrators, but nobody for whom it only acts for a while
// (seteuid). The kernel tells whose a connection is, but only who made it, not who uses it. That will do for
// all but a request to exit: for this the client also proves its account as clscconnect does with
// authentication, so it needs the daemon's state directory. Such a request is refused as a whole (-16) from
// those who can't: programs with a library that is older than this rule, and containers with a state
// directory of their own.

typedef struct clsdmctx clsdmctx;
typedef struct clsdmlist clsdmlist;

/// Daemons by their connection key.
enum {
  CLSDM_TEST,
  CLSDM_VORELD,
  CLSDM_EVMD,
  CLSDM_SARNG,
  CLSDM_CSSD,
  CLSDM_MOND,
  CLSDM_LOGD,
  CLSDM_PROXY,
  CLSDM_QRUVOD,
  CLSDM_MDNSD,
  CLSDM_KIVEOD,
  CLSDM_CTSSD,
  CLSDM_HOVRAD,
  CLSDM_ZELKD
};

/// Types of commands.
enum {
  CLSDM_COMMAND_TEST = 0,
  CLSDM_COMMAND_CHECK = 1,
  /// The value of these two begins with the level; trace levels end at 65535.
  CLSDM_COMMAND_SET_LOG = 2,
  CLSDM_COMMAND_SET_TRACE = 3,
  /// The value of these two is a "0" for each digit that the answer shall have. "default" always reads as 0.
  CLSDM_COMMAND_GET_LOG = 4,
  CLSDM_COMMAND_GET_TRACE = 5,
  CLSDM_COMMAND_OWN = 6,
  CLSDM_COMMAND_NOTIFY = 7,
  CLSDM_COMMAND_EXIT = 8,
  CLSDM_COMMAND_CHECK_DATA = 9
};

// The client. A context belongs to one thread, but for clsdmc_post. Where a function takes `error`, `text`
// and `length`, a failure is told as a negative number and as text: `*length` is the size of the buffer and
// then the length of the text. The last two may be null.
//
//   -1 no memory, -5 no message layer or no such daemon, -6 no commands, -7 no connection, -9 and -10 not
//   sent, -11 and -17 no answer, -12 time-out, -15 the command failed (there may be no such component or no
//   such command), -16 not allowed, -18 no such result, -19 damaged result, -20 a command has a wrong form

/// `core` and `format` are not used; the low 4 bits of `flags` are added to the levels of routine traces.
QVX_API clsdmctx* clsdmc_init(void* core, void* format, uint32_t daemon, uint32_t flags, int32_t* error);
QVX_API int32_t clsdmc_term(clsdmctx* context);

/// Starts a list with one command; the next send or clsdmc_term takes it. Further commands are added with
/// clsdmc_msgadd, which answers 0 or 0xFFFFFFFF.
QVX_API clsdmlist* clsdmc_msgfab(clsdmctx* context, const char* key, size_t key_length, const char* value,
                                 size_t value_length, uint32_t type, int32_t* error, char* text,
                                 uint32_t* length);
QVX_API uint32_t clsdmc_msgadd(clsdmlist* list, const char* key, size_t key_length, const char* value,
                               size_t value_length, uint32_t type, int32_t* error);

/// Sends the commands and waits for the answer, `limit` milliseconds for all of it (0: no limit, but a port
/// where nobody takes connections is given up after 15 seconds). The answer is freed with free(). The second
/// form also hands over the data that a check came back with, or null.
QVX_API void* clsdmc_send(clsdmctx* context, clsdmlist* list, uint32_t limit, int32_t* error, char* text,
                          uint32_t* length);
QVX_API void* clsdmc_send2(clsdmctx* context, clsdmlist* list, uint32_t limit, int32_t* error, char* text,
                           uint32_t* length, void** data, uint32_t* data_length);

/// What became of one command. Key and value lie in the answer and are not terminated.
typedef struct clsdmresult {
  const char* daemon;
  const char* key;
  const char* value;
  size_t key_length;
  size_t value_length;
  uint32_t type;
} clsdmresult;

/// Reads result `index` of an answer, counted from 0. 0 with the command's status in `error` (-15 for a
/// negative one, which `text` explains); 0xFFFFFFFF when there is no such result.
QVX_API uint32_t clsdmc_respget(clsdmctx* context, const void* answer, uint64_t index, clsdmresult* result,
                                int32_t* error, char* text, uint32_t* length);

/// Waits until the daemon goes away or clsdmc_post is called. Answers a status of the message layer
/// (qvx/clsc.h).
QVX_API uint32_t clsdmc_select(clsdmctx* context, int32_t* error, char* text, uint32_t* length);
QVX_API uint32_t clsdmc_post(clsdmctx* context);

/// What a daemon does with commands; each may be null. They run in the server's thread. `level` is the
/// command's value as a number, `tag` the daemon's key, or 3 from a notify command to the end of its request.
typedef struct clsdmcallbacks {
  void (*notify)(void* user, const char* key, uint32_t level, uint32_t tag);
  int32_t (*check)(void* user, const char* key, uint32_t level, uint32_t tag);
  /// The data is made with `allocate` and freed by the server.
  int32_t (*check_data)(void* user, const char* key, uint32_t level, uint32_t tag, void** data,
                        uint64_t* length, void* (*allocate)(size_t size));
  /// Not 0 leaves a component out of a command for all.
  int (*leave_out)(void* user, const char* component, uint32_t level, uint32_t type);
  void (*own)(void);
  void (*exit)(const char* text, uint32_t length);
} clsdmcallbacks;

#define CLSDMS_IN_CALLER 0x10u  ///< serve in the calling thread until the process ends

/// Starts a daemon's command server, which takes commands from then on. It also writes the process's id to
/// the file NAME/init/HOST.pid below QVX_VOREL_HOME ("vorel/init/node1.pid"), if that folder exists; TEST,
/// SARNG and CSSD have none. A lock that the daemon has on that file stays. The pointers to contexts are not
/// used, the callbacks may be null; the low 4 bits of `options` are as for the client. Null with -1 (no
/// memory) or -4 (no such daemon, somebody else has its port, or no thread). Users who are neither the
/// daemon's own nor administrators are refused. A daemon goes into the background first: a forked process has
/// no part in the server, and clsdms_term only gives it up.
QVX_API clsdmctx* clsdms_init(void* core, void* format, void* threads, uint32_t daemon, uint32_t options,
                              const clsdmcallbacks* callbacks, void* user, int32_t* error);

/// Ends the server when the callback that runs has returned. A callback may call this too; then it is the
/// last one. Call it before main returns: otherwise callbacks go on while exit() destroys the program's
/// static objects.
QVX_API int32_t clsdms_term(clsdmctx* context);

#endif

#ifndef QVX_VOREL_QSTAT_CLIENT_H
#define QVX_VOREL_QSTAT_CLIENT_H

#include <stdint.h>

#include "qvx/clsc.h"
#include "qvx/export.h"
#include "qvx/vorel_qstat.h"

// The exchange between the status tool and a resource daemon: one connection to the daemon's status port, one
// request with a command line, one reply with the text that vorel_qstat_pegra wrote.

/// The beginning of both messages. Behind it a request has the number of arguments (uint32_t) and the
/// arguments with their terminators; a reply has its text. Version is 10, 1, 1, 0.
typedef struct vorel_qstatmsg {
  clscmsghdr frame;
  uint32_t status;           ///< of a reply: the exit status of the tool
  uint32_t variable_length;  ///< of what follows; never 0 in a reply
} vorel_qstatmsg;

#define VOREL_QSTAT_REQUEST 0x504F
#define VOREL_QSTAT_REPLY 0x5051

/// One side of an exchange. A daemon clears and fills its own: it puts the reply's header into the message,
/// sets `used` to its size, and frees the message in the end.
typedef struct vorel_qstatconctx {
  vorel_qstatctx* query;  ///< its output function gets the error messages
  clscctx* context;       ///< these two belong to the tool's side
  clscugblm* block;
  clsccon* connection;
  char* message;  ///< made with malloc, or null
  uint64_t capacity;
  uint64_t used;
  uint64_t is_cut;  ///< 1 when vorel_qstat_addToMsg had no memory for all of the text
  uint64_t reserved[40];
} vorel_qstatconctx;

/// The status tool: sends its command line to the daemon of this node and prints the answer. Returns the exit
/// status, which is 1 when there is no answer.
QVX_API int vorelqstatmai(int count, char** arguments);

/// The same with the reply given line by line to `output`, whose results don't matter. Error messages go to
/// the output function of `query`.
QVX_API uint32_t vorel_qstat(vorel_qstatctx* query, uint32_t count, const char* const* arguments,
                             vorel_qstat_output output, void* argument);

/// Writes the address of the daemon's status port to a buffer of 128 bytes at least. Returns its length.
QVX_API int32_t vorel_qstat_connstr(const void* unused1, const void* unused2, char* address);

// The daemon's side, on an accepted connection.

/// Waits for a message of a type and reads it. `limit` is the largest accepted variable length, 0 for any.
/// The message is freed with free(), also after a failed read. Any user can connect to the status port:
/// qvx_limit_messages refuses longer messages there before they are read.
///
/// Returns 0; 1 for a message that is refused; 2 for one that is only a header, with `message` null; or the
/// failure of the message layer.
QVX_API uint32_t vorel_qstat_getmsg(vorel_qstatconctx* exchange, vorel_qstatmsg* header, uint32_t type,
                                    uint32_t limit, void** message);

/// The output function that collects a query's text in the reply of the vorel_qstatconctx that is its
/// argument. Error text goes to standard error. Returns 0, or 1 without memory, which ends the query's
/// output; then vorel_qstat_sendreq sends the status 1 in place of 0.
QVX_API uint8_t vorel_qstat_addToMsg(void* exchange, uint32_t error, const char* text, uint32_t length);

/// Sends the message. Returns the result of clscsend.
QVX_API uint32_t vorel_qstat_sendreq(vorel_qstatconctx* exchange);

#endif

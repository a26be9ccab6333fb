#ifndef QVX_CLSA_H
#define QVX_CLSA_H

#include <stdint.h>

#include "qvx/export.h"
#include "qvx/slos.h"

// The handshake by which the two ends of a new connection prove to each other which accounts they run under.
// It knows nothing of transports: whole messages go through two callbacks. A side that names a directory
// challenges the other one, which must then run on the same host; the operating system says who answered.
// That may be another program with an exchange of this kind, to which the peer handed the challenge on. So
// the caller compares the name with the account that holds the other end of its transport (for a local socket
// SO_PEERCRED tells it), and refuses when they differ. Connections of the message layer (qvx/clsc.h) do that,
// and their challenges name the connection: nobody answers them anywhere else, and they answer none from
// here.
//
// Step by step: clsainit, clsaauthstart, clsaauthmsg until it answers clsaretAUTHORIZE, then clsaauthset,
// clsaauthmsg for the peer's result, and clsaterm. Or all at once: clsavalidate, then always clsaauthorize.
// A context belongs to one thread at a time.

#ifdef __cplusplus
extern "C" {
#endif

/// Results of all functions here.
enum {
  clsaretSUCC = 0,       ///< done; go on
  clsaretAUTHORIZE = 1,  ///< the peer's account is settled: the caller must now decide
  clsaretAUTH = 2,       ///< the peer accepted this side
  clsaretBADPARM = 3,    ///< missing argument or no such context
  clsaretPROTERR = 4,    ///< a message that is malformed or not due, or a call that is not due
  clsaretNETFAIL = 5,    ///< a callback failed before the time limit
  clsaretREJECT = 6,     ///< the peer refused this side, or gave the wrong answer
  clsaretTIMEOUT = 7,    ///< the time limit passed
  clsaretOSD = 8,        ///< the operating-system layer failed
  clsaretBUF2SHORT = 9,  ///< the peer's user name does not fit the buffer; nobody may decide on part of it
  clsaretFAIL = 10       ///< out of memory
};

typedef struct clsactx clsactx;

/// Sends a whole message. 0 when that worked.
typedef int32_t (*clsasend)(void* argument, void* message, uint32_t length);

/// Places one whole message in the buffer within `wait` milliseconds. 0 when that worked.
typedef int32_t (*clsareceive)(void* argument, void* buffer, uint32_t size, uint32_t wait);

#ifdef __cplusplus
}
#endif

// The first argument takes the report of an operating-system failure; it may be null.

/// Makes a context; `context` is null unless it answers clsaretSUCC.
QVX_API uint32_t clsainit(slosError* error, clsactx** context, clsasend send, clsareceive receive);

/// Sends the start message, with a challenge when a directory is given: any path as long as a repository of
/// clscconnect may be, else clsaretOSD. `seconds` limits the whole exchange; 0 is no limit. `argument` is
/// what the callbacks get.
QVX_API uint32_t clsaauthstart(slosError* error, clsactx* context, void* argument, const char* directory,
                               uint32_t seconds);

/// Receives one message and acts on it. `user` gets the name of a peer who answered the challenge, `verdict`
/// what the peer's result says of this side; both may be null.
QVX_API uint32_t clsaauthmsg(slosError* error, clsactx* context, char* user, uint32_t user_size,
                             uint32_t* verdict, uint32_t wait);

/// Tells the peer whether it is accepted: 0 is no, everything else yes.
QVX_API uint32_t clsaauthset(clsactx* context, int32_t authorised);

/// Tells the peer whether it is accepted, waits for the peer's own result and ends the context, whatever
/// happens. clsaretAUTH when the peer accepts this side too.
QVX_API uint32_t clsaauthorize(slosError* error, clsactx* context, uint32_t unused, int32_t authorised,
                               uint32_t* verdict);

/// Makes a context and runs the exchange until the peer's account is settled (clsaretSUCC). With a directory
/// `user` is needed, without one it must be null. The context is handed out also when the exchange fails.
QVX_API uint32_t clsavalidate(slosError* error, clsactx** context, void* argument, clsasend send,
                              clsareceive receive, const char* directory, uint32_t seconds, char* user,
                              uint32_t user_size);

/// Ends a context. Null is none.
QVX_API uint32_t clsaterm(slosError* error, clsactx* context);

/// The text of a verdict.
QVX_API const char* clsacode2reason(int32_t code);

#endif

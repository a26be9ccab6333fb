#ifndef QVX_CLSVOREL_H
#define QVX_CLSVOREL_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/export.h"

// The cluster resource API: contexts, result codes and addresses of the daemons. Lists and records are in
// clsvorel_list.h and clsvorel_entity.h, requests in clsvorel_status.h and clsvorel_request.h.
//
// A daemon counts only when it runs as root, as the caller's own account or as that of the state directory's
// owner, or administers the stack (scls_iddb_has_ha_privs); others are CLSVOREL_UNREACHABLE. The daemon asks
// for the caller's account, which must have a name.
//
// A context serves one thread at a time, together with all lists and records that were made with it; they
// are destroyed before it ends.

/// Results of the whole resource API. From 184 on they are also numbers of messages (clsvorelGetString).
enum {
  CLSVOREL_OK = 0,
  CLSVOREL_NO_REGISTRY = 1,  ///< the cluster's registry cannot be read
  CLSVOREL_NO_MEMORY = 2,
  CLSVOREL_NO_CONTEXT = 3,
  CLSVOREL_BAD_ARGUMENT = 4,  ///< absent, or with a character that is not allowed
  CLSVOREL_NO_SUCH_NAME = 5,  ///< no such attribute
  CLSVOREL_NO_MORE = 6,       ///< the list ends here
  CLSVOREL_NO_ATTRIBUTES = 7,
  CLSVOREL_NO_STATUS = 8,
  CLSVOREL_NO_SUCH_RECORD = 9,
  CLSVOREL_DUPLICATE = 10,
  CLSVOREL_EMPTY = 11,
  CLSVOREL_BAD_IDENTIFIER = 12,
  CLSVOREL_BAD_NAME = 13,
  CLSVOREL_NAME_TOO_LONG = 15,
  CLSVOREL_BUFFER_TOO_SMALL = 17,
  CLSVOREL_NO_ENVIRONMENT = 104,
  CLSVOREL_ENVIRONMENT_NOT_SET = 105,
  CLSVOREL_UNREACHABLE = 184,  ///< the daemon cannot be reached, or the connection broke
  CLSVOREL_INVALID = 188,      ///< arguments that make no request
  CLSVOREL_WRONG_KIND = 189,
  CLSVOREL_FAILED = 200,
  CLSVOREL_NO_INPUT = 225,
  CLSVOREL_OUT_OF_MEMORY = 226,
  CLSVOREL_BAD_ENTITY = 227,  ///< no name, an empty one, or one above 255 characters
  CLSVOREL_BAD_HOST = 228,
  CLSVOREL_BAD_FLAGS = 229,    ///< flags that cannot be combined
  CLSVOREL_NO_GROUP = 254,     ///< the caller's primary group could not be found out
  CLSVOREL_LIST_IN_USE = 335,  ///< the list for the results must be fresh
  CLSVOREL_NO_HOST_NAME = 471,
  CLSVOREL_NO_ADDRESS = 472,
  CLSVOREL_KEY_TOO_LONG = 473
};

struct clscctx;

/// Allocated by the caller, all zero before the first initialisation.
typedef struct clsvorel_ctx {
  const void* valid;
  void* inside;
} clsvorel_ctx;

/// Takes a text of `length` bytes, which is terminated as well.
typedef int (*clsvorel_text_callback)(void* argument, const char* text, size_t length);

/// Takes a progress message of the daemon: the entity it is about (or null), its text and its type.
typedef void (*clsvorel_progress_callback)(void* argument, const char* object, const char* text,
                                           uint32_t type);

enum {
  CLSVOREL_DEBUG = 0x4,         ///< debug level 3, unless _QVX_CLSVOREL_DEBUG sets another
  CLSVOREL_THREADED = 0x8,      ///< the message layer runs threads of its own
  CLSVOREL_LOWER_DAEMON = 0x80  ///< requests go to the lower daemon
};

/// The size of a context.
QVX_API size_t clsvorel_ctxsize(void);

/// Makes a context valid. `messages` is a context of the message layer that stays the caller's, or null for
/// one of its own. The callback, which may be null, gets all traces and messages. 0 or 200.
QVX_API uint32_t clsvorel_init_api(clsvorel_ctx* context, uint64_t unused, struct clscctx* messages,
                                   clsvorel_text_callback callback, void* argument, uint32_t flags);
/// The same without callback and flags.
QVX_API uint32_t clsvorel_init(clsvorel_ctx* context, uint64_t unused, struct clscctx* messages);
/// Allocates the context too, for clsvorel_term_vorel to free, also when the result is 200. Without memory
/// for it, it is null.
QVX_API uint32_t clsvorel_init_vorel(clsvorel_ctx** context, clsvorel_text_callback callback, void* argument,
                                     uint32_t flags);

/// Ends a context, which can then be initialised again; leaves one that is not valid alone. Always 0.
QVX_API uint32_t clsvorel_term(clsvorel_ctx* context);
QVX_API uint32_t clsvorel_term_vorel(clsvorel_ctx** context);

/// The local host's name, into 257 bytes. 0 or 471.
QVX_API uint32_t clsvorel_getnodename(clsvorel_ctx* context, char* name);

/// The home directory of the resource services. 0 or 200.
QVX_API uint32_t clsvorel_get_vorelhome(clsvorel_ctx* context, char* buffer, size_t* size);

// Addresses of the stack's daemons, for the message layer: a port counted from the base port, or a local key
// when there is none. The buffer has 256 bytes; an address that needs more gives 473.

QVX_API uint32_t clsvorel_getconnstr(char* address, const char* key, uint32_t port_offset);
/// With the key first in a key that is built of several names.
QVX_API uint32_t clsvorel_getconnstrinverted(char* address, const char* key, uint32_t port_offset);
/// On another node; null stands for this one.
QVX_API uint32_t clsvorel_getconnstr_remote(char* address, const char* key, uint32_t port_offset,
                                            const char* node);

/// A request that was built and not sent, or what one carries. It belongs to whoever holds it.
typedef struct clsvorelmsg clsvorelmsg;

/// Frees a request that is not going to be sent. Always 0.
QVX_API uint32_t clsvorelmsgFreeMessage(clsvorelmsg* message);

/// Writes a numbered message with its argument, "VOREL-0227: ...", into 1,024 bytes. Returns its length.
QVX_API int clsvorelGetString(clsvorel_ctx* context, int32_t number, const char* argument, char* text);

#endif

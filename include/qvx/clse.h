#ifndef QVX_CLSE_H
#define QVX_CLSE_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/clsd_component.h"
#include "qvx/export.h"
#include "qvx/registry.h"

// The directories of the stack. QVX_VOREL_HOME names the home of the resource services, else the node's setup
// does; QUARVEX_HOME is where logs are written. Results:

#define CLSE_SUCCESS 0
#define CLSE_TOO_SMALL 1
#define CLSE_NOT_SET 4
#define CLSE_CANNOT_SET 5
#define CLSE_BAD_ARGUMENT 6

/// Keeps the outcome of the last call. Belongs to its caller and one thread at a time.
typedef struct clseCtx {
  uint32_t status;
  uint32_t detail;  ///< length of the value found, or the registry's result
  char message[1024];
  uint32_t environment_error;  ///< why QUARVEX_HOME could not be set: an errno, else 0
  clsdcid* component;
} clseCtx;

QVX_API uint32_t clse_init(clseCtx* context);
QVX_API uint32_t clse_close(clseCtx* context);

/// `*size` is the size of the buffer, and then that of a value from the node's setup with its terminator.
QVX_API uint32_t clse_get_vorel_home(clseCtx* context, char* buffer, size_t* size);
QVX_API uint32_t clse_get_quarvex_home(clseCtx* context, char* buffer, int32_t size);
QVX_API uint32_t clse_set_quarvex_home(clseCtx* context, const char* home);

/// Sets QUARVEX_HOME to the home of the resource services.
QVX_API uint32_t clse_init_home_env(clseCtx* context);

/// Where local authentication files lie: what the key of the node's registry says, else "auth", the given
/// directory and the host's name below the home. Context and registry may be null; a registry must have been
/// opened with level 0x70000. CLSE_TOO_SMALL: the buffer can't hold the place. CLSE_NOT_SET: the registry
/// can't be read now, or there is no home.
QVX_API uint32_t clse_get_auth_loc(clseCtx* context, qvx_registry* registry, const char* key,
                                   const char* directory, char* buffer, uint32_t* size);

QVX_API uint32_t clse_get_error_message(clseCtx* context, char* buffer, size_t* size);

/// `environment_error` if there is one, else `detail`.
QVX_API uint32_t clse_get_error_code(clseCtx* context, uint32_t* code);

#endif

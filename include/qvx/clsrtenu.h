#ifndef QVX_CLSRTENU_H
#define QVX_CLSRTENU_H

#include <stdint.h>

#include "qvx/export.h"

// The hosts and ports of the notification service, as the cluster's registry has them.
//
// Results: 0 done; 501 an argument is missing or not an open handle; 502 no memory; 504 the registry failed,
// and `registry_result` has its own result (qvx/registry.h), which is 0 otherwise. A host that isn't
// configured is no failure: it has no ports. Arrays are null when there is nothing in them.

typedef struct clsrtenucx clsrtenucx;

/// One port of one host.
typedef struct clsrtenuent {
  char* host;
  uint16_t port;
} clsrtenuent;

QVX_API uint32_t clsrtenu_init(clsrtenucx** handle, uint32_t* registry_result);

/// Ends a handle; 506 for null.
QVX_API uint32_t clsrtenu_cln(clsrtenucx* handle);

/// The ports of one host, in the order in which they are configured. The array is freed by
/// clsrtenu_release_port.
QVX_API uint32_t clsrtenu_get_port(clsrtenucx* handle, const char* host, uint16_t** ports, uint32_t* count,
                                   uint32_t* registry_result);
QVX_API uint32_t clsrtenu_release_port(clsrtenucx* handle, uint16_t* ports);

/// The ports of all hosts, host by host. The array is freed by clsrtenu_release_tenucfg.
QVX_API uint32_t clsrtenu_get_tenucfg(clsrtenucx* handle, clsrtenuent*** entries, uint32_t* count,
                                      uint32_t* registry_result);
QVX_API uint32_t clsrtenu_release_tenucfg(clsrtenucx* handle, clsrtenuent** entries, int32_t count);

#endif

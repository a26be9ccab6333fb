#ifndef QVX_SCLS_CONTAINER_H
#define QVX_SCLS_CONTAINER_H

#include "qvx/scls.h"

// Containers: database and storage-management instances that the stack runs on this node. Each is a service,
// a program in the background that whoever has the right may start and end: root, or on a node of a
// developer's own whoever owns its state directory. It runs as the owner of the home's instance program,
// "bin/quarvex", which gets the instance's name as its argument, and with the system's umask, limits,
// priority and processors, whoever starts it.
//
// The program leads a session, and all that is in it ends with the instance, and so does what has the
// instance's command line elsewhere; a helper that is to stay is another program in a session of its own. The
// program may go into the background as daemon() does: the one process that it leaves there with its command
// line is the instance then. A worker that ends the instance stays itself, so it can start it anew.
//
// An instance is found by its process ids. Linux containers that share a state directory must therefore share
// their process ids (the PID namespace), too: otherwise each starts an instance of its own, on the same data.
//
// With QVX_ENVIRON_OPTS=true, QVX_NODE_EMULATION and QVX_XARP_NONSRVCINST set, instances are plain processes
// of the caller's account instead.

enum { SCLS_DATABASE_INSTANCE = 0, SCLS_STORAGE_INSTANCE = 1 };

/// Writes "instance:type" into a buffer of 32 bytes, cut where it must be.
QVX_API int scls_process_make_container_name(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                             int32_t type, const char* instance, char* name);

/// Makes sure that the container's service belongs to `home` and runs; a storage instance's may keep another
/// home. A service that is made here, because there was none or a database instance's had another home, is
/// not started yet: that takes another call. The call fails when the one with the other home doesn't end
/// within three minutes; it goes on then. It also fails when the program ends within half a second.
QVX_API int scls_process_establish_container(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                             const char* name, const char* home);

enum { SCLS_KILL_ONLY = 1 };

/// Ends a container at once and, unless `flags` say SCLS_KILL_ONLY, starts it again.
QVX_API int scls_process_kill_container(scls_meta_ctx* context, slosError* error, uint32_t flags,
                                        const char* name, const char* home);

// The container state of this process: a number, 1 at first. Only domain 1 has one.

enum { DOM_INVALID = 0 };

typedef uint32_t (*scls_container_callback)(void* context, uint32_t state, uint32_t domain);

/// Registers a function that is told of each state, for good; at most 20. The result is 1 for one more.
QVX_API int scls_container_set_state_callback(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                              scls_container_callback callback, void* callback_context);

/// Sets the state and calls the callbacks, the last registered first. The result is theirs: 0 if one of them
/// answered 0, else 1 if one did, else what the first answered; 0 without callbacks.
QVX_API int scls_container_set_state(scls_meta_ctx* context, slosError* error, uint32_t state,
                                     uint32_t domain);
QVX_API int scls_container_get_state(scls_meta_ctx* context, slosError* error, uint32_t reserved,
                                     uint32_t* state, uint32_t domain);

#endif

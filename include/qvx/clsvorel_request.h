#ifndef QVX_CLSVOREL_REQUEST_H
#define QVX_CLSVOREL_REQUEST_H

#include "qvx/clsvorel_entity.h"

// Requests that change something, and some smaller questions.
//
// Entities are named in a list; where a request allows it, the list may be a filter instead. `results` must
// be a fresh list (else 335), but clsvorel_check_resource, clsvorel_getperm and clsvorel_remote_exec take
// any. It gets a record for each entity that the reply names, with the outcome as its status; where the reply
// describes an entity, one for each of its attributes in place of that.
//
// Results of all: 0 done. 184 the daemon could not be reached. 200 something failed; the records tell what.
// When the reply names a single entity, its own code, unless said otherwise. Refused before anything is sent:
// 225 and 200 for lists that are missing, 227 without a name that can be one, 254 without the caller's group.
// Also 227 when some names cannot be one (above 255 characters), but all went well for the others. An empty
// name counts as none.
//
// Hosts, server pools, environments and progress functions may be null.

enum {
  CLSVOREL_ASYNC = 0x1,  ///< return when the request is sent: no records, and 0 says nothing of the outcome
  CLSVOREL_FORCE = 0x2,
  CLSVOREL_UPDATE = 0x10,  ///< registration of what is registered already
  CLSVOREL_EVENT = 0x20,
  CLSVOREL_QUEUE = 0x40,
  CLSVOREL_ALL = 0x100,  ///< start and stop: everything, whatever is named
  CLSVOREL_PURGE = 0x200,
  CLSVOREL_KEEP_TARGETS = 0x400,
  CLSVOREL_HA_PREPARE = 0x800,
  CLSVOREL_HA_FINISH = 0x1000,
  CLSVOREL_UPGRADE = 0x2000,
  CLSVOREL_EVALUATE_ONLY = 0x4000,
  CLSVOREL_NO_WAIT = 0x8000
};

// Registration takes whole records. Each must have an attribute (else 188), and the function's own kind (else
// 189); clsvorel_register_resource takes any kind. Which attributes are needed the daemon decides: for a
// resource "TYPE" and what that type marks as required. Selector 2 of clsvorel_get_fixed_attrlist
// (clsvorel_type.h) gives the names that resources commonly have.

QVX_API uint32_t clsvorel_register_resource(const clsvorel_reslist* records, uint32_t flags,
                                            clsvorel_reslist* results);
QVX_API uint32_t clsvorel_register_resource2(const clsvorel_reslist* records, uint32_t flags,
                                             clsvorel_progress_callback progress, void* argument,
                                             clsvorel_reslist* results);
QVX_API uint32_t clsvorel_register_type(const clsvorel_reslist* records, uint32_t flags,
                                        clsvorel_progress_callback progress, void* argument,
                                        clsvorel_reslist* results);
QVX_API uint32_t clsvorel_register_serverpool(const clsvorel_reslist* records, uint32_t flags,
                                              clsvorel_progress_callback progress, void* argument,
                                              clsvorel_reslist* results);
/// Builds a registration under any command and leaves it to the caller. `status` gets the code of the step
/// that failed, or 0.
QVX_API uint32_t clsvorel_register_internal(clsvorel_ctx* context, clsvorelmsg** request,
                                            const clsvorel_reslist* records, const char* command,
                                            uint32_t* status, clsvorel_progress_callback progress,
                                            void* argument, uint32_t flags);

// Removal takes names, and no filter.

QVX_API uint32_t clsvorel_unregister_resource(const clsvorel_splist* names, uint32_t flags,
                                              clsvorel_reslist* results);
QVX_API uint32_t clsvorel_unregister_resource2(const clsvorel_splist* names, uint32_t flags,
                                               clsvorel_progress_callback progress, void* argument,
                                               clsvorel_reslist* results);
QVX_API uint32_t clsvorel_unregister_type(const clsvorel_splist* names, uint32_t flags,
                                          clsvorel_progress_callback progress, void* argument,
                                          clsvorel_reslist* results);
QVX_API uint32_t clsvorel_unregister_serverpool(const clsvorel_splist* names, uint32_t flags,
                                                clsvorel_progress_callback progress, void* argument,
                                                clsvorel_reslist* results);

// Start and stop, with an array of names: everything that there is to tell goes to `display`. 228 for a host
// name that is empty or above 257 characters.

QVX_API uint32_t clsvorel_start_resource(clsvorel_ctx* context, const char* const* names, int32_t count,
                                         const char* host, const clsvorel_env* environment,
                                         clsvorel_text_callback display, void* argument, uint32_t flags);
QVX_API uint32_t clsvorel_stop_resource(clsvorel_ctx* context, const char* const* names, int32_t count,
                                        const clsvorel_env* environment, clsvorel_text_callback display,
                                        void* argument, uint32_t flags);
/// Everything. `unused` is not looked at; CLSVOREL_FORCE is refused with 200.
QVX_API uint32_t clsvorel_start_all(clsvorel_ctx* context, uint64_t unused, clsvorel_text_callback display,
                                    void* argument, uint32_t flags);
QVX_API uint32_t clsvorel_stop_all(clsvorel_ctx* context, uint64_t unused, clsvorel_text_callback display,
                                   void* argument, uint32_t flags);

// The same with lists. These answer 0, 184, 200 or 227 for a request that was sent.

QVX_API uint32_t clsvorel_start_resource2(const clsvorel_splist* names, const char* host,
                                          const clsvorel_env* environment,
                                          clsvorel_progress_callback progress, void* argument, uint32_t flags,
                                          clsvorel_reslist* results);
QVX_API uint32_t clsvorel_stop_resource2(const clsvorel_splist* names, const clsvorel_env* environment,
                                         clsvorel_progress_callback progress, void* argument, uint32_t flags,
                                         clsvorel_reslist* results);
/// Build the request and leave it to the caller. With CLSVOREL_ALL the list may be null. 227, and no request,
/// when one of the names cannot be one.
QVX_API uint32_t clsvorel_start_resource_internal(clsvorel_ctx* context, clsvorelmsg** request,
                                                  const clsvorel_splist* names, const char* host,
                                                  const clsvorel_env* environment,
                                                  clsvorel_progress_callback progress, void* argument,
                                                  uint32_t flags);
QVX_API uint32_t clsvorel_stop_resource_internal(clsvorel_ctx* context, clsvorelmsg** request,
                                                 const clsvorel_splist* names,
                                                 const clsvorel_env* environment,
                                                 clsvorel_progress_callback progress, void* argument,
                                                 uint32_t flags);

/// Moves resources to a host; without one, to where the daemon finds a place for them.
QVX_API uint32_t clsvorel_relocate_resource2(const clsvorel_splist* names, const char* host,
                                             const clsvorel_env* environment,
                                             clsvorel_progress_callback progress, void* argument,
                                             uint32_t flags, clsvorel_reslist* results);
/// Moves servers to a server pool.
QVX_API uint32_t clsvorel_relocate_server(const clsvorel_splist* servers, const char* pool,
                                          const clsvorel_env* environment,
                                          clsvorel_progress_callback progress, void* argument, uint32_t flags,
                                          clsvorel_reslist* results);

QVX_API uint32_t clsvorel_start_upgrade(clsvorel_ctx* context);
/// Asks for the fencing of this server.
QVX_API uint32_t clsvorel_stop_all_abort(clsvorel_ctx* context, clsvorel_progress_callback progress,
                                         void* argument, uint32_t flags);

// In the following four, one name that is empty or cannot be one refuses the whole request.

/// Has resources checked after a delay in seconds.
QVX_API uint32_t clsvorel_check_resource(const clsvorel_splist* names, uint32_t delay, uint64_t unused,
                                         clsvorel_reslist* results);
QVX_API uint32_t clsvorel_check_resource2(const clsvorel_splist* names, const char* host, uint32_t delay,
                                          clsvorel_progress_callback progress, uint32_t flags,
                                          clsvorel_reslist* results);
/// Reports resources as failed.
QVX_API uint32_t clsvorel_fail_resource(const clsvorel_splist* names, uint64_t unused,
                                        clsvorel_reslist* results);
/// Asks what a user (`identity_kind` 1) or a group (2) may do with resources.
QVX_API uint32_t clsvorel_getperm(const clsvorel_splist* names, int32_t identity_kind, const char* identity,
                                  clsvorel_progress_callback progress, clsvorel_reslist* results);

/// Has the lower daemon run a command on nodes. `payload` becomes the library's when the request is sent,
/// whatever the result; after a refusal (188, 200 for missing arguments, 226, 227) it is still the caller's.
/// The records hold what each node answered. A name that cannot be one is left out, which gives 200.
QVX_API uint32_t clsvorel_remote_exec(clsvorel_ctx* context, const clsvorel_splist* nodes, uint64_t unused,
                                      clsvorelmsg* payload, clsvorel_progress_callback progress,
                                      clsvorel_reslist* results, const char* time_limit);

#endif

#ifndef QVX_CLSVOREL_STATUS_H
#define QVX_CLSVOREL_STATUS_H

#include "qvx/clsvorel_entity.h"

// Questions to the resource daemon. Each fills a fresh list (else it answers 335) with a record for each
// entity, which has the outcome for that entity as its status. The result is 0 when all of them succeeded,
// 184 when the daemon could not be reached, 200 when it or an entity failed.

enum {
  CLSVOREL_STAT_INSTANCES = 0x1,    ///< with instances; only for resources, without a filter
  CLSVOREL_STAT_SERVERS = 0x2,      ///< with related servers
  CLSVOREL_STAT_WHOLE_TYPES = 0x4,  ///< only for types
  CLSVOREL_STAT_UPGRADE = 0x8,      ///< with the state of an upgrade
  CLSVOREL_STAT_EVALUATE = 0x10,    ///< only for instances
  CLSVOREL_STAT_NO_WAIT = 0x20      ///< don't wait for operations that are going on
};

/// Asks for entities of one kind (CLSVOREL_RESOURCE and so on): for those named, for those that a filter
/// picks, on one host; without any of these for all. An empty name counts as none, and names above 255
/// characters are left out. Of the attributes those named are reported, or all.
///
/// 188 unknown kind or no list for the results; 227 when none of the names can be one, and for a filter with
/// a text above 255 characters; 228 for a host with characters that are not allowed; 229 for flags that don't
/// go with the kind or with a filter.
QVX_API uint32_t clsvorel_stat2(const clsvorel_splist* names, uint32_t kind, const clsvorel_splist* filter,
                                const char* host, const clsvorel_splist* attributes, uint32_t flags,
                                clsvorel_reslist* results);

/// The older form, for resources. From then on the daemon takes the context for an old caller's.
QVX_API uint32_t clsvorel_stat(const clsvorel_splist* names, const char* host, uint32_t flags,
                               const clsvorel_splist* attributes, clsvorel_reslist* results);

/// Builds the request of clsvorel_stat2 and leaves it to the caller.
QVX_API uint32_t clsvorel_stat_internal(clsvorel_ctx* context, clsvorelmsg** request, uint32_t kind,
                                        const clsvorel_splist* names, const clsvorel_splist* filter,
                                        const char* host, const clsvorel_splist* attributes, uint32_t flags);

#endif

#ifndef QVX_CLSVOREL_TYPE_H
#define QVX_CLSVOREL_TYPE_H

#include "qvx/clsvorel_entity.h"

// What resource types declare, identifiers of entities, and the question who may administer them.

enum { CLSVOREL_INT = 0, CLSVOREL_STRING = 1 };
enum { CLSVOREL_READONLY = 0x1, CLSVOREL_CONFIG = 0x2, CLSVOREL_REQUIRED = 0x4 };

/// Declares an attribute of a type that is to be registered, in place of an earlier declaration. Without a
/// default value it is required. 15 for a name above 254 bytes.
QVX_API uint32_t clsvorel_type_set_attr(clsvorel_res* type, const char* name, uint32_t data_type,
                                        const char* default_value, uint32_t flags);
/// Reads a declaration that a daemon reported, "_STRING default _READONLY"; not one that was set with the
/// function above. The value has 4,096 bytes and stays as it is when there is no default; a longer one is cut
/// to 4,094. `data_type` and `flags` may be null. 5 when there is none, 4 when it has another form.
QVX_API uint32_t clsvorel_type_get_attr(const clsvorel_res* type, const char* name, uint32_t* data_type,
                                        char* value, uint32_t* flags);

/// A new list of attribute names for a request. 1: whether it exists; 2: what configures a resource; 3: name,
/// type, state, target; 4: name, state, target, hosting members; any other: none. Null without context or
/// memory.
QVX_API clsvorel_splist* clsvorel_get_fixed_attrlist(clsvorel_ctx* context, int32_t selector);

// Identifiers: a resource's name alone, "RT: type", "SERVERPOOL: pool", "SVR: server", and three words for an
// instance of a resource.

/// `kind` as in clsvorel_entity.h. 12 when the name is not valid.
QVX_API uint32_t clsvorel_entity_id_create(clsvorel_ctx* context, const char* name, int32_t kind,
                                           char** identifier);
QVX_API uint32_t clsvorel_entity_id_destroy(clsvorel_ctx* context, char** identifier);
/// Leaves `kind` as it is when the text is no identifier. Three words make an instance, whatever they are.
QVX_API uint32_t clsvorel_get_entity_type(const char* identifier, uint32_t* kind);
/// The three words of an instance. `*size` is the size of each buffer; with 17 it becomes what the first
/// word that didn't fit needs. 12 when there are fewer.
QVX_API uint32_t clsvorel_get_resource_instance_details(const char* identifier, char* first, char* second,
                                                        char* third, uint64_t* size);
/// The same; at least one of the buffers must be given.
QVX_API uint32_t clsvorel_utl_split_resource_instance_id(const char* identifier, char* first, char* second,
                                                         char* third, uint64_t* size);

/// 1 or 0.
QVX_API uint32_t clsvorel_utl_is_resource_id(const char* identifier);
QVX_API uint32_t clsvorel_utl_is_type_id(const char* identifier);
QVX_API uint32_t clsvorel_utl_is_server_pool_id(const char* identifier);
QVX_API uint32_t clsvorel_utl_is_server_group_id(const char* identifier);
QVX_API uint32_t clsvorel_utl_is_server_id(const char* identifier);
QVX_API uint32_t clsvorel_utl_is_resource_instance_id(const char* identifier);

/// Whether a user may administer the resource services, as the cluster's registry has it. 1 when that cannot
/// be read.
QVX_API uint32_t clsvorel_is_vorel_admin(const char* user, uint32_t* is_admin);

#endif

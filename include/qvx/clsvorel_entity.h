#ifndef QVX_CLSVOREL_ENTITY_H
#define QVX_CLSVOREL_ENTITY_H

#include "qvx/clsvorel_list.h"

// Entity records: resources, resource types and server pools, as a request describes them and as a reply
// reports them. Arguments that must be given and are absent give 4. Texts and lists that are handed out
// belong to the record.

typedef struct clsvorel_res clsvorel_res;
typedef struct clsvorel_reslist clsvorel_reslist;

enum {
  CLSVOREL_RESOURCE = 1,
  CLSVOREL_TYPE = 2,
  CLSVOREL_SERVER_POOL = 3,
  CLSVOREL_SERVER = 4,
  CLSVOREL_INSTANCE = 5
};

/// 13 when the name is not one for a resource: at most 254 letters, digits, blanks and . _ - $ #, not
/// beginning with a dot.
QVX_API uint32_t clsvorel_res_create(clsvorel_ctx* context, const char* name, clsvorel_res** record);
QVX_API uint32_t clsvorel_type_create(clsvorel_ctx* context, const char* name, clsvorel_res** record);
QVX_API uint32_t clsvorel_serverpool_create(clsvorel_ctx* context, const char* name, clsvorel_res** record);
/// Takes any name.
QVX_API uint32_t clsvorel_res_internal_create(clsvorel_ctx* context, const char* name, clsvorel_res** record);

/// Free a record with all it owns and clear the pointer. A list that holds the record loses it. Always 0.
QVX_API uint32_t clsvorel_res_destroy(clsvorel_res** record);
QVX_API uint32_t clsvorel_type_destroy(clsvorel_res** record);
QVX_API uint32_t clsvorel_serverpool_destroy(clsvorel_res** record);

QVX_API uint32_t clsvorel_res_get_name(const clsvorel_res* record, const char** name);
/// 5 when there is no such attribute.
QVX_API uint32_t clsvorel_res_get_attr(const clsvorel_res* record, const char* name, const char** value);
/// Adds or replaces an attribute. 15 for a name above 254 bytes.
QVX_API uint32_t clsvorel_res_set_attr(clsvorel_res* record, const char* name, const char* value);
QVX_API uint32_t clsvorel_res_attr_count(const clsvorel_res* record, uint32_t* count);
QVX_API uint32_t clsvorel_res_get_attr_list(const clsvorel_res* record, clsvorel_splist** list);
/// The record takes the list. The one it had becomes the caller's; so it is with the list of records below. 4
/// when another record holds the list.
QVX_API uint32_t clsvorel_res_set_attr_list(clsvorel_res* record, clsvorel_splist* list);
QVX_API uint32_t clsvorel_res_get_node_list(clsvorel_res* record, clsvorel_splist** list);
/// The records nested in this one, or null.
QVX_API uint32_t clsvorel_res_get_reslist(const clsvorel_res* record, clsvorel_reslist** list);
QVX_API uint32_t clsvorel_res_set_reslist(clsvorel_res* record, clsvorel_reslist* list);
QVX_API uint32_t clsvorel_res_get_registered(const clsvorel_res* record, uint32_t* registered);
QVX_API uint32_t clsvorel_res_set_registered(clsvorel_res* record, int8_t registered);
/// The outcome of the last operation on the entity; 8 when there was none.
QVX_API uint32_t clsvorel_res_get_op_status(const clsvorel_res* record, uint32_t* code, const char** text);
/// Without a text it is "Success". 2 when there is no memory for it; then nothing is changed.
QVX_API uint32_t clsvorel_res_set_op_status(clsvorel_res* record, uint32_t code, const char* text);

// Lists of records. A record is in one list at most, and a list holds one record of a name.

QVX_API uint32_t clsvorel_reslist_create(clsvorel_ctx* context, clsvorel_reslist** list);
/// Frees the list with its records, unless a record holds it, and clears the pointer. Always 0.
QVX_API uint32_t clsvorel_reslist_destroy(clsvorel_reslist** list);
/// The list takes the record when the result is 0. 10 when there is one of that name, 4 when another list
/// holds the record.
QVX_API uint32_t clsvorel_reslist_append(clsvorel_reslist* list, clsvorel_res* record);
/// 9 when there is no record of that name.
QVX_API uint32_t clsvorel_reslist_find(const clsvorel_reslist* list, const char* name, clsvorel_res** record);
QVX_API uint32_t clsvorel_reslist_delete_res(clsvorel_reslist* list, const char* name);
/// 11 when the list is empty.
QVX_API uint32_t clsvorel_reslist_first(const clsvorel_reslist* list, clsvorel_res** record);
/// Moves on to the next record; 6, and null, after the last.
QVX_API uint32_t clsvorel_reslist_next(const clsvorel_reslist* list, clsvorel_res** record);
QVX_API uint32_t clsvorel_reslist_count(const clsvorel_reslist* list, uint32_t* count);
/// Despite its name: 1 when the list holds a record or a sequence number, 0 when it is fresh.
QVX_API uint32_t clsvorel_reslist_isempty(const clsvorel_reslist* list);
/// The daemon's number of the event that a reply reflects.
QVX_API uint32_t clsvorel_reslist_set_seqnumber(clsvorel_reslist* list, uint32_t number);
QVX_API uint32_t clsvorel_reslist_get_seqnumber(const clsvorel_reslist* list, uint32_t* number);

#endif

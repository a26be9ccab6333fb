#ifndef QVX_CLSVOREL_LIST_H
#define QVX_CLSVOREL_LIST_H

#include "qvx/clsvorel.h"

// Attribute lists: pairs of a name and a value, in the order in which they were added. They also carry names
// alone, and filters. Names and values hold printable characters except '^'; anything else is refused with
// 4, as are absent arguments. Texts that are handed out belong to the pair and live as long as it stays
// unchanged.

typedef struct clsvorel_sp clsvorel_sp;
typedef struct clsvorel_splist clsvorel_splist;

/// 1 when a text may be a name or a value.
QVX_API uint32_t clsvorel_valid_chars(const clsvorel_ctx* context, const char* text);

/// The value is null when the pair has none; so are the values below.
QVX_API uint32_t clsvorel_sp_get(const clsvorel_sp* pair, const char** name, const char** value);
QVX_API uint32_t clsvorel_sp_get_value(const clsvorel_sp* pair, const char** value);
QVX_API uint32_t clsvorel_sp_set(clsvorel_sp* pair, const char* value);

QVX_API uint32_t clsvorel_splist_create(clsvorel_ctx* context, clsvorel_splist** list);
QVX_API uint32_t clsvorel_splist_create_and_set(clsvorel_ctx* context, const char* name, const char* value,
                                                clsvorel_splist** list);
/// Frees the list with its pairs, unless a record holds it, and clears the pointer. Always 0.
QVX_API uint32_t clsvorel_splist_destroy(clsvorel_splist** list);

/// Adds a pair, or gives the first pair of that name another value.
QVX_API uint32_t clsvorel_splist_append(clsvorel_splist* list, const char* name, const char* value);
/// 5 when there is no pair of that name, here and in the next two.
QVX_API uint32_t clsvorel_splist_replace(clsvorel_splist* list, const char* name, const char* value);
QVX_API uint32_t clsvorel_splist_find(const clsvorel_splist* list, const char* name, const char** value);
QVX_API uint32_t clsvorel_splist_delete_sp(clsvorel_splist* list, const char* name);

/// 11 when the list is empty.
QVX_API uint32_t clsvorel_splist_first(const clsvorel_splist* list, clsvorel_sp** pair);
/// Moves on to the next pair; 6, and null, after the last.
QVX_API uint32_t clsvorel_splist_next(const clsvorel_splist* list, clsvorel_sp** pair);
QVX_API uint32_t clsvorel_splist_count(const clsvorel_splist* list, uint32_t* count);

// Filters: expressions that the daemon evaluates, as lists of their tokens. They are taken wherever a request
// takes a filter, and most requests take one in place of names. They know the attributes that a status query
// reports: "NAME", "TYPE", "STATE", "TARGET" and those that an entity was registered with.

/// `operation`: 1 ==, 2 !=, 3 >, 4 <, 5 contains, 6 starts with, 7 ends with. 13 when the attribute or the
/// value holds a character that is not allowed.
QVX_API uint32_t clsvorel_compfilter_create(clsvorel_ctx* context, const char* attribute, int32_t operation,
                                            const char* value, clsvorel_splist** filter);
/// `operation`: 1 both, 2 one of them. The two filters are copied.
QVX_API uint32_t clsvorel_exprfilter_create(const clsvorel_splist* first, uint32_t operation,
                                            const clsvorel_splist* second, clsvorel_splist** filter);
QVX_API uint32_t clsvorel_filter_destroy(clsvorel_splist** filter);
/// Writes the tokens to standard output.
QVX_API uint32_t clsvorel_filter_print(const clsvorel_splist* filter);

// Environments: attributes and values that travel with the names of a request. The first node, which
// clsvorel_env_create makes, stands for all.

typedef struct clsvorel_env clsvorel_env;

/// 0 or 200.
QVX_API uint32_t clsvorel_env_create(clsvorel_ctx* context, clsvorel_env** environment);
/// Adds an attribute, also when there is one of that name. 104 without environment, 105 when nothing was
/// added.
QVX_API uint32_t clsvorel_env_set(clsvorel_env* environment, const char* attribute, const char* value);
QVX_API uint32_t clsvorel_env_delete(clsvorel_env* environment);
/// Hands over a line for each node.
QVX_API void clsvorel_env_format(const clsvorel_env* environment, clsvorel_text_callback callback,
                                 void* argument);

#endif

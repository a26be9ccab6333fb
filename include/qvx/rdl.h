#ifndef QVX_RDL_H
#define QVX_RDL_H

#include <stddef.h>
#include <stdint.h>

#include "qvx/export.h"

// Lists of resource discovery. Each element is in one list at most; only an element in none can be destroyed.
// All calls answer a result of qvx/rdret.h. Names, texts and bytes are copied, pointers are not.

typedef struct rd_cx rd_cx;
typedef struct rdle rdle;

/// Callers get pointers to lists and never look into them.
typedef struct rdl {
  uint64_t reserved;
} rdl;

/// Types of elements.
enum {
  RDLET_PTR = 1,    ///< a pointer
  RDLET_STR = 2,    ///< a text
  RDLET_OCT = 3,    ///< bytes
  RDLET_NVSTR = 4,  ///< a name and a value, both texts
  RDLET_NVOCT = 5,  ///< a name and a value, both bytes
  RDLET_NVPTR = 6   ///< a name, which stays the caller's, and a pointer
};

typedef uint32_t (*rdl_function)(void* argument, rdl* list, rdle* element);
typedef void (*rdl_change)(void* argument);

/// `formatter` shows an element in traces; null for none.
QVX_API uint32_t rdl_Create(rd_cx* context, const char* name, rdl** list, rdl_function formatter,
                            void* argument);
QVX_API uint32_t rd_cxCreateList(rd_cx* context, const char* name, rdl** list, rdl_function formatter,
                                 void* argument);

/// Makes a list in storage of the caller's, which isn't shown among the context's lists. It ends with
/// rdl_DestroyContents. `name` may be null.
QVX_API uint32_t rdl_Init(rdl* list, const char* name, rd_cx* context, rdl_function formatter,
                          void* argument);

/// Both destroy the list and its elements.
QVX_API uint32_t rdl_Destroy(rdl* list);
QVX_API uint32_t rdl_DestroyContents(rdl* list);

QVX_API void rdl_check(rdl* list);                      ///< ends the process when this is no list
QVX_API uint32_t rdl_Append(rdl* list, rdle* element);  ///< RDRET_BADPARAM when it is in a list already
QVX_API uint32_t rdl_GetFirst(rdl* list, rdle** element);
QVX_API uint32_t rdl_GetLast(rdl* list, rdle** element);
QVX_API rdle* rdl_GetNext(rdl* list, rdle* element);
QVX_API uint32_t rdl_GetCnt(rdl* list, uint32_t* count);
QVX_API uint32_t rdl_GetCtx(rdl* list, rd_cx** context);
QVX_API uint32_t rdl_GetName(rdl* list, char** name);
QVX_API uint32_t rdl_SetName(rdl* list, const char* name);
QVX_API uint32_t rdl_SetChangeCB(rdl* list, rdl_change callback, void* argument);  ///< kept, never called
QVX_API uint32_t rdl_GetChangeCB(rdl* list, rdl_change* callback, void** argument);

/// Calls the function for each element, until one answers something else than 0, which is the result then.
/// The function must not remove its element.
QVX_API uint32_t rdl_Apply(rdl* list, rdl_function function, void* argument);
QVX_API uint32_t rd_cxLeListApply(rd_cx* context, rdl_function function, void* argument);  ///< all elements
QVX_API uint32_t rdl_Show(rdl* list);

/// 1 when an element's text or name is this one, whatever the case of its letters.
QVX_API uint32_t rdl_StrInList(rd_cx* context, rdl* list, const char* text);

// Making elements. At least one of `list`, which gets it, and `element` must be given. `user` is the
// caller's.

QVX_API uint32_t rdle_CreatePtr(rd_cx* context, void* pointer, uint32_t user, rdl* list, rdle** element);
QVX_API uint32_t rdle_CreateString(rd_cx* context, const char* text, uint32_t user, rdl* list,
                                   rdle** element);
QVX_API uint32_t rdle_CreateOctets(rd_cx* context, const void* bytes, uint32_t length, uint32_t user,
                                   rdl* list, rdle** element);
QVX_API uint32_t rdle_CreateNVString(rd_cx* context, uint32_t user, const char* name, const char* value,
                                     rdl* list, rdle** element);
QVX_API uint32_t rdle_CreateNVOctets(rd_cx* context, uint32_t user, const void* name, uint32_t name_length,
                                     const void* value, uint32_t value_length, rdl* list, rdle** element);
QVX_API uint32_t rdle_CreateNVPtr(rd_cx* context, uint32_t user, const char* name, void* pointer, rdl* list,
                                  rdle** element);

// The same, with failures thrown when the context was made so.

QVX_API uint32_t rd_cxCreatePtrLE(rd_cx* context, void* pointer, uint32_t user, rdl* list, rdle** element);
QVX_API uint32_t rd_cxCreateStringLE(rd_cx* context, const char* text, uint32_t user, rdl* list,
                                     rdle** element);
QVX_API uint32_t rd_cxCreateOctetsLE(rd_cx* context, const void* bytes, uint32_t length, uint32_t user,
                                     rdl* list, rdle** element);
QVX_API uint32_t rd_cxCreateNVStringLE(rd_cx* context, uint32_t user, const char* name, const char* value,
                                       rdl* list, rdle** element);
QVX_API uint32_t rd_cxCreateNVOctetsLE(rd_cx* context, uint32_t user, const void* name, uint32_t name_length,
                                       const void* value, uint32_t value_length, rdl* list, rdle** element);
QVX_API uint32_t rd_cxCreateNVPtrLE(rd_cx* context, uint32_t user, const char* name, void* pointer, rdl* list,
                                    rdle** element);

// Reading elements: RDRET_BADTYPE for an element of another type, RDRET_TOOSMALL for a small buffer. Texts
// are copies.

QVX_API uint32_t rdle_GetPtrData(rdle* element, void** pointer);
QVX_API uint32_t rdle_SetPtrData(rdle* element, void* pointer);
QVX_API uint32_t rdle_GetPtrs(rdle* element, const char** name, void** pointer);
QVX_API uint32_t rdle_GetString(rdle* element, char** text);  ///< the text, or a named element's name
QVX_API uint32_t rdle_GetStringName(rdle* element, char** name);
QVX_API uint32_t rdle_GetStringValue(rdle* element, char** value);
QVX_API uint32_t rdle_GetOctets(rdle* element, void* buffer, uint32_t size, uint32_t* length);
QVX_API uint32_t rdle_GetOctetName(rdle* element, void* buffer, uint32_t size, uint32_t* length);
QVX_API uint32_t rdle_GetOctetValue(rdle* element, void* buffer, uint32_t size, uint32_t* length);
QVX_API uint32_t rdle_GetType(rdle* element, uint32_t* type);
QVX_API uint32_t rdle_GetCtx(rdle* element, rd_cx** context);
QVX_API uint32_t rdle_GetList(rdle* element, rdl** list);
QVX_API uint32_t rdle_GetNext(rdle* element, rdle** next);
QVX_API uint32_t rdle_GetPrev(rdle* element, rdle** previous);
QVX_API uint32_t rdle_SetChangeCB(rdle* element, rdl_change callback, void* argument);
QVX_API uint32_t rdle_GetChangeCB(rdle* element, rdl_change* callback, void** argument);

/// Takes an element out of its list, and destroys it when `destroy` isn't 0.
QVX_API uint32_t rdle_Remove(rdle* element, uint32_t destroy);
QVX_API uint32_t rdle_Destroy(rdle* element);  ///< RDRET_BADPARAM when it is in a list; null is ignored
QVX_API uint32_t rdle_Clone(rdle* element, rdle** clone);
QVX_API void rdle_check(rdle* element);  ///< ends the process when this is no element
QVX_API uint32_t rdle_Show(rdle* element);
QVX_API uint32_t rdle_ShowAny(void* argument, rdl* list, rdle* element);

// Formatters: for elements of any type, for those that point to lists, and for attributes.

QVX_API uint32_t rdle_Format(void* argument, rdl* list, rdle* element);
QVX_API uint32_t rdle_FmtListElem(void* argument, rdl* list, rdle* element);
QVX_API uint32_t rdle_FmtAttrs(void* argument, rdl* list, rdle* element);

#endif

#ifndef QVX_CLSXLIST_H
#define QVX_CLSXLIST_H

#include "qvx/clsxarray.h"

typedef struct clsxlist_elem {
  struct clsxlist_elem* next;
  struct clsxlist_elem* prev;
  void* object;  ///< may be null
} clsxlist_elem;

/// A doubly linked list of pointers. It never owns what they point to. Callers read the fields; a record that
/// is all zero but for `cb` is an empty list too. One thread at a time may use a list.
struct clsxlist {
  clsxlist_elem* head;
  clsxlist_elem* tail;
  uint64_t reserved;
  const clscb* cb;
  uint32_t flags;  ///< CLSXLIST_ALLOCATED
  uint64_t count;
};

#define CLSXLIST_ALLOCATED 0x40000000u  ///< the record was made by a function of this header

QVX_API uint64_t clsxlist_Create(const clscb* cb, clsxlist** list);

/// Releases the elements, after `destroy` (may be null) was called for every object, null ones included; and
/// the record, when it was made here.
QVX_API uint64_t clsxlist_Free(clsxlist* list, clsxdestroy destroy);

/// The same, and sets the caller's pointer to null when the record was released.
QVX_API uint64_t clsxlist_FreePtr(clsxlist** list, clsxdestroy destroy);

QVX_API uint64_t clsxlist_AppendObject(clsxlist* list, void* object);

/// Link an element of the caller's. The list releases it with the others.
QVX_API void clsxlist_Append(clsxlist* list, clsxlist_elem* element);
QVX_API void clsxlist_Prepend(clsxlist* list, clsxlist_elem* element);

/// Puts a caller's element in the place of another one, which stays as it is.
QVX_API void clsxlist_Replace(clsxlist* list, clsxlist_elem* old_element, clsxlist_elem* new_element);

/// Unlinks an element and leaves it to the caller.
QVX_API void clsxlist_Delete(clsxlist* list, clsxlist_elem* element);

/// Removes the first element with this object. Returns the object when there is none, else null.
QVX_API void* clsxlist_DeleteObject(clsxlist* list, void* object);

// Functions with a comparison take null for the order of addresses, and skip objects that are null.

/// Sorted insert, with the modes of clsxarray_Insert. `element` (may be null) receives the new element or
/// null.
QVX_API uint64_t clsxlist_Insert(clsxlist* list, clsxcompare compare, void* context, void* object,
                                 uint32_t mode, clsxlist_elem** element);
QVX_API uint64_t clsxlist_ReverseInsert(clsxlist* list, clsxcompare compare, void* context, void* object,
                                        uint32_t mode, clsxlist_elem** element);

/// The first element that is not less than the key, or null.
QVX_API clsxlist_elem* clsxlist_Find(const clsxlist* list, clsxcompare compare, void* context, void* key);

/// The same element when it is equal to the key, else null.
QVX_API clsxlist_elem* clsxlist_FindExact(const clsxlist* list, clsxcompare compare, void* context,
                                          void* key);

/// Objects that are null are not visited.
QVX_API uint64_t clsxlist_Walk(const clsxlist* list, clsxvisit visit, void* context);
QVX_API uint64_t clsxlist_ReverseWalk(const clsxlist* list, clsxvisit visit, void* context);

/// Null at or beyond the count.
QVX_API clsxlist_elem* clsxlist_ElementAt(const clsxlist* list, uint64_t index);

/// Appends an object unless the list holds it.
QVX_API uint64_t clsxlist_UnionObject(clsxlist* list, void* object);

/// Appends the objects of `source` that `destination` doesn't hold; both may be null. Without a destination a
/// new list is made. Objects for which there is no memory are left out. Returns the destination.
QVX_API clsxlist* clsxlist_Union(clsxlist* destination, const clsxlist* source);

/// Appends the objects of `source`.
QVX_API uint64_t clsxlist_Copy(clsxlist* destination, const clsxlist* source);

/// Moves all elements in front of `before` (null: to the end) and returns their number. The source record is
/// zero afterwards, and its memory is the caller's. A list that is to be moved into itself stays as it is.
QVX_API uint64_t clsxlist_Splice(clsxlist* destination, clsxlist* source, clsxlist_elem* before);

/// Moves all elements to the end and answers a result. An empty source keeps its record.
QVX_API uint64_t clsxlist_Join(const clscb* cb, clsxlist* destination, clsxlist* source);

/// Sorts the objects; elements without one are removed.
QVX_API uint64_t clsxlist_Sort(clsxlist* list, clsxcompare compare, void* context);

/// A new array of the objects that are not null.
QVX_API uint64_t clsxlist_ToArray(const clscb* cb, const clsxlist* list, clsxarray** parray);

#endif

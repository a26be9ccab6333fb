#ifndef QVX_CLSXARRAY_H
#define QVX_CLSXARRAY_H

#include "qvx/clsxutil.h"

/// A growable array of pointers. It never owns what they point to. Callers read the fields. One thread at a
/// time may use an array.
typedef struct clsxarray {
  const clscb* cb;
  uint64_t reserved;
  uint32_t flags;
  uint64_t capacity;  ///< 8 at least
  uint64_t count;
  void** slots;  ///< those behind `count` are null
} clsxarray;

typedef struct clsxlist clsxlist;

#define CLSX_NO_INDEX UINT64_MAX

/// `initial_capacity` may be 0.
QVX_API uint64_t clsxarray_Create(const clscb* cb, uint64_t initial_capacity, clsxarray** array);

/// Releases the array, after `destroy` (may be null) was called for every slot in use, null ones included.
QVX_API uint64_t clsxarray_Free(clsxarray* array, clsxdestroy destroy);

/// The same, and sets the caller's pointer to null.
QVX_API uint64_t clsxarray_FreePtr(clsxarray** array, clsxdestroy destroy);

/// A new array with the same pointers.
QVX_API uint64_t clsxarray_Dup(const clscb* cb, const clsxarray* source, clsxarray** copy);

/// A new list of the elements that are not null.
QVX_API uint64_t clsxarray_ToList(const clscb* cb, const clsxarray* array, clsxlist** plist);

QVX_API uint64_t clsxarray_Append(clsxarray* array, void* element);

/// CLSXERR_INTERNAL for an index beyond the end.
QVX_API uint64_t clsxarray_InsertAt(clsxarray* array, void* element, uint64_t index);

/// Does nothing for an index beyond the end.
QVX_API void clsxarray_DeleteAt(clsxarray* array, uint64_t index);

// Functions with a comparison take null for the order of addresses, and skip elements that are null.

/// Sorted insert: in front of equal elements (Insert) or behind them (ReverseInsert). Mode 0 always inserts,
/// mode 1 only when there is no equal element, any other mode never. `index` (may be null) receives the
/// element's place, or CLSX_NO_INDEX when nothing was inserted, which is no failure.
QVX_API uint64_t clsxarray_Insert(clsxarray* array, clsxcompare compare, void* context, void* element,
                                  uint32_t mode, uint64_t* index);
QVX_API uint64_t clsxarray_ReverseInsert(clsxarray* array, clsxcompare compare, void* context, void* element,
                                         uint32_t mode, uint64_t* index);

/// The index of the first element that is not less than the key, or the count.
QVX_API uint64_t clsxarray_Find(const clsxarray* array, clsxcompare compare, void* context, void* key);

/// 1 when the element found that way is equal to the key; then `index` (may be null) receives its place.
QVX_API uint32_t clsxarray_FindExact(const clsxarray* array, clsxcompare compare, void* context, void* key,
                                     uint64_t* index);

/// The index of the last element that is not greater than the key, or CLSX_NO_INDEX.
QVX_API uint64_t clsxarray_ReverseFind(const clsxarray* array, clsxcompare compare, void* context, void* key);

/// Null elements are visited too.
QVX_API uint64_t clsxarray_Walk(const clsxarray* array, clsxvisit visit, void* context);
QVX_API uint64_t clsxarray_ReverseWalk(const clsxarray* array, clsxvisit visit, void* context);

/// `compare` gets two elements, null ones included. Always 0.
QVX_API uint64_t clsxarray_Sort(clsxarray* array, clsxcompare compare, void* context);

#endif

/*
 * Keeps pointers in a block that grows, without owning what they point to: elements are destroyed
 * only if the caller passes a destroy function when freeing. Insertion by position, at the end or
 * by order goes through clsxarray_InsertAt, which makes room when the block is full. The searches
 * and the ordered insertions scan one by one and rely on ascending order under the comparison they
 * are given, which clsxarray_Sort can establish. Inserting and deleting shift the elements behind,
 * so indexes kept from earlier calls may no longer fit.
 */
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "qvx/clsxlist.h"
#include "xml/check.h"
#include "xml/order.h"

using namespace qvx;

namespace {

constexpr uint64_t kSmallest = 8;
constexpr uint32_t kAllocated = 0x40000000;

uint64_t make(const clscb* cb, uint64_t capacity, clsxarray** out) {
  auto* const array = static_cast<clsxarray*>(clsxutil_CAlloc(cb, 1, sizeof(clsxarray)));
  if (!array) return CLSXERR_MEMORY;
  array->cb = cb;
  // The capacity is at least 8, even if 0 is asked for. grow() depends on this, as doubling 0
  // would give no room.
  array->capacity = std::max(capacity, kSmallest);
  array->slots = static_cast<void**>(clsxutil_CAlloc(cb, array->capacity, sizeof(void*)));
  if (!array->slots) {
    clsxutil_Free(cb, array);
    return CLSXERR_MEMORY;
  }
  *out = array;
  return CLSXERR_OK;
}

uint64_t grow(clsxarray& array) {
  // The doubling is in the element size: capacity 8 with 16 bytes each gives 16 slots. The old
  // block is freed only after the new one is filled, so a failed allocation leaves the array as it
  // was.
  auto** const slots = static_cast<void**>(clsxutil_CAlloc(array.cb, array.capacity, 2 * sizeof(void*)));
  if (!slots) return CLSXERR_MEMORY;
  std::memcpy(slots, array.slots, array.count * sizeof(void*));
  clsxutil_Free(array.cb, array.slots);
  array.slots = slots;
  array.capacity *= 2;
  return CLSXERR_OK;
}

// An element that is not wanted is no error: the result is CLSXERR_OK, and only the index
// CLSX_NO_INDEX shows that nothing was inserted.
uint64_t insert_sorted(clsxarray* array, void* element, bool wanted, uint64_t place, uint64_t* index) {
  const uint64_t result = wanted ? clsxarray_InsertAt(array, element, place) : uint64_t(CLSXERR_OK);
  if (index) *index = wanted && result == CLSXERR_OK ? place : CLSX_NO_INDEX;
  return result;
}

}  // namespace

uint64_t clsxarray_Create(const clscb* cb, uint64_t initial_capacity, clsxarray** array) {
  if (!array) return CLSXERR_NULL;
  *array = nullptr;
  // make() sets the pointer only on success, so after a failure the caller finds null.
  const uint64_t result = make(cb, initial_capacity, array);
  if (*array) (*array)->flags = kAllocated;
  return result;
}

uint64_t clsxarray_Free(clsxarray* array, clsxdestroy destroy) {
  if (!array) return CLSXERR_OK;
  for (uint64_t i = 0; destroy && i < array->count; ++i) destroy(array->cb, array->slots[i]);
  clsxutil_Free(array->cb, array->slots);
  clsxutil_Free(array->cb, array);
  return CLSXERR_OK;
}

uint64_t clsxarray_FreePtr(clsxarray** array, clsxdestroy destroy) {
  if (!array || !*array) return CLSXERR_NULL;
  return clsxarray_Free(std::exchange(*array, nullptr), destroy);
}

// The copy has its own block but shares the elements with the source, so a destroy function may be
// used on just one of the two. The mark set by clsxarray_Create is not copied.
uint64_t clsxarray_Dup(const clscb* cb, const clsxarray* source, clsxarray** copy) {
  if (copy) *copy = nullptr;
  if (!source || !copy) return CLSXERR_NULL;
  if (const uint64_t result = make(cb, source->capacity, copy)) return result;
  (*copy)->flags = source->flags & ~kAllocated;
  (*copy)->reserved = source->reserved;
  (*copy)->count = source->count;
  std::memcpy((*copy)->slots, source->slots, source->count * sizeof(void*));
  return CLSXERR_OK;
}

uint64_t clsxarray_ToList(const clscb* cb, const clsxarray* array, clsxlist** plist) {
  CLSX_REQUIRE_POINTER(array, CLSXERR_NULL);
  CLSX_REQUIRE_POINTER(plist, CLSXERR_NULL);
  uint64_t result = clsxlist_Create(cb, plist);
  for (uint64_t i = 0; !result && i < array->count; ++i) {
    if (array->slots[i]) result = clsxlist_AppendObject(*plist, array->slots[i]);
  }
  // A list that was filled only in part is given up without a destroy function, because its
  // elements still belong to the array.
  if (result && *plist) clsxlist_FreePtr(plist, nullptr);
  return result;
}

uint64_t clsxarray_Append(clsxarray* array, void* element) {
  if (!array || !element) return CLSXERR_NULL;
  return clsxarray_InsertAt(array, element, array->count);
}

uint64_t clsxarray_InsertAt(clsxarray* array, void* element, uint64_t index) {
  CLSX_CHECK(array && element, "(0)", CLSXERR_NULL);
  CLSX_CHECK(index <= array->count, "(0)", CLSXERR_INTERNAL);
  if (array->count == array->capacity) {
    if (const uint64_t result = grow(*array)) return result;
  }
  void** const slot = array->slots + index;
  // The ranges overlap, hence memmove. With 5 elements and index 2, three pointers move up by one
  // slot; at the end of the array nothing moves.
  std::memmove(slot + 1, slot, (array->count - index) * sizeof(void*));
  *slot = element;
  ++array->count;
  return CLSXERR_OK;
}

void clsxarray_DeleteAt(clsxarray* array, uint64_t index) {
  if (!array || index >= array->count) return;
  // The count is lowered first, so that count - index is the number of pointers behind the gap.
  // Deleting index 1 of 5 moves 3 pointers and clears slot 4. The element itself is not destroyed.
  --array->count;
  void** const slot = array->slots + index;
  std::memmove(slot, slot + 1, (array->count - index) * sizeof(void*));
  array->slots[array->count] = nullptr;
}

// Finds the first element that is not less than the new one and inserts before it, so a new
// element goes in front of its equals. In 1 3 3 5, a 3 gets index 1. The last comparison, 0 for an
// equal element, goes to wants_insert() together with the mode; an order of 1 stands for an array
// in which nothing was compared.
uint64_t clsxarray_Insert(clsxarray* array, clsxcompare compare, void* context, void* element, uint32_t mode,
                          uint64_t* index) {
  uint64_t place = 0;
  int32_t order = 1;
  for (; array && place < array->count; ++place) {
    void* const other = array->slots[place];
    if (other && (order = compare_with(compare, context, other, element)) >= 0) break;
  }
  return insert_sorted(array, element, array && wants_insert(mode, order), place, index);
}

// The counterpart from the end: the new element goes behind its equals, so a 3 in 1 3 3 5 gets
// index 3. Nothing compared counts as -1 here.
uint64_t clsxarray_ReverseInsert(clsxarray* array, clsxcompare compare, void* context, void* element,
                                 uint32_t mode, uint64_t* index) {
  uint64_t place = array ? array->count : 0;
  int32_t order = -1;
  for (; place > 0; --place) {
    void* const other = array->slots[place - 1];
    if (other && (order = compare_with(compare, context, other, element)) <= 0) break;
  }
  return insert_sorted(array, element, array && wants_insert(mode, order), place, index);
}

// Gives the first element that is not less than the key, which need not be equal. In 1 3 5, the
// key 4 gives index 2 and the key 9 gives 3, the count, which is not a valid index.
uint64_t clsxarray_Find(const clsxarray* array, clsxcompare compare, void* context, void* key) {
  if (!array) return CLSX_NO_INDEX;
  for (uint64_t i = 0; i < array->count; ++i) {
    if (array->slots[i] && compare_with(compare, context, array->slots[i], key) >= 0) return i;
  }
  return array->count;
}

uint32_t clsxarray_FindExact(const clsxarray* array, clsxcompare compare, void* context, void* key,
                             uint64_t* index) {
  const uint64_t found = clsxarray_Find(array, compare, context, key);
  if (!array || found == array->count) return 0;
  // The search also stops at greater elements, so equality takes a second comparison. `index` is
  // left alone unless an equal element is found.
  if (compare_with(compare, context, array->slots[found], key) != 0) return 0;
  if (index) *index = found;
  return 1;
}

// Gives the last element that is not greater than the key: in 1 3 5, the key 4 gives index 1. If
// there is none, the result is CLSX_NO_INDEX, not the count.
uint64_t clsxarray_ReverseFind(const clsxarray* array, clsxcompare compare, void* context, void* key) {
  for (uint64_t i = array ? array->count : 0; i-- > 0;) {
    if (array->slots[i] && compare_with(compare, context, array->slots[i], key) <= 0) return i;
  }
  return CLSX_NO_INDEX;
}

// The first result other than 0 ends the walk and is returned, so a visitor can use it to stop
// early.
uint64_t clsxarray_Walk(const clsxarray* array, clsxvisit visit, void* context) {
  if (!array || !visit) return CLSXERR_NULL;
  for (uint64_t i = 0; i < array->count; ++i) {
    if (const uint64_t result = visit(context, array->slots[i])) return result;
  }
  return CLSXERR_OK;
}

uint64_t clsxarray_ReverseWalk(const clsxarray* array, clsxvisit visit, void* context) {
  if (!array || !visit) return CLSXERR_NULL;
  // The test comes before the decrement, so the body sees count - 1 down to 0 and the unsigned
  // index does not wrap within it.
  for (uint64_t i = array->count; i-- > 0;) {
    if (const uint64_t result = visit(context, array->slots[i])) return result;
  }
  return CLSXERR_OK;
}

uint64_t clsxarray_Sort(clsxarray* array, clsxcompare compare, void* context) {
  struct Order {
    clsxcompare compare;
    void* context;
  } order{compare, context};
  // Unlike std::sort, this stays within the array whatever the caller's comparison answers.
  ::qsort_r(
      array->slots, array->count, sizeof(void*),
      [](const void* a, const void* b, void* order) -> int {
        // qsort_r passes the addresses of slots, so one more step leads to the elements that the
        // caller's comparison expects. Equal elements may change places.
        const auto& [compare, context] = *static_cast<const Order*>(order);
        return compare_with(compare, context, *static_cast<void* const*>(a), *static_cast<void* const*>(b));
      },
      &order);
  return CLSXERR_OK;
}

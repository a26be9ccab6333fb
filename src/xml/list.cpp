#include <utility>

#include "qvx/clsxlist.h"
#include "xml/check.h"
#include "xml/order.h"

using namespace qvx;

namespace {

clsxlist_elem* make_element(const clsxlist& list, void* object) {
  auto* const element = static_cast<clsxlist_elem*>(clsxutil_CAlloc(list.cb, 1, sizeof(clsxlist_elem)));
  if (element) element->object = object;
  return element;
}

/// Links a chain of elements in front of `before`, at the end without one.
void link(clsxlist& list, clsxlist_elem* first, clsxlist_elem* last, uint64_t count, clsxlist_elem* before) {
  first->prev = before ? before->prev : list.tail;
  last->next = before;
  (first->prev ? first->prev->next : list.head) = first;
  (before ? before->prev : list.tail) = last;
  list.count += count;
}

/// Inserts the object in front of `before` when that is wanted.
uint64_t insert_sorted(clsxlist& list, void* object, bool wanted, clsxlist_elem* before,
                       clsxlist_elem** out) {
  clsxlist_elem* const element = wanted ? make_element(list, object) : nullptr;
  if (element) link(list, element, element, 1, before);
  if (out) *out = element;
  return wanted && !element ? CLSXERR_MEMORY : CLSXERR_OK;
}

clsxlist_elem* find_object(const clsxlist& list, const void* object) {
  clsxlist_elem* element = list.head;
  while (element && element->object != object) element = element->next;
  return element;
}

}  // namespace

uint64_t clsxlist_Create(const clscb* cb, clsxlist** list) {
  if (!list) return CLSXERR_NULL;
  *list = static_cast<clsxlist*>(clsxutil_CAlloc(cb, 1, sizeof(clsxlist)));
  if (!*list) return CLSXERR_MEMORY;
  (*list)->flags = CLSXLIST_ALLOCATED;
  (*list)->cb = cb;
  return CLSXERR_OK;
}

uint64_t clsxlist_Free(clsxlist* list, clsxdestroy destroy) {
  if (!list) return CLSXERR_NULL;
  const clsxlist old = std::exchange(*list, {});
  for (clsxlist_elem* element = old.head; element;) {
    if (destroy) destroy(old.cb, element->object);
    clsxutil_Free(old.cb, std::exchange(element, element->next));
  }
  if (old.flags & CLSXLIST_ALLOCATED) clsxutil_Free(old.cb, list);
  return CLSXERR_OK;
}

uint64_t clsxlist_FreePtr(clsxlist** list, clsxdestroy destroy) {
  if (!list || !*list) return CLSXERR_NULL;
  const bool allocated = (*list)->flags & CLSXLIST_ALLOCATED;
  clsxlist_Free(*list, destroy);
  if (allocated) *list = nullptr;
  return CLSXERR_OK;
}

uint64_t clsxlist_AppendObject(clsxlist* list, void* object) {
  if (!list) return CLSXERR_OK;
  return insert_sorted(*list, object, true, nullptr, nullptr);
}

void clsxlist_Append(clsxlist* list, clsxlist_elem* element) {
  if (list && element) link(*list, element, element, 1, nullptr);
}

void clsxlist_Prepend(clsxlist* list, clsxlist_elem* element) {
  if (list && element) link(*list, element, element, 1, list->head);
}

void clsxlist_Replace(clsxlist* list, clsxlist_elem* old_element, clsxlist_elem* new_element) {
  new_element->next = old_element->next;
  new_element->prev = old_element->prev;
  (new_element->prev ? new_element->prev->next : list->head) = new_element;
  (new_element->next ? new_element->next->prev : list->tail) = new_element;
}

void clsxlist_Delete(clsxlist* list, clsxlist_elem* element) {
  if (!list || !element) return;
  (element->prev ? element->prev->next : list->head) = element->next;
  (element->next ? element->next->prev : list->tail) = element->prev;
  element->next = element->prev = nullptr;
  --list->count;
}

void* clsxlist_DeleteObject(clsxlist* list, void* object) {
  clsxlist_elem* const element = list && object ? find_object(*list, object) : nullptr;
  if (!element) return object;
  clsxlist_Delete(list, element);
  clsxutil_Free(list->cb, element);
  return nullptr;
}

uint64_t clsxlist_Insert(clsxlist* list, clsxcompare compare, void* context, void* object, uint32_t mode,
                         clsxlist_elem** element) {
  if (element) *element = nullptr;
  if (!list) return CLSXERR_OK;
  clsxlist_elem* place = list->head;
  int32_t order = 1;
  for (; place; place = place->next) {
    if (place->object && (order = compare_with(compare, context, place->object, object)) >= 0) break;
  }
  return insert_sorted(*list, object, wants_insert(mode, order), place, element);
}

uint64_t clsxlist_ReverseInsert(clsxlist* list, clsxcompare compare, void* context, void* object,
                                uint32_t mode, clsxlist_elem** element) {
  if (element) *element = nullptr;
  if (!list) return CLSXERR_OK;
  clsxlist_elem* place = list->tail;
  int32_t order = -1;
  for (; place; place = place->prev) {
    if (place->object && (order = compare_with(compare, context, place->object, object)) <= 0) break;
  }
  return insert_sorted(*list, object, wants_insert(mode, order), place ? place->next : list->head, element);
}

clsxlist_elem* clsxlist_Find(const clsxlist* list, clsxcompare compare, void* context, void* key) {
  clsxlist_elem* element = list ? list->head : nullptr;
  while (element && !(element->object && compare_with(compare, context, element->object, key) >= 0)) {
    element = element->next;
  }
  return element;
}

clsxlist_elem* clsxlist_FindExact(const clsxlist* list, clsxcompare compare, void* context, void* key) {
  clsxlist_elem* const found = clsxlist_Find(list, compare, context, key);
  return found && compare_with(compare, context, found->object, key) == 0 ? found : nullptr;
}

uint64_t clsxlist_Walk(const clsxlist* list, clsxvisit visit, void* context) {
  if (!visit) return CLSXERR_OK;
  for (const clsxlist_elem *element = list->head, *next; element; element = next) {
    next = element->next;
    if (!element->object) continue;
    if (const uint64_t result = visit(context, element->object)) return result;
  }
  return CLSXERR_OK;
}

uint64_t clsxlist_ReverseWalk(const clsxlist* list, clsxvisit visit, void* context) {
  if (!visit) return CLSXERR_OK;
  for (const clsxlist_elem *element = list->tail, *next; element; element = next) {
    next = element->prev;
    if (!element->object) continue;
    if (const uint64_t result = visit(context, element->object)) return result;
  }
  return CLSXERR_OK;
}

clsxlist_elem* clsxlist_ElementAt(const clsxlist* list, uint64_t index) {
  clsxlist_elem* element = list->head;
  while (element && index-- > 0) element = element->next;
  return element;
}

uint64_t clsxlist_UnionObject(clsxlist* list, void* object) {
  return find_object(*list, object) ? uint64_t(CLSXERR_OK) : clsxlist_AppendObject(list, object);
}

clsxlist* clsxlist_Union(clsxlist* destination, const clsxlist* source) {
  if (!source) return destination;
  if (!destination) clsxlist_Create(source->cb, &destination);
  if (!destination) return nullptr;
  for (const clsxlist_elem* element = source->head; element; element = element->next) {
    clsxlist_UnionObject(destination, element->object);
  }
  return destination;
}

uint64_t clsxlist_Copy(clsxlist* destination, const clsxlist* source) {
  if (!destination || !source) return CLSXERR_OK;
  uint64_t left = source->count;  // the source may be the destination
  for (const clsxlist_elem* element = source->head; element && left > 0; element = element->next, --left) {
    if (const uint64_t result = clsxlist_AppendObject(destination, element->object)) return result;
  }
  return CLSXERR_OK;
}

uint64_t clsxlist_Splice(clsxlist* destination, clsxlist* source, clsxlist_elem* before) {
  if (destination == source) return 0;
  const uint64_t moved = source->count;
  if (destination->count == 0) {
    // Whether its memory was allocated here stays a matter of each record.
    const uint32_t flags = (destination->flags & CLSXLIST_ALLOCATED) | (source->flags & ~CLSXLIST_ALLOCATED);
    const clscb* const cb = source->cb ? source->cb : destination->cb;
    *destination = *source;
    destination->flags = flags;
    destination->cb = cb;
  } else {
    if (moved == 0) return 0;
    link(*destination, source->head, source->tail, moved, before);
  }
  *source = {};
  return moved;
}

uint64_t clsxlist_Join(const clscb* cb, clsxlist* destination, clsxlist* source) {
  if (!cb || !destination || !source) return CLSXERR_NULL;
  if (source->count == 0 || destination == source) return CLSXERR_OK;
  link(*destination, source->head, source->tail, source->count, nullptr);
  *source = {};
  return CLSXERR_OK;
}

uint64_t clsxlist_Sort(clsxlist* list, clsxcompare compare, void* context) {
  if (!list) return CLSXERR_OK;
  clsxarray* array;
  if (const uint64_t result = clsxlist_ToArray(list->cb, list, &array)) return result;
  clsxarray_Sort(array, compare, context);
  clsxlist* sorted;
  const uint64_t result = clsxarray_ToList(list->cb, array, &sorted);
  clsxarray_Free(array, nullptr);
  if (result) return result;
  std::swap(list->head, sorted->head);
  std::swap(list->tail, sorted->tail);
  std::swap(list->count, sorted->count);
  return clsxlist_Free(sorted, nullptr);
}

uint64_t clsxlist_ToArray(const clscb* cb, const clsxlist* list, clsxarray** parray) {
  CLSX_REQUIRE_POINTER(list, CLSXERR_NULL);
  CLSX_REQUIRE_POINTER(parray, CLSXERR_NULL);
  uint64_t result = clsxarray_Create(cb, list->count, parray);
  for (const clsxlist_elem* element = list->head; !result && element; element = element->next) {
    if (element->object) result = clsxarray_Append(*parray, element->object);
  }
  if (result && *parray) clsxarray_FreePtr(parray, nullptr);
  return result;
}

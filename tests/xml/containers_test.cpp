/*
 * Runs the library's sorted array and its linked list side by side. A random sequence applies the
 * same inserts and deletions to both and to a std::vector that serves as the model, and compares
 * all three after each step. The remaining tests pin down single rules: where equal elements go,
 * how the array grows, what becomes of null objects, who releases a list record, and what is left
 * when an allocation fails. The containers hold plain pointers into a local Numbers, which
 * therefore has to stay in scope while they are read.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <vector>

#include "qvx/clsxlist.h"
#include "support/short_of_memory.h"

namespace {

using testing::ElementsAre;

const clscb* const kCallbacks = clskgcbGetDefaultCallbacks();

struct Numbers {
  int values[10] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
  int& operator[](size_t i) { return values[i]; }
};

/// The order in steps of two, so that different elements can be equal.
int32_t compare_halves(void*, void* element, void* key) {
  // Integer division maps 4 and 5 both to 2, so they compare as equal, while 3 gives 1 and sorts
  // before them.
  return *static_cast<int*>(element) / 2 - *static_cast<int*>(key) / 2;
}

// Takes the used slots up to count and leaves out the spare ones up to capacity.
std::vector<int*> contents(const clsxarray* array) {
  return {reinterpret_cast<int**>(array->slots), reinterpret_cast<int**>(array->slots) + array->count};
}

// Checks each prev link on the way, then the tail and the count, so reading a list also verifies
// its structure. An empty list must have a null tail, because last starts as null.
std::vector<int*> contents(const clsxlist* list) {
  // The test that runs short of memory reads a list as well, and there the growth of this vector
  // must not be what fails.
  const qvx::EnoughMemory enough;
  std::vector<int*> objects;
  const clsxlist_elem* last = nullptr;
  for (const clsxlist_elem* element = list->head; element; last = element, element = element->next) {
    EXPECT_EQ(last, element->prev);
    objects.push_back(static_cast<int*>(element->object));
  }
  EXPECT_EQ(last, list->tail);
  EXPECT_EQ(list->count, objects.size());
  return objects;
}

/// What a sorted insert does to a plain vector.
bool insert(std::vector<int*>& model, int* element, uint32_t mode, bool from_back) {
  const auto less = [](int* a, int* b) { return *a / 2 < *b / 2; };
  const auto [first, last] = std::equal_range(model.begin(), model.end(), element, less);
  // Mode 0 inserts in any case, mode 1 only when no equal element is present, and a higher mode
  // not at all. For the key 4 in {2, 4, 5, 6} the equal range runs from place 1 to place 3, so the
  // element goes to place 1 from the front and to place 3 from the back.
  if (mode > 1 || (mode == 1 && first != last)) return false;
  model.insert(from_back ? last : first, element);
  return true;
}

TEST(Containers, StaySortedLikeAVector) {
  Numbers numbers;
  // The fixed seed gives the same sequence in each run, so a failing step can be repeated.
  std::mt19937 random(1);
  clsxarray* array;
  clsxlist* list;
  ASSERT_EQ(0u, clsxarray_Create(kCallbacks, 0, &array));
  ASSERT_EQ(0u, clsxlist_Create(kCallbacks, &list));
  std::vector<int*> model;
  for (int step = 0; step < 3000; ++step) {
    int* const number = &numbers[random() % 10];
    const uint32_t mode = random() % 3;
    const bool from_back = random() % 2;
    if (random() % 3 == 0 && !model.empty()) {
      const size_t place = random() % model.size();
      clsxarray_DeleteAt(array, place);
      const auto first = std::find(model.begin(), model.end(), model[place]);
      ASSERT_EQ(nullptr, clsxlist_DeleteObject(list, model[place]));
      // Removing one of several equal pointers by place or by object comes to the same.
      model.erase(first);
    } else {
      const bool inserted = insert(model, number, mode, from_back);
      uint64_t index;
      clsxlist_elem* element;
      ASSERT_EQ(0u, (from_back ? clsxarray_ReverseInsert : clsxarray_Insert)(array, compare_halves, nullptr,
                                                                             number, mode, &index));
      ASSERT_EQ(0u, (from_back ? clsxlist_ReverseInsert : clsxlist_Insert)(list, compare_halves, nullptr,
                                                                           number, mode, &element));
      // A refused insert still returns 0. It shows only in the results, as CLSX_NO_INDEX from the
      // array and as a null element from the list.
      ASSERT_EQ(inserted, index != CLSX_NO_INDEX);
      ASSERT_EQ(inserted, element != nullptr);
      if (inserted) {
        ASSERT_EQ(element, clsxlist_ElementAt(list, index));
      }
    }
    // Pointers may differ here between the containers, halves may not. With 4, 5, 4 stored,
    // deleting place 2 of the array leaves 4, 5, while erasing the first equal pointer from the
    // model leaves 5, 4. Both read as 2, 2.
    const auto halves = [](std::vector<int*> elements) {
      std::vector<int> result;
      for (const int* element : elements) result.push_back(*element / 2);
      return result;
    };
    ASSERT_EQ(halves(model), halves(contents(array)));
    ASSERT_EQ(halves(model), halves(contents(list)));
    // Find has to give the first place that is not below the key, even when no equal element is
    // stored. For the halves 0, 1, 3 and a key whose half is 2, that is place 2. If all elements
    // are below the key, it is the count.
    const auto at_least = size_t(
        std::count_if(model.begin(), model.end(), [&](int* other) { return *other / 2 < *number / 2; }));
    ASSERT_EQ(at_least, clsxarray_Find(array, compare_halves, nullptr, number));
    ASSERT_EQ(clsxlist_ElementAt(list, at_least), clsxlist_Find(list, compare_halves, nullptr, number));
  }
  clsxarray_Free(array, nullptr);
  clsxlist_Free(list, nullptr);
}

TEST(Containers, KeepTheOrderOfEqualElements) {
  Numbers numbers;
  clsxarray* array;
  ASSERT_EQ(0u, clsxarray_Create(kCallbacks, 0, &array));
  clsxarray_Insert(array, compare_halves, nullptr, &numbers[4], 0, nullptr);
  clsxarray_Insert(array, compare_halves, nullptr, &numbers[5], 0, nullptr);
  clsxarray_ReverseInsert(array, compare_halves, nullptr, &numbers[4], 0, nullptr);
  // Insert put 5 before its equal 4, and ReverseInsert put the second 4 behind both.
  EXPECT_THAT(contents(array), ElementsAre(&numbers[5], &numbers[4], &numbers[4]));
  // The search from the back gives the last of the three equal elements. Unlike Find, it reports
  // CLSX_NO_INDEX when there is no equal one, as for 3 with its half of 1.
  EXPECT_EQ(2u, clsxarray_ReverseFind(array, compare_halves, nullptr, &numbers[5]));
  EXPECT_EQ(CLSX_NO_INDEX, clsxarray_ReverseFind(array, compare_halves, nullptr, &numbers[3]));
  clsxarray_Free(array, nullptr);
}

TEST(Containers, GrowAndRefusePlacesBeyondTheEnd) {
  Numbers numbers;
  clsxarray* array;
  ASSERT_EQ(0u, clsxarray_Create(kCallbacks, 5, &array));
  // The requested 5 places are rounded up to 8, and the ninth element doubles them to 16.
  EXPECT_EQ(8u, array->capacity);
  for (int i = 0; i < 9; ++i) ASSERT_EQ(0u, clsxarray_Append(array, &numbers[size_t(i)]));
  EXPECT_EQ(16u, array->capacity);
  EXPECT_TRUE(std::all_of(array->slots + 9, array->slots + 16, [](void* slot) { return !slot; }));
  // With nine elements, place 9 would still be the end and thus allowed; place 10 would leave a
  // gap.
  EXPECT_EQ(10002u, clsxarray_InsertAt(array, &numbers[0], 10));
  EXPECT_EQ(10003u, clsxarray_InsertAt(array, nullptr, 0));
  EXPECT_EQ(10003u, clsxarray_Append(array, nullptr));
  // Deleting at the end, where no element is, changes nothing.
  clsxarray_DeleteAt(array, 9);
  EXPECT_EQ(9u, array->count);
  EXPECT_EQ(0u, clsxarray_FreePtr(&array, nullptr));
  EXPECT_EQ(nullptr, array);
}

TEST(Containers, SortAndDropElementsWithoutObject) {
  Numbers numbers;
  clsxlist* list;
  ASSERT_EQ(0u, clsxlist_Create(kCallbacks, &list));
  for (int* object : {&numbers[6], (int*)nullptr, &numbers[2], &numbers[4]})
    clsxlist_AppendObject(list, object);
  uint64_t visits = 0;
  const auto count = [](void* visits, void*) -> uint64_t { return ++*static_cast<uint64_t*>(visits), 0; };
  EXPECT_EQ(0u, clsxlist_Walk(list, count, &visits));
  // Four objects were appended, but the null one is not visited.
  EXPECT_EQ(3u, visits);
  EXPECT_EQ(0u, clsxlist_Sort(list, compare_halves, nullptr));
  EXPECT_THAT(contents(list), ElementsAre(&numbers[2], &numbers[4], &numbers[6]));
  clsxlist_FreePtr(&list, nullptr);
  EXPECT_EQ(nullptr, list);
}

// A record knows itself whether it was allocated here: one in the caller's memory must never be released, and
// one from the heap must not leak.
TEST(Containers, SplicedListsKeepTheirOwnMemory) {
  Numbers numbers;
  for (const bool allocated : {false, true}) {
    clsxlist own{.head = nullptr, .tail = nullptr, .reserved = 0, .cb = kCallbacks, .flags = 0, .count = 0};
    clsxlist* made;
    ASSERT_EQ(0u, clsxlist_Create(kCallbacks, &made));
    // Each round splices from one kind of record into the other, so both kinds serve once as
    // source and once as destination.
    clsxlist* const source = allocated ? &own : made;
    clsxlist* destination = allocated ? made : &own;
    clsxlist_AppendObject(source, &numbers[1]);
    clsxlist_AppendObject(source, &numbers[2]);
    EXPECT_EQ(2u, clsxlist_Splice(destination, source, nullptr));
    // The first splice has emptied the source, so a second one finds nothing to move.
    EXPECT_EQ(0u, clsxlist_Splice(destination, source, nullptr));
    EXPECT_EQ(nullptr, source->cb);
    EXPECT_THAT(contents(destination), ElementsAre(&numbers[1], &numbers[2]));

    clsxlist more{.head = nullptr, .tail = nullptr, .reserved = 0, .cb = kCallbacks, .flags = 0, .count = 0};
    clsxlist_AppendObject(&more, &numbers[3]);
    // A given element is the one to insert before, which puts 3 between 1 and 2. Null, as above,
    // means the end.
    EXPECT_EQ(1u, clsxlist_Splice(destination, &more, destination->tail));
    EXPECT_THAT(contents(destination), ElementsAre(&numbers[1], &numbers[3], &numbers[2]));
    EXPECT_EQ(0u, clsxlist_FreePtr(&destination, nullptr));
    // The pointer is cleared only for the record from the heap; the one on the stack stays where
    // it is.
    EXPECT_EQ(allocated, destination == nullptr);
    // As a spliced source this record has lost its callbacks, so it is released directly with
    // those it was created with.
    if (!allocated) clsxutil_Free(kCallbacks, made);
  }
}

TEST(Containers, JoinUniteAndReplace) {
  Numbers numbers;
  clsxlist *first, *second;
  ASSERT_EQ(0u, clsxlist_Create(kCallbacks, &first));
  ASSERT_EQ(0u, clsxlist_Create(kCallbacks, &second));
  for (const size_t i : {1, 2}) clsxlist_AppendObject(first, &numbers[i]);
  for (const size_t i : {2, 3, 3}) clsxlist_AppendObject(second, &numbers[i]);
  // Of 2, 3, 3 only one 3 is added: an object already present is skipped, also when it came from
  // the same second list.
  EXPECT_EQ(first, clsxlist_Union(first, second));
  EXPECT_THAT(contents(first), ElementsAre(&numbers[1], &numbers[2], &numbers[3]));
  // Union left the second list as it was, so its three elements can move now: 3 + 3 = 6.
  EXPECT_EQ(0u, clsxlist_Join(kCallbacks, first, second));
  EXPECT_EQ(6u, first->count);
  EXPECT_EQ(nullptr, second->head);
  // Joining or splicing a list with itself must leave it unchanged instead of tying it into a
  // ring.
  EXPECT_EQ(0u, clsxlist_Join(kCallbacks, first, first));
  EXPECT_EQ(0u, clsxlist_Splice(first, first, nullptr));
  EXPECT_EQ(6u, contents(first).size());
  clsxlist_elem* const replacement =
      static_cast<clsxlist_elem*>(clsxutil_CAlloc(kCallbacks, 1, sizeof(clsxlist_elem)));
  clsxlist_elem* const old = first->head;
  clsxlist_Replace(first, old, replacement);
  // The new element is zeroed and so has no object. Reading the contents also proves that its
  // links were set.
  EXPECT_EQ(nullptr, contents(first).front());
  // The replaced element no longer belongs to the list, which would not release it.
  clsxutil_Free(kCallbacks, old);
  clsxutil_Free(kCallbacks, second);
  clsxlist_Free(first, nullptr);
}

TEST(Containers, StayWholeWithoutMemory) {
  qvx::run_short_of_memory([] {
    Numbers numbers;
    clsxlist* list;
    if (!qvx::worked(int64_t(clsxlist_Create(kCallbacks, &list)), 10004)) return;
    size_t appended = 0;
    // Counts the appends that succeeded, since any of them may fail without ending the loop.
    for (size_t i = 0; i < 9; ++i)
      appended += qvx::worked(int64_t(clsxlist_AppendObject(list, &numbers[i])), 10004);
    clsxarray* array;
    if (qvx::worked(int64_t(clsxlist_ToArray(kCallbacks, list, &array)), 10004)) {
      EXPECT_EQ(appended, array->count);
      qvx::worked(int64_t(clsxarray_Append(array, &numbers[9])), 10004);
      EXPECT_EQ(0u, clsxarray_Free(array, nullptr));
    } else {
      EXPECT_EQ(nullptr, array);
    }
    qvx::worked(int64_t(clsxlist_Sort(list, nullptr, nullptr)), 10004);
    // Whether the sort succeeded or not, the list must still hold each appended element.
    EXPECT_EQ(appended, contents(list).size());
    clsxlist_Free(list, nullptr);
  });
}

}  // namespace

#include <cstdlib>
#include <cstring>
#include <new>
#include <string>
#include <utility>

#include "platform/text.h"
#include "qvx/clsupropmap.h"

using namespace qvx;

namespace {

/// Holds a map's own mutex, if it has one.
class Guard {
 public:
  explicit Guard(const clsupropmap& map) : mutex_(map.mutex) {
    if (mutex_) ::pthread_mutex_lock(mutex_);
  }
  Guard(const Guard&) = delete;
  ~Guard() {
    if (mutex_) ::pthread_mutex_unlock(mutex_);
  }

 private:
  pthread_mutex_t* mutex_;
};

size_t bytes_of(const clsupropmap& map) { return map.max / 8 + 1u; }

bool contains(const clsupropmap& map, uint32_t number) {
  return map.bits && number <= map.highest && map.bits[number / 8] >> number % 8 & 1;
}

void add(clsupropmap& map, uint16_t number) {
  if (!map.bits || number > map.max || contains(map, number)) return;
  map.bits[number / 8] |= uint8_t(1 << number % 8);
  ++map.count;
  if (number > map.highest) map.highest = number;
}

void remove(clsupropmap& map, uint16_t number) {
  if (!contains(map, number)) return;
  map.bits[number / 8] &= uint8_t(~(1 << number % 8));
  --map.count;
  while (map.highest > 0 && !contains(map, map.highest)) --map.highest;
}

/// Calls `visit` with each member, ascending, until it answers false. Others may change the map between two
/// calls.
template <class Visit>
bool each_member(clsupropmap& map, Visit visit) {
  for (uint32_t number = 0; number <= map.highest; ++number) {
    if (clsupropmap_has_property(&map, uint16_t(number)) && !visit(uint16_t(number))) return false;
  }
  return true;
}

}  // namespace

void clsupropmap_initialize(clsupropmap* map, uint16_t max, uint32_t flags) {
  if (!map) return;
  *map = {};
  map->max = max;
  map->bits = static_cast<uint8_t*>(std::calloc(1, bytes_of(*map)));
  if (flags & CLSUPROPMAP_THREAD_SAFE) {
    map->mutex = new (std::nothrow) pthread_mutex_t;
    if (map->mutex) {
      ::pthread_mutex_init(map->mutex, nullptr);
    } else {
      std::free(std::exchange(map->bits, nullptr));
    }
  }
}

void clsupropmap_uninitialize(clsupropmap* map) {
  std::free(map->bits);
  if (map->mutex) ::pthread_mutex_destroy(map->mutex);
  delete map->mutex;
  *map = {};
}

void clsupropmap_op_property(clsupropmap* map, uint16_t number, uint16_t operation) {
  const Guard guard(*map);
  if (operation == 1) {
    add(*map, number);
  } else {
    remove(*map, number);
  }
}

int clsupropmap_has_property(clsupropmap* map, uint16_t number) {
  const Guard guard(*map);
  return contains(*map, number);
}

int clsupropmap_has_properties(clsupropmap* map, clsupropmap* other) {
  return each_member(*other, [&](uint16_t number) { return clsupropmap_has_property(map, number) == 1; });
}

void clsupropmap_copy(clsupropmap* from, clsupropmap* to) {
  if (from == to || !to->bits) return;
  const Guard guard(*to);
  std::memset(to->bits, 0, bytes_of(*to));
  to->count = to->highest = 0;
  for (uint32_t number = 0; number <= from->highest && number <= to->max; ++number) {
    if (contains(*from, number)) add(*to, uint16_t(number));
  }
}

void clsupropmap_to_proplist(clsupropmap* map, uint16_t* list) {
  list[0] = 0;
  each_member(*map, [&](uint16_t number) {
    list[++list[0]] = number;
    return true;
  });
}

uint16_t clsuproplist_to_propmap(const uint16_t* list, clsupropmap* map) {
  for (uint32_t i = 1; i <= list[0]; ++i) clsupropmap_op_property(map, list[i], 1);
  return list[0];
}

int clsupropmap_to_str(clsupropmap* map, char* buffer, size_t size) try {
  std::string text;
  const bool fits = each_member(*map, [&](uint16_t number) {
    const std::string next = std::to_string(number) + ",";
    if (text.size() + next.size() >= size) return false;
    text += next;
    return true;
  });
  if (fits && !text.empty()) text.pop_back();
  return put(buffer, size, text) && fits;
} catch (const std::bad_alloc&) {
  return 0;
}

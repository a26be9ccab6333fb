#ifndef QVX_CLSUPROPMAP_H
#define QVX_CLSUPROPMAP_H

#include <pthread.h>
#include <stddef.h>
#include <stdint.h>

#include "qvx/export.h"

/// A set of small numbers, such as the capabilities of a process. The caller provides the record; the
/// functions fill it.
typedef struct clsupropmap {
  uint16_t max;      ///< highest number that can be a member
  uint16_t count;    ///< of members
  uint16_t highest;  ///< member, 0 when there is none
  /// Number n is bit n % 8 of byte n / 8; null when there was no memory: then the map stays empty.
  uint8_t* bits;
  pthread_mutex_t* mutex;
  void* unused;
} clsupropmap;

#define CLSUPROPMAP_THREAD_SAFE 1u

/// A property list is an array: the number of members, then the members ascending. It fits into messages.

QVX_API void clsupropmap_initialize(clsupropmap* map, uint16_t max, uint32_t flags);
QVX_API void clsupropmap_uninitialize(clsupropmap* map);

/// Adds a number (operation 1) or removes it (any other). Numbers above the highest one allowed are ignored.
QVX_API void clsupropmap_op_property(clsupropmap* map, uint16_t number, uint16_t operation);
QVX_API int clsupropmap_has_property(clsupropmap* map, uint16_t number);

/// Whether every member of `other` is one of `map`.
QVX_API int clsupropmap_has_properties(clsupropmap* map, clsupropmap* other);

/// Makes `to` hold those members of `from` that it can.
QVX_API void clsupropmap_copy(clsupropmap* from, clsupropmap* to);

/// Writes the list; there must be room for count + 1 numbers.
QVX_API void clsupropmap_to_proplist(clsupropmap* map, uint16_t* list);

/// Adds the numbers of a list. Returns how many the list has.
QVX_API uint16_t clsuproplist_to_propmap(const uint16_t* list, clsupropmap* map);

/// Writes the members with commas between them. 0 when they don't fit: there must be room for one more comma
/// at the end, and a zero byte.
QVX_API int clsupropmap_to_str(clsupropmap* map, char* buffer, size_t size);

#endif

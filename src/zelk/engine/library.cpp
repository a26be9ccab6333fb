/*
 * Keeps the one pointer to the started library behind a mutex and mirrors it in a process-global
 * slot. Callers get a shared pointer, so a library that is replaced lives until its last user is
 * through.
 */
#include "zelk/engine/library.h"

#include "platform/fork.h"
#include "platform/immortal.h"
#include "qvx/clsg.h"
#include "zelk/core/failure.h"

namespace qvx::zelk {
namespace {

constexpr int kSlot = 18;

/// Others may look while the library ends, so it is handed out with its own life.
struct Place {
  std::mutex mutex;
  std::shared_ptr<Library> library;
};

Place& place() {
  static Immortal<Place> place;
  return *place;
}

const bool is_held_over_forks = hold_over_forks([]() -> auto& { return place().mutex; });

}  // namespace

std::shared_ptr<Library> library() {
  const std::lock_guard guard(place().mutex);
  return place().library;
}

void set_library(std::shared_ptr<Library> library) {
  const std::lock_guard guard(place().mutex);
  // Has to come before the swap, after which the parameter holds the old library.
  clsgSet(kSlot, library.get());
  // The old library is released with the parameter, after the mutex is unlocked, so its destructor
  // may call library().
  place().library.swap(library);
}

void leave_library_to_parent() {
  leave_to_parent(place().library);
  clsgSet(kSlot, nullptr);
}

void leave_searches_to_parent() {
  if (!place().library) return;
  Library::OwnAddress& address = place().library->own_address;
  // If the lock can't be had, a thread held it at the fork and will never give it back here.
  const std::unique_lock lock(address.mutex, std::try_to_lock);
  if (!lock) leave_to_parent(address);
}

std::shared_ptr<Library> zelkFetchGlobal(const Work& work) {
  if (auto found = library()) return found;
  refuse(work, zelkretInitialization, "ZELK initialization has not yet completed; no globals found");
}

}  // namespace qvx::zelk

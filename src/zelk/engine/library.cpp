#include "zelk/engine/library.h"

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

}  // namespace

std::shared_ptr<Library> library() {
  const std::lock_guard guard(place().mutex);
  return place().library;
}

void set_library(std::shared_ptr<Library> library) {
  const std::lock_guard guard(place().mutex);
  clsgSet(kSlot, library.get());
  place().library.swap(library);
}

std::shared_ptr<Library> zelkFetchGlobal(const Work& work) {
  if (auto found = library()) return found;
  refuse(work, zelkretInitialization, "ZELK initialization has not yet completed; no globals found");
}

}  // namespace qvx::zelk

#pragma once

#include <future>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "zelk/ha/stream.h"

namespace qvx::zelk::ha {

/// What a caller waits for.
struct Answer {
  std::promise<uint32_t> code;  ///< zelkret
  std::string name{};           ///< of a process that was looked for
};

/// What callers have asked and not yet been told the end of. Whoever takes a request out tells it, so each of
/// them ends once, whatever happens to those who work on it.
class OpenRequests {
 public:
  struct Asker {
    EndpointId endpoint = 0;
    uint32_t type = 0;  ///< zelkhaRequestType that its end is told as
    uint64_t cookie = 0;
    Answer* answer = nullptr;  ///< of a caller who waits; then no callback is told
  };

  RequestId put(const Asker& asker);
  std::optional<Asker> take(RequestId request);

  /// Takes all of them out and hands them over. Needs no memory.
  template <class Visit>
  void take_all(const Visit& visit) {
    std::vector<Place> places;
    {
      const std::lock_guard lock(mutex_);
      places.swap(places_);
      free_.clear();
    }
    for (const Place& place : places) {
      if (place.number != 0) visit(place.asker);
    }
  }

 private:
  struct Place {
    Asker asker;
    RequestId number;  ///< 0: nobody is there
  };

  std::mutex mutex_;
  std::vector<Place> places_;
  std::vector<uint32_t> free_;
  uint32_t last_ = 0;
};

}  // namespace qvx::zelk::ha

#pragma once

#include <future>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "qvx/zelkha.h"
#include "zelk/ha/stream.h"

namespace qvx::zelk::ha {

/// What a caller waits for.
struct Answer {
  std::promise<uint32_t> code;  ///< zelkret
  std::string name{};           ///< of a process that was looked for
  RequestId request = 0;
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
  std::optional<Asker> find(RequestId request) const;
  std::optional<Asker> take(RequestId request);

  /// The same, but only after the end. Until then `end` will find the request.
  std::optional<Asker> take_after_end(RequestId request);

  /// Takes all of them out and hands them over, the closing of endpoints after everything else. Needs no
  /// memory.
  template <class Visit>
  void end(const Visit& visit) {
    for (std::vector<Place> places; take_places(places); places.clear()) {
      for (const bool is_last : {false, true}) {
        for (const auto& [asker, number] : places) {
          if (number != 0 && is_last == (asker.type == zelkhaRequestTypeEndpClose)) visit(number, asker);
        }
      }
    }
  }

 private:
  struct Place {
    Asker asker;
    RequestId number;  ///< 0: nobody is there
  };

  bool take_places(std::vector<Place>& places);

  mutable std::mutex mutex_;
  bool has_ended_ = false;
  std::vector<Place> places_;
  std::vector<uint32_t> free_;
  uint32_t last_ = 0;
};

}  // namespace qvx::zelk::ha

#include "zelk/ha/open_requests.h"

#include <algorithm>

namespace qvx::zelk::ha {

// The lower half of a number is the request's place. The upper half makes it one that is not used again, so
// that a late end finds nothing.

RequestId OpenRequests::put(const Asker& asker) {
  const std::lock_guard lock(mutex_);
  if (free_.empty()) {
    if (free_.capacity() <= places_.size())  // giving places back needs no memory
      free_.reserve(2 * places_.size() + 8);
    places_.push_back({});
    free_.push_back(uint32_t(places_.size() - 1));
  }
  const uint32_t place = free_.back();
  free_.pop_back();
  if (++last_ == 0) ++last_;
  places_[place] = {asker, uint64_t(last_) << 32 | place};
  return places_[place].number;
}

std::optional<OpenRequests::Asker> OpenRequests::find(RequestId request) const {
  const std::lock_guard lock(mutex_);
  const auto place = uint32_t(request);
  if (place >= places_.size() || places_[place].number != request) return {};
  return places_[place].asker;
}

std::optional<OpenRequests::Asker> OpenRequests::take(RequestId request) {
  const std::lock_guard lock(mutex_);
  const auto place = uint32_t(request);
  if (place >= places_.size() || places_[place].number != request) return {};
  places_[place].number = 0;
  free_.push_back(place);
  return places_[place].asker;
}

std::optional<OpenRequests::Asker> OpenRequests::take_after_end(RequestId request) {
  {
    const std::lock_guard lock(mutex_);
    if (!has_ended_) return {};
  }
  return take(request);
}

/// False when nobody is there any more. Whoever comes later is told by himself.
bool OpenRequests::take_places(std::vector<Place>& places) {
  const std::lock_guard lock(mutex_);
  places.swap(places_);
  free_.clear();
  has_ended_ = std::ranges::all_of(places, [](const Place& place) { return place.number == 0; });
  return !has_ended_;
}

}  // namespace qvx::zelk::ha

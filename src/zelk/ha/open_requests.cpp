#include "zelk/ha/open_requests.h"

namespace qvx::zelk::ha {

// The lower half of a number is the request's place. The upper half makes it one that is not used again, so
// that a late end finds nothing.

RequestId OpenRequests::put(const Asker& asker) {
  const std::lock_guard lock(mutex_);
  if (free_.empty()) {
    free_.reserve(places_.size() + 1);  // giving places back needs no memory then
    places_.push_back({});
    free_.push_back(uint32_t(places_.size() - 1));
  }
  const uint32_t place = free_.back();
  free_.pop_back();
  if (++last_ == 0) ++last_;
  places_[place] = {asker, uint64_t(last_) << 32 | place};
  return places_[place].number;
}

std::optional<OpenRequests::Asker> OpenRequests::take(RequestId request) {
  const std::lock_guard lock(mutex_);
  const auto place = uint32_t(request);
  if (place >= places_.size() || places_[place].number != request) return {};
  places_[place].number = 0;
  free_.push_back(place);
  return places_[place].asker;
}

}  // namespace qvx::zelk::ha

#include "zelk/modules/backlog.h"

namespace qvx::zelk {
namespace {

constexpr size_t kMost = 16 << 20;
constexpr size_t kMostUnasked = 1 << 30;  ///< of what is handed up unasked: more than one message has

}  // namespace

Backlog::Part Backlog::add(const Work& work, size_t size) {
  Part part(shared_from_this(), size);
  const auto shared = shared_.lock();
  if (!shared || size_ <= kMost || reading_ != Reading::goes_on) return part;
  if (!shared->is(Endpoint::kNoReceives)) {
    rest(*shared);
  } else if (size_ > kMostUnasked) {
    refuse(work, zelkretFail, "%zu bytes wait for the callers of endp %s", size_.load(),
           shared->text().c_str());
  }
  return part;
}

void Backlog::rest(Endpoint& shared) {
  reading_on_.emplace_back([waiting = weak_from_this()](Work&, Endpoint& endpoint) {
    endpoint.clear(Endpoint::kNoReceives);
    if (const auto backlog = waiting.lock()) backlog->reading_ = Reading::goes_on;
  });
  shared.set(Endpoint::kNoReceives);
  reading_ = Reading::rests;
  read_on_if_taken();  // by another thread, just now
}

void Backlog::remove(size_t size) noexcept {
  size_ -= size;
  read_on_if_taken();
}

void Backlog::read_on_if_taken() noexcept {
  Reading state = Reading::rests;
  if (size_ > kMost / 2 || !reading_.compare_exchange_strong(state, Reading::begins_anew)) return;
  if (const auto shared = shared_.lock()) shared->entrust(reading_on_);
}

}  // namespace qvx::zelk

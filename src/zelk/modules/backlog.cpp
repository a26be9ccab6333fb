#include "zelk/modules/backlog.h"

namespace qvx::zelk {
namespace {

constexpr size_t kMost = 16 << 20;

}  // namespace

Backlog::Part Backlog::add(const Work& work, size_t size) {
  Part part(shared_from_this(), size);
  const auto carrier = carrier_.lock();
  if (!carrier || reading_ != Reading::goes_on) return part;
  const bool comes_unasked = carrier->is(Endpoint::kNoReceives);
  if (size_ <= (comes_unasked ? most_unasked.load() : kMost)) return part;
  if (comes_unasked) {
    refuse(work, zelkretFail, "%zu bytes wait for the callers of endp %s", size_.load(),
           carrier->text().c_str());
  }
  rest(*carrier);
  return part;
}

void Backlog::rest(Endpoint& carrier) {
  reading_on_.emplace_back([waiting = weak_from_this()](Work&, Endpoint& endpoint) {
    endpoint.clear(Endpoint::kNoReceives);
    if (const auto backlog = waiting.lock()) backlog->reading_ = Reading::goes_on;
  });
  carrier.set(Endpoint::kNoReceives);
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
  if (const auto carrier = carrier_.lock()) carrier->entrust(reading_on_);
}

}  // namespace qvx::zelk

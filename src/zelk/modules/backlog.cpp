#include "zelk/modules/backlog.h"

#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/transport/peer.h"

namespace qvx::zelk {

Backlog::Part Backlog::add(Work& work, size_t size) {
  const auto carrier = carrier_.lock();
  const bool is_read = carrier && reading_ == Reading::goes_on;
  const bool comes_unasked = is_read && carrier->is(Endpoint::kNoReceives);
  if (is_read && !comes_unasked && !std::exchange(knows_sender_, true))
    unread_.count_for(stranger_at_other_end(work, *carrier));
  Part part(shared_from_this(), size);
  if (comes_unasked && unread_.bytes() > most_unasked) {
    refuse(work, zelkretFail, "%zu bytes wait for the callers of endp %s", unread_.bytes(),
           carrier->text().c_str());
  }
  if (is_read && must_rest(*carrier)) rest(work, *carrier);
  return part;
}

/// Whoever sends to the peer may wait for him to read, and he for the same.
bool Backlog::must_rest(const Endpoint& carrier) const { return unread_.is_too_much(has_unsent(carrier)); }

void Backlog::rest(const Work& work, Endpoint& carrier) {
  if (const std::string sender = unread_.take_news(); !sender.empty()) {
    ZELK_TRACE(work, kFieldMux, 2, "%s leaves too much unread, more has to wait on endp %s", sender.c_str(),
               carrier.text().c_str());
  }
  reading_on_.emplace_back([waiting = weak_from_this()](Work&, Endpoint& endpoint) {
    endpoint.clear(Endpoint::kNoReceives);
    if (const auto backlog = waiting.lock()) backlog->reading_ = Reading::goes_on;
  });
  if (!looks_later_) look_later(carrier);
  carrier.set(Endpoint::kNoReceives);
  reading_ = Reading::rests;
}

/// The sender's other connections may have less unread by then.
void Backlog::look_later(Endpoint& carrier) {
  carrier.context().remind(
      carrier, Deadline::after(Unread::kPause), [waiting = weak_from_this()](Work&, Endpoint& endpoint) {
        const auto backlog = waiting.lock();
        if (!backlog) return;
        backlog->looks_later_ = false;
        if (backlog->reading_ != Reading::rests) return;
        const bool rests_on =
            backlog->must_rest(endpoint) && !attempt([&] { backlog->look_later(endpoint); }).code;
        if (!rests_on) backlog->read_on();
      });
  looks_later_ = true;
}

void Backlog::remove(size_t size) noexcept {
  unread_.remove(size);
  if (reading_ == Reading::rests && unread_.bytes() <= Unread::kLittle / 2) read_on();
}

void Backlog::read_on() noexcept {
  Reading state = Reading::rests;
  if (!reading_.compare_exchange_strong(state, Reading::begins_anew)) return;
  if (const auto carrier = carrier_.lock()) carrier->entrust(reading_on_);
}

}  // namespace qvx::zelk

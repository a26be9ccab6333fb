/*
 * Counts the bytes that wait for callers and stops reading a connection while they are too many.
 * `add` may lead to `rest`, which sets `kNoReceives`; the end of a part or a later look leads to
 * `read_on`, which entrusts the carrier with clearing it. `reading_` goes from `goes_on` over
 * `rests` to `begins_anew` and back.
 */
#include "zelk/modules/backlog.h"

#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"

namespace qvx::zelk {

Backlog::Backlog(const std::shared_ptr<Endpoint>& carrier)
    : carrier_(carrier), comes_unasked_(carrier->is(Endpoint::kNoReceives)) {
  if (!comes_unasked_) unread_.count_for(carrier->stranger);
}

Backlog::Part Backlog::add(Work& work, size_t size) {
  // Counts itself at once, so the limits below include the new bytes.
  Part part(shared_from_this(), size);
  const auto carrier = carrier_.lock();
  if (!carrier) return part;
  if (comes_unasked_ && unread_.bytes() > most_unasked) {
    refuse(work, zelkretFail, "%zu bytes wait for the callers of endp %s", unread_.bytes(),
           carrier->text().c_str());
  }
  if (reading_ == Reading::goes_on && unread_.is_too_much()) rest(work, *carrier);
  return part;
}

void Backlog::rest(const Work& work, Endpoint& carrier) {
  ZELK_TRACE(work, kFieldMux, 3, "endp %s is not read any more, as %zu bytes wait", carrier.text().c_str(),
             unread_.bytes());
  // Made now because `read_on` is noexcept and runs when parts end: it only hands over what is
  // ready.
  reading_on_.emplace_back([waiting = weak_from_this()](Work&, Endpoint& endpoint) {
    endpoint.clear(Endpoint::kNoReceives);
    if (const auto backlog = waiting.lock()) backlog->reading_ = Reading::goes_on;
  });
  if (!looks_later_) look_later(carrier);
  carrier.set(Endpoint::kNoReceives);
  reading_ = Reading::rests;
}

/// There may be fewer connections that share by then.
void Backlog::look_later(Endpoint& carrier) {
  carrier.context().remind(
      carrier, Deadline::after(Unread::kPause), [waiting = weak_from_this()](Work&, Endpoint& endpoint) {
        const auto backlog = waiting.lock();
        if (!backlog) return;
        backlog->looks_later_ = false;
        if (backlog->reading_ != Reading::rests) return;
        // Without a new reminder nothing would look again, so reading goes on.
        const bool rests_on =
            backlog->unread_.is_too_much() && !attempt([&] { backlog->look_later(endpoint); }).code;
        if (!rests_on) backlog->read_on();
      });
  looks_later_ = true;
}

void Backlog::remove(size_t size) noexcept {
  unread_.remove(size);
  if (reading_ == Reading::rests && unread_.has_room()) read_on();
}

void Backlog::read_on() noexcept {
  Reading state = Reading::rests;
  // Parts may end in several threads while the reminder runs. Only one gets past this, so the
  // action is handed over once.
  if (!reading_.compare_exchange_strong(state, Reading::begins_anew)) return;
  if (const auto carrier = carrier_.lock()) carrier->entrust(reading_on_);
}

}  // namespace qvx::zelk

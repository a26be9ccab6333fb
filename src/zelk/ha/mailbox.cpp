/*
 * Carries reports from the layer's callbacks to an endpoint of the library. A request is entered
 * with expect(), and whoever takes its entry out answers it, so an entry is answered at most once.
 * Losses and deliveries go to the endpoint as actions and are dropped when it is gone. The lists
 * change hands under the layer's lock, but answers are given after its release.
 */
#include "zelk/ha/mailbox.h"

#include <algorithm>

#include "platform/handle_table.h"
#include "zelk/engine/endpoint.h"

namespace qvx::zelk {
namespace {

struct Number;
using Mailboxes = HandleTable<Number, Mailbox>;

}  // namespace

Mailbox::Mailbox(Endpoint& endpoint, Lost lost) : endpoint_(endpoint.weak_from_this()) {
  loss_.emplace_back(Loss{lost});
}

std::shared_ptr<Mailbox> Mailbox::make(Endpoint& endpoint, Lost lost) {
  auto made = std::make_shared<Mailbox>(endpoint, lost);
  made->number_ = reinterpret_cast<uint64_t>(Mailboxes::only().add(made));
  return made;
}

std::shared_ptr<Mailbox> Mailbox::find(uint64_t number) {
  return Mailboxes::only().find(reinterpret_cast<Number*>(number));
}

void Mailbox::close() noexcept { Mailboxes::only().remove(reinterpret_cast<Number*>(number_)); }

void Mailbox::expect(const Request& request) {
  // The entry is allocated before the lock is taken; splice() only relinks it and can't fail.
  std::list<Expected> one;
  one.push_back({request.number, Asker(request)});
  const ha::LayerLock lock;
  expected_.splice(expected_.end(), one);
}

std::list<Mailbox::Expected> Mailbox::take(uint64_t request) noexcept {
  std::list<Expected> taken;
  const ha::LayerLock lock;
  const auto found = std::ranges::find(expected_, request, &Expected::request);
  if (found != expected_.end()) taken.splice(taken.end(), expected_, found);
  return taken;
}

void Mailbox::end(uint64_t request, uint32_t code) noexcept {
  for (Expected& ended : take(request)) ended.asker.answer(code, 0, 0);
}

void Mailbox::end_all(uint32_t code) noexcept {
  std::list<Expected> ended;
  {
    const ha::LayerLock lock;
    ended.swap(expected_);
  }
  for (Expected& one : ended) one.asker.answer(code, 0, 0);
}

void Mailbox::lose(uint32_t code) noexcept {
  std::list<Action> loss;
  {
    const ha::LayerLock lock;
    loss.swap(loss_);
  }
  // Empty means that an earlier call took the loss, as when a disconnect is followed by a close.
  if (loss.empty()) return;
  loss.front().target<Loss>()->code = code;
  if (const auto endpoint = this->endpoint()) endpoint->entrust(loss);
}

void Mailbox::deliver(std::list<Action>& action) noexcept {
  // Ends the row of failures that may_try_again() counts.
  failures_ = 0;
  if (const auto endpoint = this->endpoint()) endpoint->entrust(action);
}

std::shared_ptr<Endpoint> Mailbox::endpoint() const {
  return std::static_pointer_cast<Endpoint>(endpoint_.lock());
}

}  // namespace qvx::zelk

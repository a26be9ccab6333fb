#include "zelk/engine/waitable.h"

#include <algorithm>

#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/endpoint.h"

namespace qvx::zelk {

std::string Waitable::holder_text() const {
  std::shared_ptr<Object> holder;
  {
    const Lock guard = context().guard();
    if (container) holder = container->shared_from_this();
  }
  return holder ? holder->text() : "null";
}

void Waitable::take_over(Work& work) {
  const uint32_t parent = watching_process_.exchange(fork_depth());  // now it may start receives
  try {
    watch_inherited(work);
  } catch (...) {
    watching_process_ = parent;
    throw;
  }
}

void Waitable::leave_for_good() {
  const Lock guard = context().guard();
  if (container) container->remove(*this);
  flags |= kDying;
}

Container::Container(Work& work, std::shared_ptr<Context> context, const Site& site, uint32_t creation_flags)
    : Waitable(std::move(context), site), creation_flags(creation_flags) {
  start_stack(work, ModuleType::container);
}

bool Container::has(uint32_t kinds) const {
  const auto has_something = [&](const Waitable* member) { return member->has(kinds); };
  return std::ranges::any_of(eventful_, has_something) || std::ranges::any_of(inner_, has_something);
}

std::shared_ptr<Endpoint> Container::next(uint32_t kinds) {
  const auto own = [&]() -> std::shared_ptr<Endpoint> {
    const auto found =
        std::ranges::find_if(eventful_, [&](const Endpoint* member) { return member->has(kinds); });
    if (found == eventful_.end()) return nullptr;
    eventful_.splice(eventful_.end(), eventful_, found);
    return (*found)->shared();
  };
  const auto inner = [&]() -> std::shared_ptr<Endpoint> {
    const auto found =
        std::ranges::find_if(inner_, [&](const Container* member) { return member->has(kinds); });
    if (found == inner_.end()) return nullptr;
    inner_.splice(inner_.end(), inner_, found);
    return (*found)->next(kinds);
  };
  is_inners_turn_ = !is_inners_turn_;
  auto first = is_inners_turn_ ? inner() : own();
  if (first) return first;
  return is_inners_turn_ ? own() : inner();
}

size_t Container::count_endpoints() const {
  size_t count = idle_.size() + eventful_.size();
  for (const Container* const container : inner_) count += container->count_endpoints();
  return count;
}

void Container::add(Endpoint& endpoint) {
  endpoint.place_ = idle_.insert(idle_.end(), &endpoint);
  endpoint.is_eventful_ = false;
  endpoint.container = this;
  if (endpoint.reports_) show(endpoint, true);
}

void Container::add(Container& container) {
  inner_.push_back(&container);
  container.container = this;
}

void Container::remove(Waitable& member) {
  member.container = nullptr;
  if (member.kind().type == zelktypeContainer) {
    inner_.remove(static_cast<Container*>(&member));
  } else {
    auto& endpoint = static_cast<Endpoint&>(member);
    (endpoint.is_eventful_ ? eventful_ : idle_).erase(endpoint.place_);
  }
}

void Container::show(Endpoint& endpoint, bool has_something) {
  if (endpoint.is_eventful_ == has_something) return;
  auto& from = has_something ? idle_ : eventful_;
  auto& to = has_something ? eventful_ : idle_;
  to.splice(to.end(), from, endpoint.place_);
  endpoint.is_eventful_ = has_something;
}

size_t Container::count_members() const {
  const Lock guard = context().guard();
  return idle_.size() + eventful_.size() + inner_.size();
}

std::vector<std::shared_ptr<Waitable>> Container::members() const {
  std::vector<std::shared_ptr<Waitable>> all;
  const auto add = [&](Waitable* member) {
    all.push_back(std::static_pointer_cast<Waitable>(member->shared_from_this()));
  };
  const Lock guard = context().guard();
  std::ranges::for_each(idle_, add);
  std::ranges::for_each(eventful_, add);
  std::ranges::for_each(inner_, add);
  return all;
}

void Container::watch_inherited(Work& work) {
  for (const auto& member : members()) member->watch(work);
}

std::shared_ptr<Waitable> Container::take_member() {
  Waitable* member = nullptr;
  if (!eventful_.empty()) {
    member = eventful_.front();
  } else if (!idle_.empty()) {
    member = idle_.front();
  } else if (!inner_.empty()) {
    member = inner_.front();
  } else {
    return nullptr;
  }
  remove(*member);
  return std::static_pointer_cast<Waitable>(member->shared_from_this());
}

/// What the container holds outlives it, unless the caller wants otherwise.
bool Container::end(Work& work, uint32_t destroy_flags) {
  ZELK_TRACE(work, kFieldGeneral, 4, "destroying cont %s", text().c_str());
  leave_for_good();
  const uint32_t forced = flags & kForced ? ZELK_DESTROY_FORCED : 0;
  for (;;) {
    std::shared_ptr<Waitable> member;
    {
      const Lock guard = context().guard();
      member = take_member();
    }
    if (!member) break;
    if (!forced && !(destroy_flags & ZELK_DESTROY_MEMBERS)) continue;
    const Locked hold(work, *member);
    member->retire(work, destroy_flags | forced);
  }
  const Outcome outcome = attempt([&] { run<&Operations::destroy>(work, *this); });
  if (outcome.code)
    ZELK_TRACE_CODE(work, kFieldException, 2, outcome.code, "fail to destroy cont %s", text().c_str());
  return true;
}

}  // namespace qvx::zelk

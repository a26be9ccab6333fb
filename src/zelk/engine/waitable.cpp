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
  for (size_t i = 0; i < kKinds.size(); ++i) {
    if (kinds & kKinds[i] && !lines_[i].eventful.empty()) return true;
  }
  return std::ranges::any_of(inner_, [&](const Container* member) { return member->has(kinds); });
}

std::shared_ptr<Endpoint> Container::next(uint32_t kinds) {
  const auto own = [&]() -> std::shared_ptr<Endpoint> {
    Endpoint* const next = next_own(kinds);
    return next ? next->shared() : nullptr;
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

/// Who has waited longest. After that the others come first, whatever they have.
Endpoint* Container::next_own(uint32_t kinds) {
  const Place* next = nullptr;
  for (size_t i = 0; i < kKinds.size(); ++i) {
    if (!(kinds & kKinds[i]) || lines_[i].eventful.empty()) continue;
    const Place& first = lines_[i].eventful.front();
    if (!next || first.number < next->number) next = &first;
  }
  if (!next) return nullptr;
  Endpoint& endpoint = *next->endpoint;
  for (size_t i = 0; i < kKinds.size(); ++i) {
    if (endpoint.places_[i]->number) put_last(endpoint, i);
  }
  return &endpoint;
}

void Container::put_last(Endpoint& endpoint, size_t kind) {
  Line& line = lines_[kind];
  const auto place = endpoint.places_[kind];
  line.eventful.splice(line.eventful.end(), line.holding(*place), place);
  place->number = ++last_number_;
}

size_t Container::count_endpoints() const {
  size_t count = lines_[0].idle.size() + lines_[0].eventful.size();
  for (const Container* const container : inner_) count += container->count_endpoints();
  return count;
}

void Container::add(Endpoint& endpoint) {
  std::array<std::list<Place>, kKinds.size()> places;
  for (auto& place : places) place.push_back({&endpoint});
  for (size_t i = 0; i < kKinds.size(); ++i) {
    endpoint.places_[i] = places[i].begin();
    lines_[i].idle.splice(lines_[i].idle.end(), places[i]);
  }
  endpoint.container = this;
  show(endpoint);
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
    for (size_t i = 0; i < kKinds.size(); ++i)
      lines_[i].holding(*endpoint.places_[i]).erase(endpoint.places_[i]);
  }
}

void Container::show(Endpoint& endpoint) {
  for (size_t i = 0; i < kKinds.size(); ++i) {
    const auto place = endpoint.places_[i];
    const bool has_something = endpoint.has(kKinds[i]);
    if (has_something == (place->number != 0)) continue;
    if (has_something) {
      put_last(endpoint, i);
    } else {
      lines_[i].idle.splice(lines_[i].idle.end(), lines_[i].eventful, place);
      place->number = 0;
    }
  }
}

size_t Container::count_members() const {
  const Lock guard = context().guard();
  return lines_[0].idle.size() + lines_[0].eventful.size() + inner_.size();
}

std::vector<std::shared_ptr<Waitable>> Container::members() const {
  std::vector<std::shared_ptr<Waitable>> all;
  const auto add = [&](Waitable* member) {
    all.push_back(std::static_pointer_cast<Waitable>(member->shared_from_this()));
  };
  const Lock guard = context().guard();
  for (const auto* const places : {&lines_[0].idle, &lines_[0].eventful})
    std::ranges::for_each(*places, add, &Place::endpoint);
  std::ranges::for_each(inner_, add);
  return all;
}

void Container::watch_inherited(Work& work) {
  for (const auto& member : members()) member->watch(work);
}

std::shared_ptr<Waitable> Container::take_member() {
  Waitable* member = nullptr;
  if (!lines_[0].eventful.empty()) {
    member = lines_[0].eventful.front().endpoint;
  } else if (!lines_[0].idle.empty()) {
    member = lines_[0].idle.front().endpoint;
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

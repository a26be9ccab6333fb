#include "zelk/engine/endpoint.h"

#include <utility>

#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"

namespace qvx::zelk {
namespace {

constexpr size_t kMostEntrusted = 1000;  ///< before who serves the network waits until it is done

}  // namespace

Endpoint::Endpoint(Work& work, std::shared_ptr<Context> context, const Site& site, uint32_t creation_flags)
    : Waitable(context, site),
      creation_flags(creation_flags),
      local_address(std::make_shared<Address>(work, context, site, creation_flags)),
      remote_address(std::make_shared<Address>(work, context, site, creation_flags)) {
  if (creation_flags & ZELK_CLSC_MESSAGES) set(kClscCompatible);
  if (creation_flags & ZELK_POSTABLE) set(kMayPost);
  start_stack(work, ModuleType::endpoint);
}

void Endpoint::enter(Work& work) {
  try {
    local_address->enter(work);
    remote_address->enter(work);
    Object::enter(work);
  } catch (...) {
    retire_addresses(work);
    const Locked hold(work, *this);
    attempt([&] { run<&Operations::destroy>(work, *this); });
    throw;
  }
}

void Endpoint::retire_addresses(Work& work) {
  for (Address* const address : {local_address.get(), remote_address.get()}) {
    const Locked hold(work, *address);
    address->retire(work, 0);
  }
}

Module* Endpoint::transport() const {
  Module* module = top();
  while (module && !module->row.operations.socket_ready) module = module->below;
  return module;
}

uint32_t Endpoint::lost_code() const {
  return disconnect_code == zelkretSuccess ? uint32_t(zelkretConnectionLost) : disconnect_code;
}

bool Endpoint::end(Work& work, uint32_t) {
  zelkInternalDisconnectF(work, *this);
  ZELK_TRACE(work, kFieldGeneral, 4, "destroying endp %s", text().c_str());
  const Outcome outcome = attempt([&] { run<&Operations::destroy>(work, *this); });
  if (outcome.code)
    ZELK_TRACE_CODE(work, kFieldException, 2, outcome.code, "fail to destroy endp %s", text().c_str());
  retire_addresses(work);
  leave_for_good();
  is_touched_ = true;
  return false;
}

void Endpoint::entrust(Action action) {
  std::list<Action> actions;
  actions.push_back(std::move(action));
  entrust(actions);
}

void Endpoint::entrust(std::list<Action>& actions) noexcept {
  {
    const Lock guard = context().guard();
    entrusted_.splice(entrusted_.end(), actions);
    is_overrun_ = entrusted_.size() >= kMostEntrusted;
  }
  if (lock.is_mine()) {
    has_entrusted_ = true;
    return;
  }
  Errands::visit(shared_from_this());
  Errands::run();
}

void Endpoint::settle(Work& work) noexcept {
  if (std::exchange(has_entrusted_, false)) run_entrusted(work);
  if (looks_again_ && looks_again_.exchange(false) && !is_inherited()) look_again(work);
  if (!is_touched_) return;
  bool may_start = !is_inherited();  // one that fails is not tried again at once
  do {
    process_ready(work);
    judge_done(work);
    if (is_dying()) {
      give_up_requests(work);
    } else if (may_start) {
      may_start = zelkEndpointSetupAccept(work, *this) && zelkEndpointSetupReceive(work, *this);
    }
  } while (!ready_.empty() || !done_.empty());
  is_touched_ = false;
  is_published_ = false;
}

/// What could not be started is tried again, and so is the socket.
void Endpoint::look_again(Work& work) {
  is_touched_ = true;
  Module* const line = transport();
  if (!line || is_dying()) return;
  const Outcome outcome = attempt([&] { line->row.operations.socket_ready(work, *line, true, false); });
  if (outcome.code == zelkretOutOfMemory) context().retry_later(*this);
}

void Endpoint::watch_inherited(Work& work) {
  const Locked hold(work, *this);
  is_touched_ = true;  // receives may be missing
  if (carrier) carrier->watch(work);
  // Connections whose peers are still proving themselves are nobody else's to go on with.
  for (const Request& request : pending_) {
    if (request.accepted) request.accepted->watch(work);
  }
  look(work, *this);  // which has the socket watched, too
}

bool Endpoint::unlock_if_settled() {
  const Lock guard = context().guard();
  if (!entrusted_.empty()) {
    has_entrusted_ = true;
    return false;
  }
  if (!is_published_ || published_flags_ != endpoint_flags) publish();
  lock.unlock();
  return true;
}

void Endpoint::give_up_requests(Work& work) {
  // What the modules haven't given back waits for another endpoint.
  while (!pending_.empty()) zelkRequestMarkReadyF(work, pending_.front(), zelkretFail);
  while (!awaited_.empty()) retire_request(work, awaited_.front());
  for (Requests& requests : finished_) {
    while (!requests.empty()) retire_request(work, requests.front());
  }
}

/// Whether there is a lost connection to report: not before the sends, which may still go out on a shared
/// one.
bool Endpoint::tells_end() const {
  return is(kConnected) && is(kDisconnected) && std::ranges::none_of(pending_, [](const Request& request) {
           return request.type == RequestType::send && !request.is_internal();
         });
}

/// Tells the context what there is to report now.
void Endpoint::publish() {
  is_published_ = true;
  const bool is_lost = is(kDisconnected) && !(published_flags_ & kDisconnected);
  published_flags_ = endpoint_flags;
  shown_ = {pending_.size(), ready_.size(), done_.size() + awaited_.size()};
  for (const Requests& finished : finished_) shown_.done += finished.size();

  uint32_t now = 0;
  if (is_dying()) {
    if (shown_.pending + shown_.ready + shown_.done == 0) flags |= kEnded;
  } else if (!is(kNotHandedOut) && !is(kCallback)) {
    for (size_t i = 0; i < kKinds.size(); ++i) now |= finished_[i].empty() ? 0 : kKinds[i];
    if (tells_end()) now |= kDisconnect;
  }
  if (now == reports_ && !is_lost) return;
  const bool is_more = is_lost || now & ~reports_;
  reports_ = now;
  if (container) container->show(*this);
  if (is_more) context().tell_waiters();
}

Endpoint::Shown Endpoint::shown_counts() const {
  const Lock guard = context().guard();
  Shown shown = shown_;
  shown.entrusted = entrusted_.size();
  shown.has_something = reports_ != 0;
  return shown;
}

void Endpoint::run_entrusted(Work& work) {
  std::list<Action> actions;
  {
    const Lock guard = context().guard();
    actions.swap(entrusted_);
    is_overrun_ = false;
  }
  for (const Action& action : actions) {
    const Outcome outcome = attempt([&] { action(work, *this); });
    if (outcome.code) {
      ZELK_TRACE_CODE(work, kFieldException, 2, outcome.code, "failed entrusted work of endp %s",
                      text().c_str());
    }
  }
  is_touched_ = true;
}

void Endpoint::process_ready(Work& work) {
  while (!ready_.empty()) {
    Request& request = ready_.front();
    if (is_dying()) {
      request.code = zelkretFail;
      zelkRequestMarkDoneF(work, request);
      continue;
    }
    if (request.type == RequestType::accept && request.code == zelkretSuccess && is(kDisconnected) &&
        is(kFailureDisconnects)) {
      request.code = request.accepted ? request.accepted->lost_code() : uint32_t(zelkretConnectionLost);
      ZELK_TRACE(work, kFieldGeneral, 1, "disconnect prior to accept completion endp %s, newEndp %s",
                 text().c_str(), request.accepted ? request.accepted->text().c_str() : "null");
    }
    // A module that keeps the request leaves it pending.
    move(request, Request::State::pending, pending_);
    const Outcome outcome = attempt([&] {
      if (!request.holder) return zelkRequestMarkDoneF(work, request);
      const auto& complete = request.holder->row.operations.complete_request;
      if (complete.run) return complete.run(work, *request.holder, request);
      zelkobj_completeRequest(work, *request.holder, request);
    });
    if (outcome.code) {
      request.code = outcome.code;
      request.error = outcome.error;
      zelkRequestMarkDoneF(work, request);
    }
  }
}

}  // namespace qvx::zelk

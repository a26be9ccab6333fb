/*
 * Carries an endpoint from its opening to its end, between the callers' threads and the layer's
 * worker. Publishing, connecting, sending and accepting become requests handed to the layer, and
 * what comes of them reaches the owner's callback through tell(). Connects and sends are counted
 * while they are under way. A finished close is recorded beside that count, and whoever brings the
 * count to zero after it reports the close and discards the endpoint. The layer's lock guards this
 * state, but is let go before requests are submitted or the owner is called.
 */
#include "zelk/ha/ha_endpoint.h"

#include "base/exception_layer.h"
#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/own_thread.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/ha/ha_context.h"
#include "zelk/ha/texts.h"

namespace qvx::zelk::ha {

HaEndpoint::HaEndpoint(std::shared_ptr<HaContext> layer, const Site& site, const EndpointLimits& limits,
                       HaOwner owner, uint32_t user_flags)
    : HaObject(std::move(layer), site), limits(limits), user_flags_(user_flags), owner_(owner) {}

const ObjectKind& HaEndpoint::kind() const {
  static constexpr ObjectKind kKind{kName, "zelkHEnp", zelktypeObject};
  return kKind;
}

std::string HaEndpoint::text() const {
  enum { kNoGroup, kMember, kDead, kZombie };
  const LayerLock lock;
  // A member counts 1, and closing and a destroyed group add one each: a closing endpoint in a
  // live group gives 2, in a destroyed one 3.
  const int list = !group_ ? kNoGroup : kMember + is_closing_ + group_->is_destroyed();
  return format(
      "%p [%s] { %s : port '%s', peer '%s:%s', srcCid %s,  dstCid %s, numSend %u, maxSend %u, groupListType "
      "%d, hagroup %p, usrFlags 0x%x, flags 0x%x }",
      static_cast<const void*>(this), oid_text(id).c_str(), kName, names_.port.c_str(),
      names_.peer_host.c_str(), names_.peer_port.c_str(), id_text(peer_id_ ? id : 0).c_str(),
      id_text(peer_id_).c_str(), requests_, limits.most_sends, list, static_cast<const void*>(group_.get()),
      user_flags_, (is_connected_ ? 4u : 0u) | (is_closing_ ? 8u : 0u) | (is_deaf_ ? 0x400u : 0u));
}

// Two steps, both waited for: the worker listens first, then the name service makes the port
// known, so that nobody can find a port that isn't listened on yet.
void HaEndpoint::publish(const Work& work, const std::string& given) {
  const std::string port = layer().fitted(work, {{}, {}, given}).port;
  uint32_t code = layer().submit_and_wait(work, {Request::kListen, id, 0, {}, port});
  if (code) {
    refuse(work, code, "failed to add endpoint port '%s' for hendp %s, ret %s", port.c_str(), text().c_str(),
           code_text(code).c_str());
  }
  code = layer().ask(work, [port](NameService& names, const NameService::Resolved& answer) {
    names.publish(port, [answer](uint32_t published) { answer(published, {}); });
  });
  if (code) {
    // Takes the listening back. A failure of that is swallowed by attempt(), so that the caller
    // gets the code of the failed publishing.
    attempt([&] { layer().submit(work, {Request::kUnlisten, id}); });
    refuse(work, code, "failed to publish port '%s' for hendp %s, ret %s", port.c_str(), text().c_str(),
           code_text(code).c_str());
  }
  {
    const LayerLock lock;
    // Set only after both steps have succeeded; until then text() doesn't show the new port.
    names_.port = port;
  }
  ZELK_TRACE(work, kFieldHa, 4, "published port '%s' for hendp %s", port.c_str(), text().c_str());
}

/// Another thread may close the endpoint meanwhile. The end of that is told behind this request.
void HaEndpoint::start(Work& work, Request request, uint32_t type, uint64_t cookie) {
  bool is_over;
  {
    const LayerLock lock;
    is_over = closed_.has_value();
    // Counted before the request is submitted, since its end may be told on another thread before
    // submit() returns, and end_request() counts down.
    if (!is_over) ++requests_;
  }
  if (is_over) refuse(work, zelkretConnectionClosed, "endpoint is closed hendp %s", text().c_str());
  try {
    layer().submit(work, std::move(request), {id, type, cookie});
  } catch (...) {
    // Nobody will tell the end of a request that wasn't taken, so the count is taken back here. If
    // a close finished meanwhile and this was the last request, this thread reports the close.
    end_request(work);
    throw;
  }
}

void HaEndpoint::connect(Work& work, const Destination& given, uint64_t cookie) {
  const Destination to = layer().fitted(work, given);
  start(work, {Request::kConnect, id, 0, to}, zelkhaRequestTypeConnect, cookie);
  ZELK_TRACE(work, kFieldHa, 4, "initiated connect request host '%s', haName '%s', port '%s', hendp %s",
             to.host.c_str(), to.name.c_str(), to.port.c_str(), text().c_str());
}

void HaEndpoint::accept(const Work& work, HaOwner owner) {
  {
    const LayerLock lock;
    // Before the worker is asked to accept, so that whatever arrives right after that already
    // finds the new owner.
    owner_ = owner;
  }
  layer().submit(work, {Request::kAccept, id});
  ZELK_TRACE(work, kFieldHa, 4, "completed accept for hendp %s", text().c_str());
}

void HaEndpoint::send(Work& work, const Destination& given, std::string_view data, uint64_t cookie) {
  const Destination to = layer().fitted(work, given);
  // The host alone decides: a destination with a port but no host counts as none, and is refused
  // unless the endpoint is connected.
  const bool has_destination = !to.host.empty();
  if (!has_destination && !is_connected_) {
    refuse(work, zelkretConnectionInvalid, "must supply destination for unconnected endp %s", text().c_str());
  }
  // Counts the head of send_to even for a message without a destination, so both kinds have the
  // same limit.
  if (data.size() + head_size(MessageType::send_to) > kLongestMessage)
    refuse(work, zelkretFail, "message of %zu bytes is too long, hendp %s", data.size(), text().c_str());
  start(work, {Request::kSend, id, 0, to, {}, Request::for_sending(data, has_destination)},
        zelkhaRequestTypeSend, cookie);
  ZELK_TRACE(work, kFieldHa, 4, "initiated send request host '%s', haName '%s', port '%s', hendp %s",
             to.host.c_str(), to.name.c_str(), to.port.c_str(), text().c_str());
}

// Repeating a close does nothing, except that a forced one after an ordinary one still stops the
// delivery of received messages. The request isn't counted in requests_, because the end of a
// close waits for that count to reach zero.
void HaEndpoint::close(Work& work, uint32_t close_flags) {
  const bool is_forced = close_flags & kForced;
  {
    const LayerLock lock;
    is_deaf_ |= is_forced;
    if (is_closing_) return;
  }
  ZELK_TRACE(work, kFieldHa, 4, "Endpoint close requested hendp %s", text().c_str());
  const Outcome outcome = attempt([&] {
    layer().submit(work, {Request::kClose, id}, {id, zelkhaRequestTypeEndpClose});
  });
  if (!outcome.code) return leave_group(work);
  // The worker couldn't take the request, but a forced close must end the endpoint anyway: it is
  // discarded at once, without telling the owner of a close.
  if (is_forced) return discard(work);
  // No worker will report this close, so it is finished here, and the caller gets the error as
  // well. With requests still under way, finish() only records the code.
  if (outcome.code == zelkretDaemonLost) finish(work, zelkhaRequestTypeEndpClose, 0, outcome.code);
  refuse(work, outcome.code, "endpoint close failed due to failure in worker thread %s", text().c_str());
}

/// The endpoint has been closed, but stays until the worker is done with it.
void HaEndpoint::leave_group(const Work& work) {
  std::shared_ptr<HaGroup> group;
  {
    const LayerLock lock;
    // The exchange lets just one of several closing threads call let_go(). group_ stays set, since
    // destroyed_group() and end() still need it.
    if (std::exchange(is_closing_, true) || !group_) return;
    group = group_;
    group->let_go();
  }
  ZELK_TRACE(work, kFieldHa, 4, "Dissociated hendp %s from hagroup %s", text().c_str(),
             group->text().c_str());
}

void HaEndpoint::join(const Work& work, const std::shared_ptr<HaGroup>& group) {
  std::shared_ptr<HaGroup> joined;
  {
    const LayerLock lock;
    if (!group_ && !is_closing_) {
      // add() may refuse; joined then stays null, which leads to the second refusal below. Both
      // refusals come after the lock is released, as text() takes it itself.
      if (group->add()) {
        group_ = group;
        return;
      }
    } else {
      joined = group_;
    }
  }
  if (joined) {
    refuse(work, zelkretAlreadyContained, "hendp %s is already contained in %s", text().c_str(),
           joined->text().c_str());
  }
  refuse(work, zelkretInvalidObject, "can not associate obj %s to hagroup %p which is dying %s",
         text().c_str(), static_cast<const void*>(group.get()), group->text().c_str());
}

std::shared_ptr<HaGroup> HaEndpoint::group_for_connections() const {
  const LayerLock lock;
  return is_closing_ || !group_ || group_->is_destroyed() ? nullptr : group_;
}

bool HaEndpoint::has_callback() const {
  const LayerLock lock;
  return owner_.callback != nullptr;
}

bool HaEndpoint::is_member() const {
  const LayerLock lock;
  return group_ && !is_closing_;
}

EndpointNames HaEndpoint::names() const {
  const LayerLock lock;
  return names_;
}

void HaEndpoint::set_connected(const Endpoint& connected) {
  const LayerLock lock;
  names_ = connected;
  peer_id_ = connected.peer_id;
  is_connected_ = true;
}

// Answers whether a callback was called, even if that call failed. A deaf endpoint loses only
// received messages; the ends of its requests are still told.
bool HaEndpoint::tell(const Work& work, uint64_t cookie, const zelkhaCbInfo& info) {
  HaOwner owner;
  {
    const LayerLock lock;
    if (is_deaf_ && info.reqType == zelkhaRequestTypeRecv) return false;
    // A copy, so that the callback runs without the lock and may itself call the endpoint.
    owner = owner_;
    if (info.reqType == zelkhaRequestTypeEndpClose) owner_ = {};  // he may be told by two who close
  }
  if (owner.callback) {
    call_back(work, owner, cookie, info);
    return true;
  }
  if (info.reqType == zelkhaRequestTypeRecv) {
    ZELK_TRACE(work, kFieldHaUpper, 3, "dropping recv for endpoint %s, because no callback", text().c_str());
  }
  return false;
}

/// A failure that the owner lets out must not end the thread, which serves all others.
void HaEndpoint::call_back(const Work& work, const HaOwner& owner, uint64_t cookie,
                           const zelkhaCbInfo& info) const {
  const Callback mark;
  // Without memory nothing can be thrown either.
  if (attempt([] { prepare_thread(); }).code) return owner.callback(owner.context, cookie, &info);
  const auto report = [&] {
    ZELK_TRACE(work, kFieldHaUpper, 2, "failure during endpoint callback for hendp %s", text().c_str());
  };
  clskTry { owner.callback(owner.context, cookie, &info); }
  clskCatchAll { report(); }
  clskEndTry;
}

// Tells the end of a request before counting it down, so the owner hears of it before the close.
// Example: a close finishes with two requests under way; its code is kept, the first end leaves 1,
// the second leaves 0 and reports the close.
void HaEndpoint::finish(Work& work, uint32_t type, uint64_t cookie, uint32_t code) {
  if (type != zelkhaRequestTypeEndpClose) {
    zelkhaCbInfo info{};
    info.reqType = type;
    info.ret = code;
    tell(work, cookie, info);
    return end_request(work);
  }
  {
    const LayerLock lock;
    // The first code stays if a close is finished twice.
    if (!closed_) closed_ = code;
    if (requests_ > 0) return;
  }
  tell_closed(work, code);
}

void HaEndpoint::end_request(Work& work) {
  uint32_t code;
  {
    const LayerLock lock;
    --requests_;
    if (!closed_ || requests_ > 0) return;
    code = *closed_;
  }
  tell_closed(work, code);
}

void HaEndpoint::tell_closed(Work& work, uint32_t code) {
  // The owner isn't told of a close that finishes after its group was destroyed; the endpoint is
  // discarded all the same.
  if (!destroyed_group()) {
    zelkhaCbInfo info{};
    info.reqType = zelkhaRequestTypeEndpClose;
    info.ret = code;
    tell(work, 0, info);
  }
  discard(work);
}

bool HaEndpoint::is_closed() const {
  const LayerLock lock;
  return closed_.has_value();
}

std::shared_ptr<HaGroup> HaEndpoint::destroyed_group() const {
  const LayerLock lock;
  return group_ && group_->is_destroyed() ? group_ : nullptr;
}

void HaEndpoint::discard(Work& work) {
  const Locked hold(work, *this);
  retire(work, 0);
}

bool HaEndpoint::end(Work& work, uint32_t) {
  std::shared_ptr<HaGroup> group;
  bool was_let_go;
  {
    const LayerLock lock;
    // From here on tell() finds no callback, though one that has already copied the owner may
    // still be running.
    owner_ = {};
    was_let_go = std::exchange(is_closing_, true);
    group = std::exchange(group_, nullptr);
  }
  // The group learns whether leave_group() came before, and with it let_go().
  if (group) group->remove(was_let_go);
  // Without an accepted close request the worker still knows this endpoint, and abandon() has it
  // closed there.
  if (!was_let_go) layer().abandon(id);
  ZELK_TRACE(work, kFieldHa, 4, "destroying ha endpoint %s", text().c_str());
  return true;
}

}  // namespace qvx::zelk::ha

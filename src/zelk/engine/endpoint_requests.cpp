/*
 * Takes the requests of an endpoint through their states by moving them between lists: spare,
 * pending, done, then awaited or finished, and back to spare. Other code marks requests ready;
 * judge then answers the asker, calls the callback, ends the connection if the failure demands it,
 * and picks the next list. What lands in a finished list waits there until report copies it into a
 * caller's record and retires it. A request stays the same list node all the way, so references to
 * it hold while it moves.
 */
#include <algorithm>
#include <cstring>

#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/dump.h"
#include "zelk/engine/endpoint.h"

namespace qvx::zelk {
namespace {

constexpr size_t kMostSpare = 16;

/// One row for the process, so that a number never leads to another request.
uint64_t next_number() {
  // Counting starts at 1, which leaves 0 for requests that are spare.
  static std::atomic<uint64_t> last{0};
  return ++last;
}

/// Records name a request by its number, in the shape of a pointer.
void* name_in_record(const Request& request) { return reinterpret_cast<void*>(request.number); }

}  // namespace

// Takes the front spare request, or makes one if there is none. One that comes with a module in
// `top` isn't counted as outstanding.
Request& Endpoint::add_request(RequestType type, Module* top) {
  if (spare_.empty()) {
    spare_.emplace_back(*this);
    // The request knows its list and its place there, so that move() can splice it without a
    // search. A list iterator stays good when its node is spliced elsewhere.
    spare_.back().list_ = &spare_;
    spare_.back().place_ = std::prev(spare_.end());
  }
  Request& request = spare_.front();
  request.number = next_number();
  request.type = type;
  request.top = top;
  request.cookie = cookie;
  move(request, Request::State::pending, pending_);
  count(request, !top);
  return request;
}

/// Keeps the numbers by which receives and accepts are topped up.
void Endpoint::count(Request& request, bool is_outstanding) {
  // Makes repeated calls harmless. A receive counted when added and again in judge() adds 1 once,
  // and retiring it takes 1 off once.
  if (request.is_counted == is_outstanding) return;
  request.is_counted = is_outstanding;
  if (request.type == RequestType::receive) outstanding_receives += is_outstanding ? 1 : -1;
  if (request.type == RequestType::accept) outstanding_accepts += is_outstanding ? 1 : -1;
}

void Endpoint::move(Request& request, Request::State state, Requests& to) noexcept {
  // Has to leave the queue first, whatever list comes next. The splice then appends, so the front
  // of a list is what came there first.
  RequestQueue::remove(request);
  to.splice(to.end(), *request.list_, request.place_);
  request.list_ = &to;
  request.state = state;
  is_touched_ = true;
}

void Endpoint::retire_request(Work& work, Request& request) {
  // The new endpoint was never handed to a caller, so it is retired along with its request. The
  // local pointer keeps it alive until its lock is given back.
  if (const auto accepted = std::move(request.accepted); accepted && !accepted->is(kAcceptDone)) {
    const Locked hold(work, *accepted);
    accepted->clear(kAcceptPending);
    accepted->retire(work, 0);
  }
  count(request, false);
  // One buffer of the usual size is kept for take_buffer(), which saves an allocation for the next
  // receive. Other sizes are let go.
  if (request.buffer.size() == settings.buffer_size) kept_buffer_ = std::move(request.buffer);
  request.buffer = Buffer();
  request.asker = Asker();
  request.address.reset();
  request.origin.reset();
  request.holder = request.top = nullptr;
  request.awaited = nullptr;
  request.data = nullptr;
  request.lent = nullptr;
  request.owned.clear();
  request.is_started = false;
  request.code = request.length = request.moved = request.taken = 0;
  request.header_size = request.behind = 0;
  request.error = 0;
  request.number = 0;
  request.name[0] = 0;
  request.packet = PacketInfo();
  move(request, Request::State::spare, spare_);
  // With 17 spare ones the front goes. The request just retired is at the back, so the caller's
  // reference to it outlives this call.
  if (spare_.size() > kMostSpare) spare_.pop_front();
}

// Looks only where requests are still under way or awaited. Done, finished and spare ones give
// null, even if their number was once valid.
Request* Endpoint::find_request(uint64_t number) {
  for (Requests* const list : {&awaited_, &ready_, &pending_}) {
    for (Request& request : *list) {
      if (request.number == number) return &request;
    }
  }
  return nullptr;
}

/// A send gets a copy of its data.
static void keep_data(Request& request) {
  // Copies before the pointer is turned to the copy. From then on the caller's memory isn't needed
  // for this send.
  request.owned.assign(request.data, request.length);
  request.data = request.owned.data();
}

void Endpoint::copy_data_for(uint64_t asker) {
  for (Request& request : pending_) {
    if (request.asker.endpoint() == asker && request.type == RequestType::send) keep_data(request);
  }
}

Endpoint::Requests& Endpoint::finished(uint32_t kind) {
  // The lists stand in the order of kKinds, so the index of a kind is the index of its list.
  // `kind` must be exactly one of kKinds, not a mask of several.
  return finished_[std::ranges::find(kKinds, kind) - kKinds.begin()];
}

// Compares the fronts of the lists that `kinds` selects. If a send finished as 7 and a receive as
// 5 are in front, the receive is returned; null if all those lists are empty.
Request* Endpoint::oldest_finished(uint32_t kinds) {
  Request* oldest = nullptr;
  for (size_t i = 0; i < kKinds.size(); ++i) {
    if (!(kinds & kKinds[i]) || finished_[i].empty()) continue;
    Request& first = finished_[i].front();
    if (!oldest || first.finished_as < oldest->finished_as) oldest = &first;
  }
  return oldest;
}

void Endpoint::stop_awaiting(Request& request) {
  request.awaited = nullptr;
  // It was done already, so it goes where an ordinary wait can report it. One that is still
  // pending stays there, and judge() will treat it as not awaited.
  if (request.list_ == &awaited_) move(request, Request::State::finished, finished(request.kind()));
  if (request.type == RequestType::send) context().leave_unsent();
}

// Prepares the endpoint for life in a forked child, where the threads that waited in the parent
// don't exist. Pointers to their memory must go before a request is worked on again.
void Endpoint::forget_callers(bool was_locked) {
  Work work(LibraryContext::silent());
  while (!awaited_.empty()) retire_request(work, awaited_.front());  // what they got is the parent's
  for (Request& request : pending_) request.awaited = nullptr;
  const auto is_lent = [](const Request& request) { return request.lent; };
  // Searches from the front again after each call into a module, so no iterator has to survive
  // what the module does to the list.
  for (auto next = pending_.begin(); (next = std::ranges::find_if(pending_, is_lent)) != pending_.end();) {
    // What the framing reads itself goes to a receive's memory, and is told anew where that is.
    const auto lend = next->holder->row.operations.lend;
    Request& request = *next;
    if (lend) lend(work, *request.holder, request, nullptr, 0);
    // Also needed if the module has no such operation: otherwise the search would find the same
    // request for ever.
    request.lent = nullptr;
  }
  if (was_locked) set(kLostAtFork);
  for (Requests* const requests : {&ready_, &done_}) {  // nobody knows how far that thread has come
    for (Request& request : *requests) {
      request.awaited = nullptr;
      request.lent = nullptr;
      request.moved = 0;
      request.code = zelkretConnectionLost;
    }
  }
  const Module* const below = top() ? top()->below : nullptr;
  if (below && below->row.operations.set_reader) below->row.operations.set_reader(work, *below, nullptr);
}

void Endpoint::fail_links(Work& work) {
  for (auto next = pending_.begin(); next != pending_.end();) {
    // Steps on before the request is marked, since a request that changes lists would take the
    // iterator with it.
    Request& request = *next++;
    const bool waits_for_host = request.type == RequestType::connect && !request.holder;
    if (waits_for_host || request.type == RequestType::accept_link)
      zelkRequestMarkReadyF(work, request, lost_code());
  }
}

Request* Endpoint::receive_to_lend() {
  // Internal receives and those with a thread waiting for them are passed over. The first match in
  // list order is taken.
  const auto found = std::ranges::find_if(pending_, [](const Request& request) {
    return request.type == RequestType::receive && !request.is_internal() && !request.awaited;
  });
  return found == pending_.end() ? nullptr : &*found;
}

Buffer Endpoint::take_buffer(uint32_t size) {
  return kept_buffer_.size() == size ? std::move(kept_buffer_) : Buffer(size);
}

// Requests finished before there was a callback go back to done, so that judge_done() offers them
// to it. This is needed because report() hands out nothing once kCallback is set.
void Endpoint::set_callback(Callback callback) {
  callback_ = std::move(callback);
  set(kCallback);
  for (Requests& requests : finished_) {
    while (!requests.empty()) move(requests.front(), Request::State::done, done_);
  }
}

void Endpoint::judge_done(Work& work) {
  while (!done_.empty()) judge(work, done_.front());
}

/// Decides what becomes of a request that all modules have seen.
void Endpoint::judge(Work& work, Request& request) {
  // The asker is answered even if the endpoint is dying; callback, waiters and reports are then
  // left out.
  request.asker.answer(request.code, request.error, request.moved);
  if (is_dying()) return retire_request(work, request);

  const bool is_for_callback = is(kCallback) && !request.is_internal();
  if (is_for_callback) {
    // An exception from the callback is traced and goes no further, so the request is still judged
    // to its end.
    const Outcome outcome = attempt([&] { callback_(work, request); });
    if (outcome.code) {
      ZELK_TRACE_CODE(work, kFieldException, 2, outcome.code,
                      "exception during callback completion of req %s, endpCookie %p, cookie %p",
                      request_text(request).c_str(), cookie, request.cookie);
    }
  }
  const bool is_connect = request.type == RequestType::connect;
  if (is_connect) clear(kConnecting);
  const bool has_begun = !is_connect || request.holder;  // else nobody knows the host, and another one may do
  const bool breaks_connection = request.has_failed() && has_begun && is(kFailureDisconnects);
  // A failed accept concerns one newcomer, so the listener goes on.
  if (breaks_connection && request.type != RequestType::accept) {
    if (request.code == zelkretProtocolFailed) disconnect_code = zelkretConnectionFailed;
    if (request.code == zelkretDaemonLost) disconnect_code = zelkretDaemonLost;
    const bool is_send = request.type == RequestType::send;
    is_send ? zelkEndpointEndAfterSend(work, *this) : zelkInternalDisconnectF(work, *this);
  }
  if (request.awaited) {
    move(request, Request::State::finished, awaited_);
    // The request is in its list before the flag is set, and the guard is held until the waiters
    // have been told, so none can miss the change between looking and sleeping.
    const Lock guard = context().guard();
    request.awaited->is_done = true;
    return context().tell_waiters();
  }
  // A receive that failed with its connection is reported as the disconnect.
  const bool is_for_nobody = breaks_connection && request.kind() & (ZELK_WAIT_RECEIVES | ZELK_WAIT_ACCEPTS);
  if (is_for_callback || request.is_internal() || is_for_nobody) {
    ZELK_TRACE(work, kFieldWait, 3, "[req]  Retiring internal req %s", request_text(request).c_str());
    return retire_request(work, request);
  }
  // One count runs over all kinds, which lets oldest_finished() compare requests from different
  // lists.
  request.finished_as = ++finished_count_;
  count(request, true);  // until its caller has it
  move(request, Request::State::finished, finished(request.kind()));
}

/// Whoever waits at a listener is accepted as soon as its caller has taken the last one. Else each of a crowd
/// would wait for a look at the network, which serves all busy connections first.
static void greet_next(Work& work, Endpoint& listener) {
  listener.settle(work);
  // Whatever this look throws is dropped: the accept already in the caller's record must not be
  // lost over the next one.
  attempt([&] { look(work, listener); });
}

// Appends to the records from `count` on, so several endpoints can fill one array in turn.
// Requests go out oldest first, and the end of the connection is told last, if there is room.
void Endpoint::report(Work& work, zelkreqinfo* records, uint32_t room, uint32_t& count, uint32_t kinds) {
  if (is_dying() || is(kNotHandedOut) || is(kCallback)) return;
  const bool is_peek = kinds & ZELK_WAIT_PEEK;
  // A peek leaves requests in their lists, so the records themselves show which were already
  // reported.
  const auto is_there = [&](const Request& request) {
    return std::any_of(records, records + count,
                       [&](const zelkreqinfo& record) { return record.req == name_in_record(request); });
  };
  while (count < room) {
    Request* request = oldest_finished(kinds);
    // Only then is a full search needed. With 3, 4 and 5 finished and 3 recorded, it finds 4.
    if (is_peek && request && is_there(*request)) {
      request = nullptr;
      for (size_t i = 0; i < kKinds.size(); ++i) {
        if (!(kinds & kKinds[i])) continue;
        for (Request& other : finished_[i]) {
          if ((!request || other.finished_as < request->finished_as) && !is_there(other)) request = &other;
        }
      }
    }
    if (!request) break;
    if (request->kind() == ZELK_WAIT_SENDS) dump_for_topic(work, kReportedSends, *request);
    if (request->kind() == ZELK_WAIT_RECEIVES) dump_for_topic(work, kReportedReceives, *request);
    fill_record(work, *request, records[count], is_peek);
    // Counted only after it is filled, so an exception leaves no half-made record in the count.
    ++count;
    ZELK_TRACE(work, kFieldWait, 3, "[req]  Completed %s req %s", is_peek ? "peek" : "",
               request_text(*request).c_str());
    if (is_peek) continue;
    retire_request(work, *request);
    // Asks the record, because the request is spare by now.
    if (records[count - 1].type == zelkreqtypeAccept) greet_next(work, *this);
  }
  if (count == room || !tells_end()) return;
  // An array gets one disconnect for each endpoint, however often report() is called with it.
  const bool is_told = std::any_of(records, records + count, [&](const zelkreqinfo& record) {
    return record.type == zelkreqtypeDisconnect && record.endp == id;
  });
  if (is_told) return;
  records[count] = {};
  records[count].type = zelkreqtypeDisconnect;
  records[count].endp = id;
  records[count].ret = lost_code();
  records[count].cookie = cookie;
  ++count;
}

/// Changes the request only once nothing can fail any more.
void Endpoint::fill_record(Work& work, Request& request, zelkreqinfo& record, bool is_peek) {
  record = {};
  record.req = name_in_record(request);
  record.endp = id;
  record.ret = request.code;
  record.cookie = request.cookie;
  record.addr = request.address ? request.address->id : 0;
  switch (request.type) {
    case RequestType::send:
      record.type = zelkreqtypeSend;
      record.buf = const_cast<char*>(request.data);
      record.len = request.length;
      record.olen = request.moved;
      break;
    case RequestType::receive:
      record.type = zelkreqtypeRecv;
      record.cookie = cookie;
      // Leaves out what was taken earlier. With a buffer of 4096 bytes, 100 moved and 30 taken,
      // `len` is 4066 and `olen` is 70.
      record.len = request.buffer.size() - request.taken;
      record.olen = request.moved - request.taken;
      put(record.name, sizeof record.name, request.name);
      if (request.code != zelkretSuccess) break;
      if (is_peek) {
        // The memory still belongs to the request, so a peeked pointer is good only as long as the
        // request keeps its buffer.
        record.buf = request.buffer.data() + request.taken;
      } else {
        // The caller gets the buffer from its start, so the rest moves to the front. In the
        // example, bytes 30 to 99 become 0 to 69; the ranges overlap, hence memmove.
        std::memmove(request.buffer.data(), request.buffer.data() + request.taken, record.olen);
        request.moved = record.olen;
        request.taken = 0;
        record.buf = Buffer::give_out(work, request.buffer, record.olen, context().shared(), work.caller);
      }
      break;
    case RequestType::connect:
      record.type = zelkreqtypeConnect;
      break;
    case RequestType::accept:
      record.type = zelkreqtypeAccept;
      record.cookie = cookie;
      // Without a usable new endpoint `endpA` stays 0.
      if (!request.accepted || request.has_failed()) break;
      record.endpA = request.accepted->id;
      {
        const Locked hold(work, *request.accepted);
        // The new endpoint starts with its listener's cookie, set before the accept is completed.
        request.accepted->cookie = cookie;
        zelkEndpointCompleteAccept(work, *request.accepted);
      }
      break;
    case RequestType::accept_link:
      break;
  }
}

}  // namespace qvx::zelk

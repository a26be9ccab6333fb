#include <cstring>

#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/entries.h"

namespace qvx::zelk {
namespace {

/// Gives the endpoint's lock back until `ready` holds; refused when the wait ends in another way.
template <class Ready>
void wait_until(Work& work, Endpoint& endpoint, Deadline deadline, uint32_t flags, const char* operation,
                const Ready& ready, Reader* reader = nullptr) {
  Context& context = endpoint.context();
  context.check_waits(work);
  endpoint.watch(work);
  const bool ignores_posts = flags & ZELK_WAIT_IGNORE_POSTS;
  uint32_t code = zelkretSuccess;
  {
    const Released released(work, endpoint);
    Lock lock = context.guard();
    context.wait(
        lock, deadline,
        [&] { return ready() || (endpoint.posts > 0 && !ignores_posts) || endpoint.is_dying(); }, reader);
    if (ready()) {
      code = zelkretSuccess;
    } else if (endpoint.posts > 0 && !ignores_posts) {
      --endpoint.posts;
      code = zelkretPosted;
    } else {
      code = zelkretTimeout;
    }
  }
  if (endpoint.is_dying()) {  // perhaps only since the wait ended
    code = zelkretInvalidObject;
  } else if (code != zelkretSuccess) {
    // What came before the lock was taken again would be lost, and a post can wait.
    const Lock guard = context.guard();
    if (ready()) {
      endpoint.posts += code == zelkretPosted;
      return;
    }
  }
  if (code == zelkretSuccess) return;
  ZELK_TRACE_CODE(work, kFieldException, 5, code, "error waiting for synchronous %s on endp %s", operation,
                  endpoint.text().c_str());
  std::string text;
  attempt([&] {  // without memory, too, a caller must learn that his request goes on
    text = format("error waiting for synchronous %s on endp %s", operation, endpoint.text().c_str());
  });
  throw Failure(code, std::move(text));
}

/// A request that one call waits for, and that no other call sees until it has given up.
class AwaitedRequest {
 public:
  AwaitedRequest(Work& work, Endpoint& endpoint) : work_(work), endpoint_(endpoint) {}
  AwaitedRequest(const AwaitedRequest&) = delete;
  ~AwaitedRequest() {
    if (Request* const request = number ? endpoint_.find_request(number) : nullptr)
      endpoint_.stop_awaiting(*request);
  }

  /// `moved` gets how many bytes went, also when the request has failed.
  void wait(uint32_t timeout, uint32_t flags, const char* operation, uint32_t* moved = nullptr) {
    endpoint_.settle(work_);  // most are done at once
    if (!awaited.is_done)
      wait_until(work_, endpoint_, deadline_after(timeout), flags, operation,
                 [&] { return awaited.is_done; });
    Request* const request = endpoint_.find_request(number);
    if (!request) refuse(work_, endpoint_.lost_code(), "failed sync request");
    const uint32_t code = request->code;
    if (moved) *moved = request->moved;
    number = 0;
    endpoint_.retire_request(work_, *request);
    if (code != zelkretSuccess) refuse(work_, code, "failed sync request");
  }

  Awaited awaited;
  uint64_t number = 0;

 private:
  Work& work_;
  Endpoint& endpoint_;
};

/// Before a caller waits for data: they may be there already, and then one system call is enough.
template <class HasData>
void glance(Work& work, Endpoint& endpoint, const HasData& has_data) {
  if (!endpoint.glances.is_due()) return;
  look(work, endpoint);
  endpoint.settle(work);
  endpoint.glances.add(has_data());
}

/// Most sends are over at once and need no request. Not when somebody else wants to see one.
uint32_t send_now(const Work& work, const Endpoint& endpoint, const char* data, uint32_t length) {
  const Module& first = *endpoint.top()->below;
  if (!first.row.operations.send_now || endpoint.is(Endpoint::kCallback | Endpoint::kDisconnected)) return 0;
  return data ? first.row.operations.send_now(work, first, data, length) : 0;
}

/// Has the next bytes of a connection go right to the caller's buffer as long as he waits. Not when somebody
/// else wants to see a request.
class DirectRead {
 public:
  DirectRead(const Work& work, const Endpoint& endpoint, void* buffer, uint32_t length)
      : work_(work),
        module_(*endpoint.top()->below),
        reader_{endpoint.id, static_cast<char*>(buffer), length} {
    const auto set_reader = module_.row.operations.set_reader;
    is_set_ = set_reader && buffer && length > 0 && !endpoint.is(Endpoint::kCallback) &&
              set_reader(work, module_, &reader_);
  }
  DirectRead(const DirectRead&) = delete;
  ~DirectRead() {
    if (is_set_ && reader_.moved == 0) module_.row.operations.set_reader(work_, module_, nullptr);
  }

  const Reader& reader() const { return reader_; }
  Reader* waiting() { return is_set_ ? &reader_ : nullptr; }

 private:
  const Work& work_;
  const Module& module_;
  Reader reader_;
  bool is_set_;
};

/// A caller's buffer, lent to the oldest outstanding receive as long as the caller waits.
class Loan {
 public:
  Loan(Work& work, Endpoint& endpoint) : work_(work), endpoint_(endpoint) {}
  Loan(const Loan&) = delete;
  ~Loan() { take_back(); }

  /// Only to a module that nobody but the caller gets its bytes from: others would see a part of something. A
  /// datagram must find all its room, whatever the caller has.
  void lend(void* buffer, uint32_t length) {
    if (!endpoint_.is(Endpoint::kNeedsConnection)) return;
    Request* const request = endpoint_.receive_to_lend();
    const Module* const holder = request ? request->holder : nullptr;
    if (!holder || !holder->row.operations.lend || holder->above != endpoint_.top()) return;
    request->holder->row.operations.lend(work_, *request->holder, *request, static_cast<char*>(buffer),
                                         length);
    if (request->lent) {
      request->awaited = &awaited_;
      number_ = request->number;
    }
  }

  bool is_done() const { return awaited_.is_done; }

  /// What was received into the buffer.
  Request* received() const { return is_done() ? endpoint_.find_request(number_) : nullptr; }

 private:
  void take_back() {
    Request* const request = number_ ? endpoint_.find_request(number_) : nullptr;
    if (!request || request->awaited != &awaited_) return;
    if (request->state == Request::State::finished) return endpoint_.retire_request(work_, *request);
    request->awaited = nullptr;
    request->holder->row.operations.lend(work_, *request->holder, *request, nullptr, 0);
  }

  Work& work_;
  Endpoint& endpoint_;
  Awaited awaited_;
  uint64_t number_ = 0;
};

}  // namespace

void zelkInternalConnectSync(Work& work, Endpoint& endpoint, Address& address, uint32_t flags) {
  AwaitedRequest request(work, endpoint);
  request.number = zelkInternalConnect(work, endpoint, address, nullptr, &request.awaited);
  request.wait(endpoint.settings.connect_time, flags, "connect");
}

void zelkInternalSendSync(Work& work, Endpoint& endpoint, std::shared_ptr<Address> address, const void* data,
                          uint32_t length, uint32_t* sent, uint32_t flags) {
  const uint32_t moved = address ? 0 : send_now(work, endpoint, static_cast<const char*>(data), length);
  if (moved == length && length > 0) {
    if (sent) *sent = moved;
    return;
  }
  AwaitedRequest request(work, endpoint);
  try {
    request.number =
        zelkInternalSend(work, endpoint, std::move(address), data, length, nullptr, &request.awaited, moved);
  } catch (...) {
    if (moved > 0) zelkInternalDisconnectF(work, endpoint);  // nothing may follow a part of a message
    throw;
  }
  request.wait(endpoint.settings.send_time, flags, "send", sent);
}

void zelkInternalAcceptSync(Work& work, Endpoint& endpoint, uint64_t* accepted, uint32_t flags) {
  const std::string text = endpoint.text();
  if (!endpoint.is(Endpoint::kBound))
    refuse(work, zelkretConnectionInvalid, "bind before accept on endp %s", text.c_str());
  if (!endpoint.is(Endpoint::kListening))
    refuse(work, zelkretConnectionInvalid, "listen before accept on endp %s", text.c_str());
  if (endpoint.is(Endpoint::kDisconnected))
    refuse(work, zelkretConnectionInvalid, "disconnected error on endp %s", text.c_str());
  if (!endpoint.is(Endpoint::kMayAccept)) {
    ZELK_TRACE_CODE(work, kFieldException, 4, zelkretNotSupported, "accept not supported on endp %s",
                    text.c_str());
    throw Failure(zelkretNotSupported, format("accept not supported on endp %s", text.c_str()));
  }
  if (!accepted)
    refuse(work, zelkretFail, "must provide completed endpoint location for accept on %s", text.c_str());

  const Deadline deadline = deadline_after(endpoint.settings.accept_time);
  for (;;) {
    if (Request* const request = endpoint.oldest_finished(ZELK_WAIT_ACCEPTS)) {
      zelkreqinfo record;
      uint32_t count = 0;
      endpoint.report(work, &record, 1, count, ZELK_WAIT_ACCEPTS);
      if (record.ret != zelkretSuccess) refuse(work, record.ret, "failed sync request");
      *accepted = record.endpA;
      return;
    }
    if (endpoint.is(Endpoint::kDisconnected)) refuse(work, endpoint.lost_code(), "failed sync request");
    // Waits report no disconnect of a listener.
    wait_until(work, endpoint, deadline, flags, "accept",
               [&] { return endpoint.has(ZELK_WAIT_ACCEPTS) || endpoint.is(Endpoint::kDisconnected); });
  }
}

void zelkInternalRecvSync(Work& work, Endpoint& endpoint, void** buffer, uint32_t length, uint32_t* received,
                          char* name, uint32_t name_size, uint32_t flags) {
  if (!endpoint.is(Endpoint::kBound)) {
    refuse(work, zelkretConnectionInvalid, "cannot recv on unbound endp %s", endpoint.text().c_str());
  }
  if (endpoint.is(Endpoint::kNeedsConnection) && !endpoint.is(Endpoint::kConnected))
    refuse(work, endpoint.lost_code(), "cannot recv on unconn endp %s", endpoint.text().c_str());
  if (!buffer) {
    refuse(work, zelkretFail, "must provide valid pointer for 'buf' parameter on endp %s",
           endpoint.text().c_str());
  }
  if (name && name_size > 0) name[0] = 0;

  const auto deliver = [&](const char* sender, uint32_t bytes) {
    if (name && name_size > 0) put(name, name_size, sender);
    if (received) *received = bytes;
  };
  const Deadline deadline = deadline_after(endpoint.settings.receive_time);
  for (;;) {
    if (Request* const request = endpoint.oldest_finished(ZELK_WAIT_RECEIVES)) {
      if (!*buffer) {
        zelkreqinfo record;
        uint32_t count = 0;
        endpoint.report(work, &record, 1, count, ZELK_WAIT_RECEIVES);
        if (record.ret != zelkretSuccess) refuse(work, record.ret, "failed sync request");
        *buffer = record.buf;
        return deliver(record.name, record.olen);
      }
      if (request->code != zelkretSuccess) {
        const uint32_t code = request->code;
        endpoint.retire_request(work, *request);
        refuse(work, code, "failed sync request");
      }
      const uint32_t bytes = std::min(request->moved - request->taken, length);
      std::memcpy(*buffer, request->buffer.data() + request->taken, bytes);
      request->taken += bytes;
      deliver(request->name, bytes);
      if (request->taken == request->moved) endpoint.retire_request(work, *request);
      return;
    }
    if (endpoint.is(Endpoint::kDisconnected)) refuse(work, endpoint.lost_code(), "failed sync request");

    DirectRead direct(work, endpoint, *buffer, length);
    Loan loan(work, endpoint);
    const auto has_own = [&] { return direct.reader().moved > 0 || loan.is_done(); };
    const auto has_data = [&] { return has_own() || endpoint.oldest_finished(ZELK_WAIT_RECEIVES); };
    if (*buffer && length > 0) {
      loan.lend(*buffer, length);
      glance(work, endpoint, has_data);
    }
    if (!has_data()) {
      wait_until(
          work, endpoint, deadline, flags, "recv",
          [&] {
            return has_own() || direct.reader().has_to_look || endpoint.has(ZELK_WAIT_RECEIVES) ||
                   endpoint.is(Endpoint::kDisconnected);
          },
          direct.waiting());
    }
    if (direct.reader().has_to_look) {
      look(work, endpoint);
      endpoint.settle(work);
    }
    if (direct.reader().moved > 0) return deliver(direct.reader().sender, direct.reader().moved);
    if (const Request* const request = loan.received()) {
      if (request->code != zelkretSuccess) refuse(work, endpoint.lost_code(), "failed sync request");
      return deliver(request->name, request->moved);
    }
  }
}

}  // namespace qvx::zelk

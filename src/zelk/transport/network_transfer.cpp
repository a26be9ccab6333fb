#include <sys/socket.h>

#include <algorithm>

#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/dump.h"
#include "zelk/transport/network.h"

namespace qvx::zelk {
namespace {

constexpr int kMostAcceptedAtOnce = 20;  ///< so that a flood of connections holds up no others

bool has_connections(const Module& module) {
  return transport_of(module).capabilities & Transport::kNeedsConnection;
}

std::string name_of(const Module& module, const OsAddress& address) {
  const Transport& transport = transport_of(module);
  const std::string text = transport.address_text(address);
  return transport.name + (text.empty() ? "" : "://" + text);
}

/// Asks the poller for what is wanted now. It goes on watching what was wanted before: changing that would
/// cost a system call for each message.
void watch(const Module& module, NetworkEnd& end) {
  if (end.line->is_in_line()) return endpoint_of(module).context().retry_later(endpoint_of(module));
  const bool reads = !end.reads.is_empty() && !end.is_paused, writes = !end.writes.is_empty();
  if ((!reads || end.asks_read) && (!writes || end.asks_write)) return;
  if (!end.socket) end.socket.emplace(end.line->fd());
  endpoint_of(module).context().poller().watch(end.line->fd(), endpoint_of(module).id, end.asks_read || reads,
                                               end.asks_write || writes);
  end.asks_read |= reads;
  end.asks_write |= writes;
}

/// After an event that nobody wants.
void watch_less(const Module& module, NetworkEnd& end) {
  end.asks_read = !end.reads.is_empty() && !end.is_paused;
  end.asks_write = !end.writes.is_empty();
  Poller& poller = endpoint_of(module).context().poller();
  if (end.asks_read || end.asks_write) {
    poller.watch(end.line->fd(), endpoint_of(module).id, end.asks_read, end.asks_write);
  } else {
    poller.forget(end.line->fd());
  }
}

/// What just failed, for lack of descriptors or memory for example, would fail again at once. So the socket
/// rests for a while.
void pause(const Module& module, NetworkEnd& end) {
  end.is_paused = true;
  endpoint_of(module).context().retry_later(endpoint_of(module));
  watch_less(module, end);
}

/// For receives and accepts, which lose nothing when the kernel has no memory for watching the socket.
void watch_or_pause(const Module& module, NetworkEnd& end) try {
  watch(module, end);
} catch (const std::system_error&) {
  pause(module, end);
}

uint32_t code_of(int error) { return error == 0 ? uint32_t(zelkretConnectionLost) : code_of_error(error); }

void trace_failure(const Work& work, const Request& request, int error, const char* operation) {
  const uint32_t code = code_of(error);
  // Anybody can send a datagram that is too long.
  const bool is_usual =
      code == zelkretConnectionLost || code == zelkretConnectionRefused || error == EMSGSIZE;
  const int32_t level = is_usual ? 5 : 2;
  ZELK_TRACE(work, kFieldNetwork, level, "[network]  failed %s attempt endp %s, req %s", operation,
             request.endpoint.text().c_str(), request_text(request).c_str());
  ZELK_WRITE(trace_os_error, work, kFieldNetwork, level, Site::here(), error, operation);
}

void fail(Work& work, Request& request, int error, const char* operation) {
  trace_failure(work, request, error, operation);
  zelkRequestMarkReadyF(work, request, code_of(error), error);
}

/// What one attempt at a transfer came to.
void trace_attempt(const Work& work, const Request& request, const char* operation, const Moved& moved) {
  ZELK_TRACE(work, kFieldNetwork, 4, "[network]  %s started with sret %s, olen %u, req %s", operation,
             transport_code_text(szelkret_of(moved.error)).c_str(), uint32_t(moved.bytes),
             request_text(request).c_str());
}

void enqueue(Work& work, Module& module, Request& request, const char* operation) {
  zelkRequestMarkPendingF(work, module, request);
  ZELK_TRACE(work, kFieldNetwork, 4, "[network]  %s enqueued req %s", operation,
             request_text(request).c_str());
}

/// Reads for the oldest receive. Says whether there may be more.
bool receive(Work& work, const Module& module, NetworkEnd& end) {
  Request& request = *end.reads.front();
  if (request.top && request.top->row.operations.make_room)
    request.top->row.operations.make_room(work, *request.top, request);
  const bool is_lent = request.lent;
  const uint32_t size = is_lent ? request.behind : request.endpoint.settings.buffer_size;
  if (request.buffer.size() < size) request.buffer = request.endpoint.take_buffer(size);
  const iovec room[] = {{request.lent, request.length}, {request.buffer.data(), size}};
  const Moved moved = end.line->receive(Pieces(room + !is_lent, room + 1 + (size > 0)));
  if (moved.error == EAGAIN) {
    request.buffer = Buffer();
    trace_attempt(work, request, "receive", moved);
    return false;
  }
  if (moved.error || (moved.bytes == 0 && has_connections(module))) {
    fail(work, request, moved.error, "recv");
    return false;
  }
  request.moved = uint32_t(moved.bytes);
  // What a connection brought would be lost if this needed memory.
  if (has_connections(module)) {
    put(request.name, sizeof request.name, end.peer);
  } else {
    put(request.name, sizeof request.name, name_of(module, end.line->sender()));
  }
  zelkRequestMarkReadyF(work, request, zelkretSuccess);
  trace_attempt(work, request, "receive", moved);
  // A caller who waits with a buffer of his own gets the rest there, too. After a short read the kernel says
  // when there is more.
  return !is_lent && moved.bytes == size;
}

/// The next bytes go right to the caller who waits for them. A connection's end is told by a request.
void read_for_caller(Work& work, const Module& module, NetworkEnd& end) {
  const iovec room{end.reader->buffer, end.reader->size};
  const Moved moved = end.line->receive({&room, 1});
  if (moved.error == EAGAIN) return;
  if (moved.error || moved.bytes == 0) return fail(work, *end.reads.front(), moved.error, "recv");
  Context& context = endpoint_of(module).context();
  const Lock guard = context.guard();
  end.reader->sender = end.peer.c_str();
  end.reader->moved = uint32_t(moved.bytes);
  end.reader = nullptr;
  context.tell_waiters();
}

void read(Work& work, const Module& module, NetworkEnd& end) {
  end.is_paused = false;
  try {
    if (end.reader && !end.reads.is_empty()) return read_for_caller(work, module, end);
    while (!end.reads.is_empty() && receive(work, module, end)) continue;
  } catch (const std::bad_alloc&) {
    pause(module, end);
  }
}

/// What the socket doesn't take at once has to go on also when nobody waits.
void set_unsent(const Module& module, NetworkEnd& end, bool has_unsent, bool is_awaited = false) {
  if (std::exchange(end.has_unsent, has_unsent) == has_unsent) return;
  endpoint_of(module).context().set_unsent(has_unsent, is_awaited);
}

/// Keeps what is known of a packet as it goes out, while packets are traced.
void note_packet(const Work& work, Request& request) {
  if (!PacketInfo::is_traced(work)) return;
  Endpoint& endpoint = request.endpoint;
  request.packet.add_os_bytes(work, request.data, request.length);
  if (request.packet.sequence == -1) request.packet.sequence = int32_t(endpoint.next_send++);
  endpoint.add_packet(work, request.packet);
}

/// Says whether anything is written about a request that goes well. `topic`: the one of its kind.
bool is_traced(const Work& work, Topic topic) {
  return work.library->wants(kFieldNetwork, 4) || work.library->wants(kFieldGeneral, 5) ||
         work.library->wants_topic(topic) || PacketInfo::is_traced(work);
}

/// Where a datagram goes; null for the endpoint's own peer. Refused when it's the address of a connection.
const OsAddress* destination(Work& work, const Module& module, const Request& request) {
  if (!request.address || has_connections(module)) return nullptr;
  const Module& place = request.address->matching(work, module);
  if (has_connections(place)) {
    refuse(work, zelkretAddressMismatch, "cannot send to addr %s, endp %s", request.address->text().c_str(),
           module.owner.text().c_str());
  }
  return &place.get<NetworkAddress>().address;
}

/// Nothing may follow a part of a message. But the peer's last words may lie in the socket, and its end with
/// them: they are read as their caller takes them.
void stop_sending(Work& work, const Module& module, NetworkEnd& end) {
  endpoint_of(module).set(Endpoint::kSendsFail);
  if (!end.line->is_parents()) ::shutdown(end.line->fd(), SHUT_RDWR);  // what has come can still be read
  while (Request* const request = end.writes.front())
    zelkRequestMarkReadyF(work, *request, zelkretConnectionLost);
}

void write(Work& work, Module& module, NetworkEnd& end) {
  while (Request* const request = end.writes.front()) {
    if (request->type == RequestType::connect) {
      const int error = end.line->finish_connect();
      if (error == EINPROGRESS) return;
      if (error) {
        fail(work, *request, error, "connect");
      } else {
        zelkRequestMarkReadyF(work, *request, zelkretSuccess);
      }
      continue;
    }
    if (!std::exchange(request->is_started, true)) note_packet(work, *request);
    const std::string_view headers = request->headers();
    const iovec bytes[] = {
        {const_cast<char*>(headers.data()), headers.size()},
        {const_cast<char*>(request->data) + request->moved, request->length - request->moved}};
    const Moved moved =
        end.line->send(Pieces(bytes + headers.empty(), bytes + 2), destination(work, module, *request));
    if (moved.error && moved.error != EAGAIN) {
      fail(work, *request, moved.error, "send");
      if (has_connections(module)) stop_sending(work, module, end);
      continue;
    }
    const uint32_t of_headers = std::min(uint32_t(moved.bytes), request->header_size);
    request->header_size -= of_headers;
    request->moved += uint32_t(moved.bytes) - of_headers;
    const bool is_sent = request->header_size == 0 && request->moved == request->length;
    if (is_sent) zelkRequestMarkReadyF(work, *request, zelkretSuccess);
    trace_attempt(work, *request, "send", moved);
    if (!is_sent) return set_unsent(module, end, true, request->awaited);
  }
  set_unsent(module, end, false);
}

/// What is left is reported again.
void accept(Work& work, Module& module, NetworkEnd& end) {
  const bool was_paused = std::exchange(end.is_paused, false);
  for (int i = 0; i < kMostAcceptedAtOnce && !end.reads.is_empty(); ++i) {
    Request* const request = end.reads.front();
    std::unique_ptr<Line> line;
    std::optional<Guest> guest;
    Stranger peer;
    const Outcome outcome = attempt([&] {
      line = end.line->accept();
      if (!line) return;
      peer = Stranger::at(line->fd());
      guest = Guest::admit(peer);
    });
    if (outcome.code) {  // nobody would hear of a failed accept, and the next one would fail, too
      if (!was_paused) trace_failure(work, *request, outcome.error, "accept");
      return pause(module, end);
    }
    if (!line) break;
    if (!guest) continue;  // that account holds too many already
    ZELK_TRACE(work, kFieldNetwork, 4, "[network]  accept started with sret %s, req %s",
               transport_code_text(0).c_str(), request_text(*request).c_str());
    const Outcome made = attempt([&] {
      const auto accepted = Endpoint::duplicate(work, endpoint_of(module), Site::here());
      auto& accepted_end = accepted->matching(work, module).get<NetworkEnd>();
      accepted_end.guest = std::move(*guest);
      accepted_end.line = std::move(line);
      accepted->stranger = peer;
      accepted->enter(work);
      zelkAcceptLinkStart(work, module, *request, accepted);
    });
    if (!made.code) {
      endpoint_of(module).settle(work);  // while this peer proves itself, the next one may come
      continue;
    }
    ZELK_TRACE_CODE(work, kFieldGeneral, 2, made.code, "failed to trigger linked accept for req %s",
                    request_text(*request).c_str());
    zelkRequestMarkReadyF(work, *request, made.code, made.error);
  }
}

/// The connection is there.
void establish(Work& work, Module& module) {
  Endpoint& endpoint = endpoint_of(module);
  auto& end = module.get<NetworkEnd>();
  end.flags |= NetworkEnd::kConnected | NetworkEnd::kBound;
  set_address(work, module, *endpoint.local_address, end.line->local_address());
  set_address(work, module, *endpoint.remote_address, end.line->peer_address());
  end.peer = name_of(module, end.line->sender());
  endpoint.set(Endpoint::kMayReceive);
  zelkEndpointSetupReceive(work, endpoint);
}

/// Says what has ended, and shows a transfer whole to who wants that.
void trace_completed(Work& work, const Request& request) {
  const bool is_send = request.type == RequestType::send;
  if (is_send || request.type == RequestType::receive) {
    ZELK_TRACE(work, kFieldNetwork, 4, "[network]  Completed %s req %s", is_send ? "send" : "receive",
               request_text(request).c_str());
    dump_for_topic(work, is_send ? kTransportSends : kTransportReceives, request);
  } else if (request.code == zelkretSuccess) {
    const char* const name = request.type == RequestType::connect  ? "connect"
                             : request.type == RequestType::accept ? "Accept"
                                                                   : "AcceptLink";
    ZELK_TRACE(work, kFieldNetwork, 4, "[network]  Completed %s for endp %s", name,
               request.endpoint.text().c_str());
  }
}

/// `has_address`: a datagram needs no connection.
void check_connection(Work& work, Module& module, const char* operation, bool has_address) {
  begin_in_process(work, module);
  const auto& end = module.get<NetworkEnd>();
  if (end.flags & NetworkEnd::kDisconnected) {
    refuse(work, zelkretConnectionLost, "connection no longer valid on endp %s", module.owner.text().c_str());
  }
  if (end.flags & NetworkEnd::kConnected) return;
  if (has_connections(module) || !(end.flags & NetworkEnd::kBound)) {
    refuse(work, zelkretConnectionInvalid, "cannot perform %s on unconnected endp %s", operation,
           module.owner.text().c_str());
  }
  if (!has_address) {
    refuse(work, zelkretConnectionInvalid, "must provide addr to %s on unconnected endp %s", operation,
           module.owner.text().c_str());
  }
}

}  // namespace

void zelkmodNetworkConnect(Work& work, Module& module, Request& request) {
  begin_in_process(work, module);
  auto& end = module.get<NetworkEnd>();
  if (!end.line) refuse(work, zelkretConnectionLost, "no socket for endp %s", module.owner.text().c_str());
  enqueue(work, module, request, "connect");
  const int error = end.line->connect(request.address->matching(work, module).get<NetworkAddress>().address);
  if (!error || error == EINPROGRESS) {
    ZELK_TRACE(work, kFieldNetwork, 4, "[network]  connect started with sret %s, addr %s, req %s",
               transport_code_text(szelkret_of(error)).c_str(), request.address->text().c_str(),
               request_text(request).c_str());
  }
  if (error == EINPROGRESS) {
    end.writes.push_back(request);
    watch(module, end);
  } else if (error) {
    fail(work, request, error, "connect");
  } else {
    zelkRequestMarkReadyF(work, request, zelkretSuccess);
  }
}

void zelkmodNetworkAccept(Work& work, Module& module, Request& request) {
  begin_in_process(work, module);
  auto& end = module.get<NetworkEnd>();
  if (end.flags & NetworkEnd::kDisconnected) {
    refuse(work, zelkretConnectionLost, "connection no longer valid on endp %s", module.owner.text().c_str());
  }
  if (!(end.flags & NetworkEnd::kBound))
    refuse(work, zelkretFail, "endpoint has not been bound endp %s", module.owner.text().c_str());
  enqueue(work, module, request, "accept");
  end.line->take_over();
  end.reads.push_back(request);
  watch_or_pause(module, end);
}

void zelkmodNetworkSend(Work& work, Module& module, Request& request) {
  check_connection(work, module, "send", request.address != nullptr);
  destination(work, module, request);  // refused here when the address is none of a network
  if (endpoint_of(module).is(Endpoint::kSendsFail))
    refuse(work, zelkretConnectionLost, "a send has failed already on endp %s", module.owner.text().c_str());
  auto& end = module.get<NetworkEnd>();
  enqueue(work, module, request, "send");
  const bool is_first = end.writes.is_empty();
  end.writes.push_back(request);
  if (!is_first) return;
  write(work, module, end);
  watch(module, end);
}

/// Tells no failure: the connection stays broken, and the request that comes next finds that.
uint32_t zelkmodNetworkSendNow(const Work& work, const Module& module, const char* data, uint32_t size) {
  const auto& end = module.get<NetworkEnd>();
  const bool is_free = end.flags & NetworkEnd::kConnected && !(end.flags & NetworkEnd::kDisconnected) &&
                       !endpoint_of(module).is(Endpoint::kSendsFail) && end.writes.is_empty() &&
                       end.process == fork_depth();
  if (!is_free || !has_connections(module) || size == 0 || is_traced(work, kTransportSends)) return 0;
  const iovec bytes{const_cast<char*>(data), size};
  return uint32_t(end.line->send({&bytes, 1}, nullptr).bytes);
}

void zelkmodNetworkRecv(Work& work, Module& module, Request& request) {
  check_connection(work, module, "recv", true);
  auto& end = module.get<NetworkEnd>();
  enqueue(work, module, request, "recv");
  end.reads.push_back(request);
  watch_or_pause(module, end);
}

bool zelkmodNetworkSetReader(const Work& work, const Module& module, Reader* reader) {
  auto& end = module.get<NetworkEnd>();
  const bool is_free = !end.reader && !end.reads.is_empty() && has_connections(module);
  if (reader && (!is_free || is_traced(work, kTransportReceives))) return false;
  end.reader = reader;
  return true;
}

void zelkmodNetworkProcessEndpoint(Work& work, Module& module, bool is_readable, bool is_writable) {
  ZELK_TRACE(work, kFieldNetwork, 4, "[network]  started endp %p, mctx %p, status %s, flags 0x%x",
             static_cast<const void*>(&module.owner), static_cast<const void*>(&module),
             transport_code_text(0).c_str(), uint32_t(is_readable) | uint32_t(is_writable) << 1);
  begin_in_process(work, module);
  auto& end = module.get<NetworkEnd>();
  if (!end.line || end.line->fd() < 0 || end.flags & NetworkEnd::kDisconnected) return;
  if (end.line->is_in_line()) {
    write(work, module, end);
    return watch_or_pause(module, end);
  }
  const bool nobody_cares = (is_readable && end.reads.is_empty()) || (is_writable && end.writes.is_empty());
  if (is_writable) write(work, module, end);
  if (is_readable && has_connections(module) && end.flags & NetworkEnd::kListening) {
    accept(work, module, end);
  } else if (is_readable) {
    read(work, module, end);
  }
  nobody_cares ? watch_less(module, end) : watch_or_pause(module, end);
}

void zelkmodNetworkCompleteRequest(Work& work, Module& module, Request& request) {
  ZELK_TRACE(work, kFieldNetwork, 4, "[network]  started for req %s", request_text(request).c_str());
  const bool is_new = request.type == RequestType::connect || request.type == RequestType::accept_link;
  if (is_new && request.code == zelkretSuccess) establish(work, module);
  if (request.type == RequestType::receive && !request.has_failed()) {
    request.packet.start(work, request.moved);
    const std::string_view received = request.bytes_there();
    request.packet.add_os_bytes(work, received.data(), received.size());
  }
  trace_completed(work, request);
  zelkobj_completeRequest(work, module, request);
}

}  // namespace qvx::zelk

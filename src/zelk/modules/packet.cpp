#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>

#include "platform/random.h"
#include "platform/text.h"
#include "platform/wire.h"
#include "qvx/clsc.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/attempt.h"
#include "zelk/engine/dump.h"
#include "zelk/engine/endpoint.h"
#include "zelk/modules/rows.h"

// Makes messages of a byte stream. Each has a header of ours in front; or it is a clsc message, that
// is one of the message layer, which begins with its length.
//
// The endpoint's receives wait here, each for one message. Only while one of them waits does a receive of the
// module's own stand at the transport, which is what slows down a peer that sends faster than its messages
// are taken. Bytes go straight to their message's memory; what comes behind it is copied once.

namespace qvx::zelk {
namespace {

constexpr std::string_view kMagic = "zelkPKHD";
constexpr uint32_t kMostLength = 0x80000000;  ///< of a message with its header: less than that

/// Behind a message of at least this size only the next header is read, so that the next message is not
/// copied.
constexpr uint32_t kLarge = 4096;

/// What stands before each message of ours on the wire.
struct zelkmodPacketHeader {
  static constexpr uint32_t kSize = 24;

  uint32_t length;  ///< with this header
  uint32_t uid, sequence, process;
};

struct zelkmodPacketEndp final : ModuleData {
  RequestQueue waiting;     ///< receives; the first one gets the next message
  Request* own = nullptr;   ///< the module's own receive
  bool is_reading = false;  ///< it is at the transport
  std::string_view unread;  ///< in its buffer: what nobody has asked for yet

  // The message that is being read
  std::array<char, sizeof(clscmsghdr)> header{};
  uint32_t header_filled = 0;
  bool is_begun = false;  ///< its header is whole and sound
  uint32_t length = 0;    ///< of what its receive gets

  const uint32_t process = uint32_t(::getpid());
  uint32_t uid = random_number<uint32_t>(), sequence = 1;
  uint32_t peer_uid = 0, peer_sequence = 0, peer_process = 0;
  bool has_sent = false, has_received = false;
};

/// Whole clsc messages are handed on with their headers.
bool keeps_headers(const Module& module) { return endpoint_of(module).is(Endpoint::kClscCompatible); }

uint32_t header_size(const Module& module) {
  return keeps_headers(module) ? uint32_t(sizeof(clscmsghdr)) : zelkmodPacketHeader::kSize;
}

/// Whether the bytes of one read go on in the next one.
bool is_stream(const Module& module) { return endpoint_of(module).is(Endpoint::kFailureDisconnects); }

// Receiving -------------------------------------------------------------------------------------------------

std::string_view take(std::string_view& bytes, size_t most) {
  const std::string_view taken = bytes.substr(0, most);
  bytes.remove_prefix(taken.size());
  return taken;
}

/// Reads our header. A clsc header has the same four numbers.
zelkmodPacketHeader read_header(Work& work, const Module& module) {
  auto& end = module.get<zelkmodPacketEndp>();
  zelkmodPacketHeader header;
  if (keeps_headers(module)) {
    WireReader reader(end.header.data(), end.header.size());
    header.length = reader.number<uint32_t>();
    reader.skip(8);
    header.sequence = reader.number<uint32_t>();
    reader.skip(8);
    header.uid = reader.number<uint32_t>();
    header.process = reader.number<uint32_t>();
  } else {
    WireReader reader(end.header.data(), zelkmodPacketHeader::kSize);
    if (reader.bytes(kMagic.size()) != kMagic) {
      refuse(work, zelkretProtocolFailed, "invalid message magic hdr magic %s != packet magic %s",
             magic_text(end.header.data()).c_str(), magic_text(kMagic.data()).c_str());
    }
    header.length = reader.number<uint32_t>();
    header.uid = reader.number<uint32_t>();
    header.sequence = reader.number<uint32_t>();
    header.process = reader.number<uint32_t>();
  }
  const uint32_t longest = endpoint_of(module).longest_message;
  const uint32_t bound = longest ? longest + 1 : kMostLength;
  if (header.length < header_size(module) || header.length >= bound) {
    refuse(work, zelkretProtocolFailed, "invalid message len %u, bounds ( %u : %u )", header.length, 0u,
           bound);
  }
  return header;
}

/// Collects the next header. False when there is more to come.
bool begin_message(Work& work, const Module& module) {
  auto& end = module.get<zelkmodPacketEndp>();
  const uint32_t size = header_size(module);
  const std::string_view part = take(end.unread, size - end.header_filled);
  part.copy(end.header.data() + end.header_filled, part.size());
  end.header_filled += uint32_t(part.size());
  if (end.header_filled < size) return false;

  const zelkmodPacketHeader header = read_header(work, module);
  if (!std::exchange(end.has_received, true)) {  // later clsc messages have other things there
    end.peer_uid = header.uid;
    endpoint_of(module).peer_process = end.peer_process = header.process;
  }
  end.peer_sequence = header.sequence;
  end.length = keeps_headers(module) ? header.length : header.length - size;
  end.is_begun = true;
  return true;
}

void end_message(zelkmodPacketEndp& end) {
  end.is_begun = false;
  end.header_filled = 0;
}

/// The memory for the message that has begun: its caller's, when that is large enough.
char* memory_for(const Work& work, const Module& module, Request& message) {
  auto& end = module.get<zelkmodPacketEndp>();
  if (message.lent && message.length < end.length) {
    message.lent = nullptr;
    message.endpoint.stop_awaiting(message);
  }
  if (!message.lent && !message.buffer) {
    try {
      message.buffer = Buffer(end.length, message.endpoint.settings.taken_off);
    } catch (const std::bad_alloc&) {
      ZELK_TRACE(work, kFieldPacket, 2, "failed to allocate recv buffer for endp %s",
                 message.endpoint.text().c_str());
      throw;
    }
  }
  if (message.moved == 0 && keeps_headers(module)) {
    std::memcpy(message.bytes(), end.header.data(), end.header.size());
    message.moved = uint32_t(end.header.size());
  }
  return message.bytes();
}

/// Hands out the messages that are there, as long as somebody waits for one.
void zelkmodPacketConsumeRecv(Work& work, const Module& module) {
  auto& end = module.get<zelkmodPacketEndp>();
  while (Request* const message = end.waiting.front()) {
    if (!end.is_begun && !begin_message(work, module)) break;
    const uint32_t there = std::max(message->moved, keeps_headers(module) ? header_size(module) : 0);
    const bool is_whole = there + end.unread.size() >= end.length;
    if (!is_whole && (end.unread.empty() || !is_stream(module))) break;  // a datagram's rest never comes
    char* const memory = memory_for(work, module, *message);
    const std::string_view part = take(end.unread, end.length - message->moved);
    part.copy(memory + message->moved, part.size());
    message->moved += uint32_t(part.size());
    if (message->moved < end.length) {
      ZELK_TRACE(work, kFieldPacket, 4, "[packet]  Saving partial msg len %u, req %s", end.length,
                 request_text(*message).c_str());
      break;
    }
    if (PacketInfo::is_traced(work)) message->packet = end.own->packet;
    message->packet.sequence = int32_t(end.peer_sequence);
    put(message->name, sizeof message->name, end.own->name);
    end_message(end);
    zelkRequestMarkReadyF(work, *message, zelkretSuccess);
    ZELK_TRACE(work, kFieldPacket, 4, "[packet]  Completed receive req %s, parent req %s",
               request_text(*message).c_str(), request_text(*end.own).c_str());
    if (endpoint_of(module).longest_message) break;  // it may be another one when this message has been seen
  }
  if (end.unread.empty() && end.own) end.own->buffer = Buffer();
}

/// A datagram holds whole messages. What is wrong or missing in it is dropped, and nothing goes on in the
/// next.
void consume_datagram(Work& work, const Module& module) {
  auto& end = module.get<zelkmodPacketEndp>();
  attempt([&] { zelkmodPacketConsumeRecv(work, module); });
  if (end.waiting.is_empty()) return;
  end_message(end);
  end.unread = {};
}

/// Hands out what the last read has left, then reads on for those who still wait.
void go_on(Work& work, Module& module) {
  auto& end = module.get<zelkmodPacketEndp>();
  if (end.is_reading) return;
  is_stream(module) ? zelkmodPacketConsumeRecv(work, module) : consume_datagram(work, module);
  if (end.waiting.is_empty() || !end.unread.empty()) return;
  if (!end.own) end.own = &endpoint_of(module).add_request(RequestType::receive, &module);
  pass_down<&Operations::recv>(work, module, *end.own);
  end.is_reading = true;
}

/// Nobody can find the next message any more.
void fail_all(Work& work, const Module& module, const Outcome& outcome) {
  auto& end = module.get<zelkmodPacketEndp>();
  end_message(end);
  end.unread = {};
  if (end.own) end.own->buffer = Buffer();
  while (Request* const request = end.waiting.front())
    zelkRequestMarkReadyF(work, *request, outcome.code, outcome.error);
}

void zelkmodPacketRecv(Work& work, Module& module, Request& request) {
  zelkRequestMarkPendingF(work, module, request);
  request.moved = 0;  // another packet module above uses its receive again
  module.get<zelkmodPacketEndp>().waiting.push_back(request);
  try {
    go_on(work, module);
  } catch (const Failure& failure) {
    fail_all(work, module, {failure.code, failure.error});
  }
}

/// Called before each read, since callers lend and take back their buffers meanwhile.
void zelkmodPacketMakeRoom(Work& work, Module& module, Request& own) {
  auto& end = module.get<zelkmodPacketEndp>();
  own.lent = nullptr;
  Request* const message = end.waiting.front();
  if (!message || !end.is_begun) return;
  char* const memory = memory_for(work, module, *message);
  own.lent = memory + message->moved;
  own.length = end.length - message->moved;
  own.behind = end.length >= kLarge ? header_size(module) : endpoint_of(module).settings.buffer_size;
}

/// The module's own receive has read something, or the connection is over.
void zelkmodPacketCompleteRecv(Work& work, Module& module, Request& own) {
  auto& end = module.get<zelkmodPacketEndp>();
  end.is_reading = false;
  Request* const message = end.waiting.front();
  Outcome outcome;
  if (!own.has_failed()) {
    const uint32_t in_place = own.lent ? std::min(own.moved, own.length) : 0;
    if (in_place > 0 && message) message->moved += in_place;  // it may have ended with the connection
    end.unread = std::string_view(own.buffer.data(), own.buffer.size()).substr(0, own.moved - in_place);
  } else if (message && !is_stream(module)) {
    zelkRequestMarkReadyF(work, *message, own.code, own.error);
  } else {
    outcome = {own.code, own.error};
  }
  if (!outcome.code) outcome = attempt([&] { go_on(work, module); });
  if (!outcome.code) return;
  fail_all(work, module, outcome);
  end.own = nullptr;
  own.code = outcome.code;
  own.error = outcome.error;
  zelkRequestMarkDoneF(work, own);
}

/// A transport that keeps messages apart hands them up unasked, each with its header, which is taken off.
/// False when it's none of our messages.
bool unwrap(Work& work, const Module& module, Request& request) {
  auto& end = module.get<zelkmodPacketEndp>();
  end.unread = {request.buffer.data(), request.moved};
  bool is_begun = false;
  attempt([&] { is_begun = begin_message(work, module); });
  const std::string_view rest = std::exchange(end.unread, {});
  end_message(end);
  const uint32_t kept = keeps_headers(module) ? header_size(module) : 0;
  if (!is_begun || rest.size() + kept != end.length) return false;
  if (kept > 0) return true;
  Buffer message(end.length, request.endpoint.settings.taken_off);
  rest.copy(message.data(), rest.size());
  request.buffer = std::move(message);
  request.moved = end.length;
  return true;
}

/// A message that has begun moves into the caller's buffer, unless most of it is there already, and out again
/// when the caller gives up.
void zelkmodPacketLend(Work& work, Module& module, Request& request, char* buffer, uint32_t size) {
  auto& end = module.get<zelkmodPacketEndp>();
  const uint32_t there = &request == end.waiting.front() ? request.moved : 0;
  if (buffer) {
    if (there > 0 && (size < end.length || there > end.length / 2)) return;
    std::copy_n(request.buffer.data(), there, buffer);
    request.buffer = Buffer();
  } else if (there > 0) {
    const Outcome outcome =
        attempt([&] { request.buffer = Buffer(end.length, request.endpoint.settings.taken_off); });
    if (outcome.code) return fail_all(work, module, outcome);
    std::copy_n(request.lent, there, request.buffer.data());
  }
  request.lent = buffer;
  request.length = size;
}

// Sending ---------------------------------------------------------------------------------------------------

void zelkmodPacketSendInternal(Work& work, Module& module, Request& request) {
  auto& end = module.get<zelkmodPacketEndp>();
  const uint64_t length = uint64_t(request.length) + request.header_size + zelkmodPacketHeader::kSize;
  if (length >= kMostLength) {
    refuse(work, zelkretProtocolFailed, "message too large endp %s, msgLen %u",
           request.endpoint.text().c_str(), request.length);
  }
  if (request.packet.sequence == -1) request.packet.sequence = int32_t(end.sequence);
  WireWriter header;
  header.bytes(kMagic)
      .number<uint32_t>(uint32_t(length))
      .number<uint32_t>(end.uid)
      .number<uint32_t>(end.sequence++)
      .number<uint32_t>(end.process);
  request.add_header(header.bytes());
  end.has_sent = true;
  pass_down<&Operations::send>(work, module, request);
}

/// What the caller sends must be a whole clsc message. The first one gets our process id.
void zelkmodPacketSendCLSC(Work& work, Module& module, Request& request) {
  if (!keeps_headers(module)) return zelkmodPacketSendInternal(work, module, request);
  auto& end = module.get<zelkmodPacketEndp>();
  if (request.length < sizeof(clscmsghdr)) {
    refuse(work, zelkretProtocolFailed, "send buffer too small endp %s, msgLen %u, msghLen %u",
           request.endpoint.text().c_str(), request.length, uint32_t(sizeof(clscmsghdr)));
  }
  clscmsghdr header;
  std::memcpy(&header, request.data, sizeof header);
  if (header.length != request.length) {
    refuse(work, zelkretProtocolFailed, "send buffer len %u does not match msghLen %u", request.length,
           header.length);
  }
  if (!end.has_sent) {
    end.uid = header.stamp;
    std::memcpy(const_cast<char*>(request.data) + offsetof(clscmsghdr, reserved3), &end.process,
                sizeof end.process);
  }
  pass_down<&Operations::send>(work, module, request);
  end.has_sent = true;
}

// -----------------------------------------------------------------------------------------------------------

void zelkmodPacketCompleteRequest(Work& work, Module& module, Request& request) {
  ZELK_TRACE(work, kFieldPacket, 4, "[packet]  started for req %s", request_text(request).c_str());
  if (request.top == &module) return zelkmodPacketCompleteRecv(work, module, request);
  const bool is_unasked = request.type == RequestType::receive && request.holder != &module;
  if (is_unasked && !request.has_failed() && !unwrap(work, module, request)) {
    // Without a connection anybody can send here, so what is wrong is only dropped.
    if (!request.endpoint.is(Endpoint::kMayReceive)) return request.endpoint.retire_request(work, request);
    refuse(work, zelkretProtocolFailed, "invalid message req %s", request_text(request).c_str());
  }
  if (request.type == RequestType::send) {
    if (request.has_failed()) request.moved = 0;
    ZELK_TRACE(work, kFieldPacket, 4, "[packet]  Completed send req %s", request_text(request).c_str());
  }
  zelkobj_completeRequest(work, module, request);
}

void zelkmodPacketDisconnect(Work& work, Module& module) {
  fail_all(work, module, {endpoint_of(module).lost_code()});
  pass_down<&Operations::disconnect>(work, module);
}

void zelkmodPacketDump(Work& work, Module& module, uint32_t flags) {
  const auto& end = module.get<zelkmodPacketEndp>();
  const Request* const message = end.is_begun ? end.waiting.front() : nullptr;
  dump_line(work, "partLen   : %u", end.header_filled);
  dump_line(work, "partHdr   : %p", static_cast<const void*>(end.header.data()));
  dump_line(work, "uid       : 0x%08x", end.uid);
  dump_line(work, "uidPeer   : 0x%08x", end.peer_uid);
  dump_line(work, "seqNo     : %u", end.sequence);
  dump_line(work, "seqNoPeer : %u", end.peer_sequence);
  dump_line(work, "pidPeer   : %u", end.peer_process);
  dump_line(work, "req       : %s", message ? request_text(*message).c_str() : "null");
  dump_line(work, "flags     : 0x%08x", end.has_sent ? 1u : 0u);
  zelkobj_dump(work, module.below, flags);
}

constexpr Operations kOperations = {
    .disconnect = {zelkmodPacketDisconnect},
    .send = {zelkmodPacketSendCLSC},
    .recv = {zelkmodPacketRecv},
    .complete_request = {zelkmodPacketCompleteRequest},
    .dump = {zelkmodPacketDump},
    .lend = zelkmodPacketLend,
    .make_room = zelkmodPacketMakeRoom,
};

constexpr ModuleRow kRows[] = {
    {"packet", "packet", ModuleType::endpoint, kOperations, {}, make_data<zelkmodPacketEndp>, keep_name}};

}  // namespace

std::span<const ModuleRow> packet_rows() { return kRows; }

}  // namespace qvx::zelk

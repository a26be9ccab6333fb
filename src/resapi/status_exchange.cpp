#include "resapi/status_exchange.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "qvx/clsu_debug.h"

using namespace qvx;

static_assert(sizeof(vorel_qstatmsg) == 56, "goes over the wire");
static_assert(sizeof(vorel_qstatconctx) == 384, "daemons allocate it with the size of vorel_qstat_qsize()");

namespace {

constexpr uint32_t kRefused = 1;
constexpr uint32_t kOnlyAHeader = 2;
constexpr uint8_t kVersion[4] = {10, 1, 1, 0};

uint32_t receive(clsccon* connection, void* out, uint32_t size) {
  for (;;) {
    const uint32_t status = clscreceive(connection, out, size, 0, 0, CLSC_RECEIVE_BLOCK);
    if (status != CLSC_NO_MESSAGE) return status;
  }
}

/// Looks at the next message without taking it, unless it is only a header.
uint32_t receive_header(vorel_qstatconctx* exchange, vorel_qstatmsg* header, uint32_t type) {
  vorel_qstatctx* const query = exchange->query;
  *header = {};
  const uint32_t status = receive(exchange->connection, header, sizeof *header);
  if (status != CLSC_DONE && status != CLSC_TOO_LONG) {
    vorel_qstat_eprintf(query, "vorel_qstat_getfmsg: clsc err %d on fixed read\n", int(status));
    return status;
  }
  if (std::memcmp(header->frame.version, kVersion, sizeof kVersion) != 0) {
    vorel_qstat_eprintf(query, "vorel_qstat_getfmsg: unsupported version in request\n");
    return kRefused;
  }
  if (header->frame.type != type) {
    vorel_qstat_eprintf(query, "vorel_qstat_getfmsg: unexpected msg type %x\n", unsigned(header->frame.type));
    return kRefused;
  }
  return header->frame.length == uint64_t(header->variable_length) + sizeof *header ? 0 : kRefused;
}

}  // namespace

namespace qvx {

bool append(vorel_qstatconctx* exchange, std::string_view bytes) {
  constexpr uint64_t kLeastRoom = 16384;
  if (exchange->used + bytes.size() > exchange->capacity) {
    const uint64_t capacity = std::max({exchange->used + bytes.size(), exchange->capacity * 2, kLeastRoom});
    void* const larger = std::realloc(exchange->message, capacity);
    if (!larger) return false;
    exchange->message = static_cast<char*>(larger);
    exchange->capacity = capacity;
  }
  std::memcpy(exchange->message + exchange->used, bytes.data(), bytes.size());
  exchange->used += bytes.size();
  return true;
}

bool build_request(vorel_qstatconctx* exchange, uint32_t count, const char* const* arguments) {
  vorel_qstatmsg header = {};
  if (!append(exchange, {reinterpret_cast<const char*>(&header), sizeof header}) ||
      !append(exchange, {reinterpret_cast<const char*>(&count), sizeof count})) {
    return false;
  }
  for (uint32_t i = 0; i < count; ++i) {
    if (!append(exchange, {arguments[i], std::strlen(arguments[i]) + 1})) return false;
  }
  header.frame.length = uint32_t(exchange->used);
  header.frame.type = VOREL_QSTAT_REQUEST;
  std::memcpy(header.frame.version, kVersion, sizeof kVersion);
  header.variable_length = uint32_t(exchange->used - sizeof header);
  std::memcpy(exchange->message, &header, sizeof header);
  return true;
}

}  // namespace qvx

uint32_t vorel_qstat_getmsg(vorel_qstatconctx* exchange, vorel_qstatmsg* header, uint32_t type,
                            uint32_t limit, void** message) {
  vorel_qstatctx* const query = exchange->query;
  if (!query->output) query->output = vorel_qstat_defout;
  *message = nullptr;
  if (const uint32_t result = receive_header(exchange, header, type); result != 0) return result;
  if (limit != 0 && header->variable_length > limit) {
    vorel_qstat_eprintf(query, "vorel_qstat_getmsg: absurd msg size %d ignored\n",
                        int(header->variable_length));
    return kRefused;
  }
  if (header->variable_length == 0) return kOnlyAHeader;
  const uint32_t length = header->frame.length;
  *message = std::malloc(length);
  if (!*message) {
    vorel_qstat_eprintf(query, "vorel_qstat_getvmsg: error allocating %d bytes\n",
                        int(header->variable_length));
    return kRefused;
  }
  const uint32_t status = receive(exchange->connection, *message, length);
  if (status != CLSC_DONE) {
    vorel_qstat_eprintf(query, "vorel_qstat_getvmsg: clsc err %d on var read %d\n", int(status), int(length));
  }
  return status;
}

uint8_t vorel_qstat_addToMsg(void* exchange, uint32_t error, const char* text, uint32_t length) {
  if (error) {
    std::fputs(text, stderr);
    return 0;
  }
  auto* const reply = static_cast<vorel_qstatconctx*>(exchange);
  if (!append(reply, {text, length})) reply->is_cut = 1;
  return reply->is_cut != 0;
}

uint32_t vorel_qstat_sendreq(vorel_qstatconctx* exchange) {
  // A part of the answer is no success.
  if (std::exchange(exchange->is_cut, 0) && exchange->message) {
    uint32_t& status = reinterpret_cast<vorel_qstatmsg*>(exchange->message)->status;
    if (status == 0) status = kRefused;
  }
  const uint32_t status = clscsend(exchange->connection, exchange->message, uint32_t(exchange->used));
  if (status != CLSC_DONE) {
    vorel_qstat_eprintf(exchange->query, "vorel_qstat_send: send error %d\n", int(status));
  }
  return status;
}

uint32_t vorel_qstat_qsize(uint32_t kind) {
  clsuassertmsg(kind == 0 || kind == 2, "vorel_qstat_qsize: no such kind: %u", kind);
  return kind == 0 ? sizeof(vorel_qstatctx) : sizeof(vorel_qstatconctx);
}

// Messages over connections: an HTTP header and a SOAP document, each sent by itself.

#include "platform/text.h"
#include "profile/daemon/daemon_connection.h"
#include "profile/daemon/http.h"
#include "profile/daemon/message_call.h"
#include "qvx/zelk.h"
#include "xml/writer.h"

namespace qvx::profile {
namespace {

// Carries messages over ZELK endpoints. MessageChannel sends half of a Message as two pieces, the
// header and then the SOAP text, and receives it as the same two pieces, so both sides must keep
// to that split. exchange runs try_once in a loop: a new connection, the request out, the reply
// read into the same Message. CLSKIVEO_CALL_AGAIN keeps that loop going, and the channel turns
// several passing troubles into it; any other status ends the loop. The exported functions at the
// end look up handles and run this work under traced.
constexpr size_t kLongestSent = 0x100000, kLongestReceived = 0x40000 - 1;
constexpr size_t kLongestHeader = 10'240;
constexpr uint32_t kPause = 2000;  // milliseconds

const char* half_name(uint32_t half) { return half == CLSKIVEOM_REQUEST ? "request" : "reply"; }

uint32_t attempts(const Context& context) {
  // exchange pauses between tries but not after the last, so with kPause at 2000 ms these counts
  // allow about 4, 138 and 998 seconds of pauses. The daemon test comes first, so the flag makes
  // no difference there.
  return context.is_daemon ? 3 : context.flags & CLSKIVEO_STDERR ? 70 : 500;
}

DaemonConnection connect_for(const Message& message, const char* url, const std::shared_ptr<Profile>& profile,
                             Deadline deadline) try {
  return DaemonConnection(message.context(), url, profile, CLSKIVEOM_ALTERNATES | CLSKIVEOM_BY_PROFILE,
                          deadline);
} catch (const Failure& failure) {
  // find gives null for a missing request, where document would throw and put another failure in
  // the place of this one.
  KIVEO_TRACE_RESULT(message.context(), 0, failure.status,
                     "Failed to connect to call url \"%s\", msg=%p dom=%p", url,
                     static_cast<const void*>(&message), static_cast<void*>(message.find(CLSKIVEOM_REQUEST)));
  throw;
}

/// What the status of a reply means; CLSKIVEO_OK when its content is to be read.
uint32_t status_of_http(const HttpHeader& header) {
  // 400 and 501 are tested before the length because http_failure writes no Content-Length: a bare
  // 501 has length 0 and would otherwise be tried again. A 500 with content gives CLSKIVEO_ERR,
  // while a 200 without a length gives CLSKIVEO_CALL_AGAIN.
  if (header.status == 400) return CLSKIVEO_XML_NWF;
  if (header.status == 501) return CLSKIVEO_UNSUPPORTED;
  if (header.status == 503 || header.length == 0) return CLSKIVEO_CALL_AGAIN;
  return header.status == 200 ? CLSKIVEO_OK : CLSKIVEO_ERR;
}

}  // namespace

/// Sends a piece whole. After a failure the connection would go on reading the bytes, so it ends.
uint32_t MessageChannel::send(std::string_view bytes, const char* message, bool is_body) {
  uint32_t sent = 0;
  const uint32_t result =
      zelkSendSyncF(ZELK_HERE, endpoint_, 0, bytes.data(), uint32_t(bytes.size()), &sent, 0);
  if (result == zelkretSuccess && sent == bytes.size()) return CLSKIVEO_OK;
  zelkDisconnectF(ZELK_HERE, endpoint_, 0);
  const char* const name = zelkretTranslate(result);
  const void* const place = bytes.data();
  if (is_body) {
    KIVEO_TRACE(context_, 0, "ZELK %s (%u) zelkSendSync(ep,mbod) Msg-%s body mbuf=%p send failed mlen=%u",
                name, result, message, place, sent);
  } else {
    KIVEO_TRACE(context_, 0, "ZELK %s (%u) zelkSendSync(ep,hdr) Msg-%s hbuf=%p send failed hlen=%u", name,
                result, message, place, sent);
  }
  // A short send gets here with zelkretSuccess, so it needs a failure status of its own; there is
  // no ZELK error to translate.
  return result == zelkretSuccess ? uint32_t(CLSKIVEO_COMM_ERR) : status_of_zelk(result);
}

void MessageChannel::send(Message& message, uint32_t half) {
  const bool is_request = half == CLSKIVEOM_REQUEST;
  std::string text;
  write_tree(message.document(half), text);
  if (text.size() > kLongestSent) {
    KIVEO_TRACE_RESULT(context_, 0, CLSKIVEO_TOO_BIG, "failed to serialize %s %p, rqsz=%u - empty msg",
                       half_name(half), static_cast<void*>(&message), unsigned(text.size()));
    // With the text empty, the header announces 0 bytes and nothing is sent after it, so a peer
    // waiting for a reply still gets an answer. A request that is too big stops here, before any
    // byte goes out.
    text.clear();
    if (is_request) throw Failure(CLSKIVEO_TOO_BIG);
    result_of([&] { message.add_failure(CLSKIVEO_TOO_BIG); });  // it may have one already
  }
  const std::string header = (is_request ? http_request : http_reply)(context_.machine, text.size());
  context_.trace_text(__func__, 6, header);
  const uint32_t status = send(header, is_request ? "request hdr" : "reply hdr", false);
  // A header that timed out is worth another try on a new connection. Other failures reach the
  // caller unchanged.
  must(status == CLSKIVEO_COMM_TIMEOUT ? uint32_t(CLSKIVEO_CALL_AGAIN) : status);
  if (text.empty()) return;
  context_.trace_text(__func__, 4, text);
  // Whatever the cause, a failed body asks for another try: the header has gone out already and
  // the failed send has ended this connection.
  if (send(text, half_name(half), true) != CLSKIVEO_OK) throw Failure(CLSKIVEO_CALL_AGAIN);
}

void MessageChannel::send_http_failure(const char* status) {
  const std::string header = http_failure(context_.machine, status);
  context_.trace_text(__func__, 4, header);
  must(send(header, "err-reply", false));
}

MessageChannel::Piece MessageChannel::receive_piece(size_t longest) {
  std::string bytes(longest, '\0');
  void* place = bytes.data();
  uint32_t length = 0;
  char sender[256] = "";
  uint32_t result =
      zelkRecvSyncF(ZELK_HERE, endpoint_, &place, uint32_t(longest), &length, sender, sizeof sender, 0);
  // A success without bytes counts as a lost connection, so receive has one case to test for a
  // peer that connected and said nothing. Failures are returned, not thrown, because receive
  // treats them differently for the header and the body.
  if (result == zelkretSuccess && length == 0) result = zelkretConnectionLost;
  bytes.resize(result == zelkretSuccess ? length : 0);
  return {result, sender, std::move(bytes)};
}

uint32_t MessageChannel::receive(Message& message, uint32_t half) {
  const bool is_request = half == CLSKIVEOM_REQUEST;
  const Piece start = receive_piece(kLongestHeader);
  // This holds for requests only. A connection lost while waiting for a reply goes on to the next
  // test and is thrown as the status of its ZELK result.
  if (is_request && start.result == zelkretConnectionLost) {
    KIVEO_TRACE(context_, 3, "empty header and conn lost, treat as client connect test - ignored");
    throw Failure(CLSKIVEO_CALL_AGAIN);
  }
  if (start.result != zelkretSuccess) {
    KIVEO_TRACE(context_, 0, "ZELK %s (%u) zelkRecvSync(ep,ch,from '%s') hdrbuf=\"\"",
                zelkretTranslate(start.result), start.result, start.sender.c_str());
    throw Failure(status_of_zelk(start.result));
  }
  // A piece that fills the buffer cannot be told from one that was cut off, so the longest header
  // taken is 10239 bytes.
  if (start.bytes.size() == kLongestHeader)
    KIVEO_FAIL(context_, CLSKIVEO_ERR, "RECV Msg-%s HTTP header is too long", half_name(half));
  const HttpHeader header = read_http(context_, start.bytes, is_request);
  if (!is_request) must(status_of_http(header));
  // Only requests can get here without a length, as status_of_http has already thrown for such
  // replies.
  if (header.length == 0) {
    KIVEO_TRACE(context_, 3, "empty header - retry");
    throw Failure(CLSKIVEO_CALL_AGAIN);
  }
  // The length is the peer's word and receive_piece allocates that many bytes at once, so the
  // limit must be tested first. 262143 is still read, 262144 is not.
  if (header.length > kLongestReceived) {
    KIVEO_FAIL(context_, CLSKIVEO_TOO_BIG, "kiveo-message hdr msg len=%u is too big. Message ignored.",
               header.length);
  }
  const Piece body = receive_piece(header.length);
  if (body.result != zelkretSuccess) {
    KIVEO_TRACE(context_, 0, "ZELK %s (%u) zelkRecvSync(ep,msg,'%s') rlen=0", zelkretTranslate(body.result),
                body.result, body.sender.c_str());
    throw Failure(status_of_zelk(body.result));
  }
  // The buffer was exactly as long as announced, so this catches a body that came short, before
  // the parser sees part of a document.
  if (body.bytes.size() != header.length) {
    KIVEO_FAIL(context_, CLSKIVEO_COMM_ERR,
               "ZELK comm error. Reading body of message from '%s', wanted %u got %u", body.sender.c_str(),
               header.length, unsigned(body.bytes.size()));
  }
  return message.read(body.bytes, half);
}

/// One exchange over a connection of its own. A daemon that cannot be reached ends all tries.
static uint32_t try_once(Message& message, const char* url, const std::shared_ptr<Profile>& profile,
                         Deadline deadline) {
  // This stands outside result_of, so a Failure from connecting leaves exchange at once, even with
  // a status that would mean another try. The connection must outlive the channel, which is given
  // just its endpoint.
  const DaemonConnection connection = connect_for(message, url, profile, deadline);
  MessageChannel channel(message.context(), connection.endpoint());
  return result_of([&] {
    channel.send(message, CLSKIVEOM_REQUEST);
    return channel.receive(message, CLSKIVEOM_REPLY);
  });
}

void exchange(Message& message, const char* url, const std::shared_ptr<Profile>& profile, uint32_t limit) {
  const Context& context = message.context();
  const auto after = [](uint32_t time) { return Deadline::after(std::chrono::milliseconds(time)); };
  // A limit of 0 sets no deadline, and then the number of tries alone bounds the loop.
  const Deadline deadline = limit ? after(limit) : Deadline::never();
  const uint32_t most = attempts(context);
  for (uint32_t attempt = 1; attempt <= most; ++attempt) {
    KIVEO_TRACE(context, 3, "Calling \"%s\", try %d of %d...", url, int(attempt), int(most));
    const uint32_t status = try_once(message, url, profile, deadline);
    if (status != CLSKIVEO_CALL_AGAIN) return must(status);
    KIVEO_TRACE(context, 4, "CALL RETRY requested - will retry in %d secs", int(kPause / 1000));
    // Gives up early when the pause would outlast the deadline. If time_source.length leaves the
    // pause at 2000 ms, a limit of 5000 with instant answers allows tries at 0, 2000 and 4000 ms;
    // the next would come at 6000.
    if (deadline < after(time_source.length(kPause))) break;
    // A wait that returns false also ends the loop, and the caller then gets CLSKIVEO_TIMEOUT as
    // well.
    if (attempt < most && !context.wait(kPause)) break;
  }
  KIVEO_FAIL(context, CLSKIVEO_TIMEOUT, "CALL to %s resulted in timeout. KiveoD is busy.", url);
}

}  // namespace qvx::profile

using namespace qvx::profile;

uint32_t clskiveom_sendMsg(clskiveocx* context, uint64_t endpoint, clskiveom* message, uint32_t half) {
  const auto owner = look_up<Context>(context);
  const auto found = look_up<Message>(message);
  return traced(*owner, __func__, [&] { MessageChannel(*owner, endpoint).send(*found, half); });
}

uint32_t clskiveom_receiveMsg(clskiveocx* context, uint64_t endpoint, clskiveom** message, uint32_t half) {
  const auto owner = look_up<Context>(context);
  // With a null *message the reply or request is read into a new message. It is handed out even
  // when the status is a failure, provided that it holds a reply.
  return on_message(context, message, __func__,
                    [&](Message& found) { return MessageChannel(*owner, endpoint).receive(found, half); });
}

uint32_t clskiveom_sendResponseHttpErr(clskiveocx* context, uint64_t endpoint, const char* status) {
  const auto owner = look_up<Context>(context);
  return traced(*owner, __func__, [&] { MessageChannel(*owner, endpoint).send_http_failure(status); });
}

uint32_t clskiveom_exchange(clskiveocx* context, const char* url, clskiveop* profile, clskiveom* message) {
  const auto found = look_up<Message>(message);
  return traced(*look_up<Context>(context), __func__,
                [&] { exchange(*found, url, profile ? look_up<Profile>(profile) : nullptr); });
}

uint32_t clskiveom_connect(clskiveocx* context, const char* url, clskiveop* profile, uint32_t flags,
                           uint64_t* endpoint, uint64_t* address) {
  if (endpoint) *endpoint = 0;
  if (address) *address = 0;
  const auto owner = look_up<Context>(context);
  return traced(*owner, __func__, [&] {
    DaemonConnection connection(*owner, url, profile ? look_up<Profile>(profile) : nullptr, flags);
    // The caller takes over the connection only when it can receive both numbers. Otherwise the
    // connection goes with this block, and the call just tells whether connecting worked.
    if (endpoint && address) connection.release(*endpoint, *address);
  });
}

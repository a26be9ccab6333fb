/*
 * Offers the handshake as C functions whose messages travel through the caller's send and receive
 * callbacks. clsainit makes a context, and clsaauthstart must follow, as it sets the callbacks'
 * argument and the deadline. Each clsaauthmsg then receives one message and takes the handshake a
 * step further, clsaauthset gives the decision about the user, and clsaterm drops the context.
 * clsavalidate and clsaauthorize bundle these steps for callers who wait for the whole.
 */
#include "qvx/clsa.h"

#include <cstring>
#include <memory>
#include <new>
#include <vector>

#include "msg/handshake.h"
#include "platform/handle_table.h"
#include "platform/text.h"

using namespace qvx;

namespace {

/// A handshake whose messages go through a caller's callbacks.
struct Exchange {
  // The handshake's callback captures this object and reads the argument at each call, so the
  // argument can be set later, but the object must not move after it is built.
  Exchange(clsasend send, clsareceive receive)
      : receive(receive), handshake([this, send](std::string& message) {
          return send(argument, message.data(), uint32_t(message.size())) == 0;
        }) {}

  void* argument = nullptr;
  clsareceive receive;
  Handshake handshake;
  std::vector<char> buffer = std::vector<char>(57 + LocalChallenge::kTextSize);
};

HandleTable<clsactx, Exchange>& exchanges() { return HandleTable<clsactx, Exchange>::only(); }

uint32_t time_left(const Handshake& handshake) { return uint32_t(handshake.deadline().poll_timeout()); }

/// One whole message into the buffer, cleared before: what an earlier message left must not complete this
/// one.
uint32_t receive(Exchange& exchange, uint32_t wait, std::string_view& message) {
  std::vector<char>& buffer = exchange.buffer;
  std::fill(buffer.begin(), buffer.end(), '\0');
  Handshake& handshake = exchange.handshake;
  if (exchange.receive(exchange.argument, buffer.data(), uint32_t(buffer.size()), wait) != 0) {
    // The callback says only that it failed; the deadline decides which of the two codes the
    // caller gets.
    return handshake.fail(handshake.deadline().passed() ? clsaretTIMEOUT : clsaretNETFAIL);
  }
  uint32_t length;
  // The message begins with its own length, which counts the whole message: with 100 the view
  // covers the first 100 bytes of the buffer. A length beyond the buffer is refused, as the view
  // would reach past its end.
  std::memcpy(&length, buffer.data(), sizeof length);
  if (length > buffer.size()) return handshake.fail(clsaretPROTERR);
  message = {buffer.data(), length};
  return clsaretSUCC;
}

uint32_t step(Exchange& exchange, slosError* error, char* user, uint32_t user_size, uint32_t wait) {
  std::string_view message;
  if (const uint32_t result = receive(exchange, wait, message); result != clsaretSUCC) return result;
  Handshake& handshake = exchange.handshake;
  // The name is copied out in the one step that makes it known; other steps leave the caller's
  // buffer alone. A name that does not fit fails the handshake even if the step went well.
  const bool knew_user = !handshake.peer_user().empty();
  const uint32_t result = handshake.take(error, message);
  if (!user || knew_user || handshake.peer_user().empty()) return result;
  return put(user, user_size, handshake.peer_user()) ? result : handshake.fail(clsaretBUF2SHORT);
}

}  // namespace

uint32_t clsainit(slosError*, clsactx** context, clsasend send, clsareceive receive) try {
  *context = nullptr;
  if (!send || !receive) return clsaretBADPARM;
  *context = exchanges().add(std::make_shared<Exchange>(send, receive));
  return clsaretSUCC;
} catch (const std::bad_alloc&) {
  return clsaretFAIL;
}

uint32_t clsaauthstart(slosError* error, clsactx* context, void* argument, const char* directory,
                       uint32_t seconds) try {
  const auto exchange = exchanges().find(context);
  if (!exchange) return clsaretBADPARM;
  exchange->argument = argument;
  return exchange->handshake.start(error, directory, Handshake::limit(seconds));
} catch (const std::bad_alloc&) {
  return clsaretFAIL;
}

uint32_t clsaauthmsg(slosError* error, clsactx* context, char* user, uint32_t user_size, uint32_t* verdict,
                     uint32_t wait) try {
  const auto exchange = exchanges().find(context);
  if (!exchange) return clsaretBADPARM;
  const Handshake& handshake = exchange->handshake;
  // Before the start the callbacks have no argument.
  if (handshake.state() == Handshake::State::idle) return clsaretPROTERR;
  // With a wait of 0 after the deadline the callback is not asked again. This also ends the loop
  // of clsavalidate, which passes the time that is left.
  if (wait == 0 && handshake.deadline().passed()) return clsaretTIMEOUT;
  // This is read before the step, which may change the state, so that the verdict is filled in
  // only by the message that was awaited as the result.
  const bool due = handshake.state() == Handshake::State::awaiting_result;
  const uint32_t result = step(*exchange, error, user, user_size, wait);
  if (verdict && due && (result == clsaretAUTH || result == clsaretREJECT)) *verdict = handshake.verdict();
  return result;
} catch (const std::bad_alloc&) {
  return clsaretFAIL;
}

uint32_t clsaauthset(clsactx* context, int32_t authorised) try {
  const auto exchange = exchanges().find(context);
  if (!exchange) return clsaretBADPARM;
  return exchange->handshake.decide(authorised != 0);
} catch (const std::bad_alloc&) {
  return clsaretFAIL;
}

uint32_t clsaauthorize(slosError* error, clsactx* context, uint32_t, int32_t authorised, uint32_t* verdict) {
  if (!exchanges().find(context)) return clsaretBADPARM;
  uint32_t result = clsaauthset(context, authorised);
  if (result == clsaretSUCC) {
    // The peer's answer to the decision has to come within what is left of the time given at the
    // start.
    const uint32_t wait = time_left(exchanges().find(context)->handshake);
    result = clsaauthmsg(error, context, nullptr, 0, verdict, wait);
  }
  // The context goes after success and failure alike, so the caller must not use or end it again.
  clsaterm(error, context);
  return result;
}

uint32_t clsavalidate(slosError* error, clsactx** context, void* argument, clsasend send, clsareceive receive,
                      const char* directory, uint32_t seconds, char* user, uint32_t user_size) try {
  *context = nullptr;
  const bool names_user = user && user_size > 0, no_user = !user && user_size == 0;
  // With a directory of up to 512 characters a name buffer is required; without one the buffer
  // must be null and its size 0. A buffer with size 0 is thus refused in both cases.
  if (directory ? std::strlen(directory) > 512 || !names_user : !no_user) return clsaretBADPARM;
  uint32_t result = clsainit(error, context, send, receive);
  if (result == clsaretSUCC) result = clsaauthstart(error, *context, argument, directory, seconds);
  // If the start fails, the context stays with the caller, who ends it with clsaterm.
  if (result != clsaretSUCC) return result;
  const auto exchange = exchanges().find(*context);
  // clsaretSUCC means that another message is to come. The loop is left with clsaretAUTHORIZE when
  // the user waits for a decision, and that is what the caller gets as success.
  while (result == clsaretSUCC) {
    result = clsaauthmsg(error, *context, user, user_size, nullptr, time_left(exchange->handshake));
  }
  if (result != clsaretAUTHORIZE) return exchange->handshake.fail(result);
  return clsaretSUCC;
} catch (const std::bad_alloc&) {
  return clsaretFAIL;
}

uint32_t clsaterm(slosError*, clsactx* context) {
  // A null context counts as ended already, while one that the table does not hold gives
  // clsaretBADPARM.
  return !context || exchanges().remove(context) ? clsaretSUCC : clsaretBADPARM;
}

const char* clsacode2reason(int32_t code) {
  constexpr const char* kTexts[] = {
      "User is authorized", "Authenticaion protocol timed out", "The protocol version is not supported",
      "The data supplied was incorrect or could not be accessed", "The user is not authorized to connect"};
  // Codes count from 1, so 2 gives the text at index 1, the timeout; 0, 6 and negative codes are
  // unknown.
  return code >= 1 && code <= 5 ? kTexts[code - 1] : "The authorization code is unknown";
}

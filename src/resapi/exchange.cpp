#include "resapi/exchange.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <optional>
#include <stdexcept>
#include <utility>

#include "msg/connect.h"
#include "platform/wire.h"
#include "qvx/clsc_select.h"
#include "resapi/context.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

namespace qvx::resapi {
namespace {

constexpr char kUnit[] = "clsvorelcon";
constexpr size_t kFirstBuffer = 32768;  // holds ordinary messages at once
constexpr uint32_t kOrdinaryMessage = 3;

struct Daemon {
  const char* name;
  const char* key;
  uint32_t port_offset;
};
constexpr Daemon kResourceDaemon = {"VORELD", "VORELD_UI_SOCKET", 3};
constexpr Daemon kLowerDaemon = {"QRUVOD", "QRUVOD_UI_SOCKET", 13};

struct EndBlock {
  void operator()(clscugblm* block) const { clscugblmterm(block); }
};
struct Disconnect {
  void operator()(clsccon* connection) const { clscdisc(connection); }
};
using Block = std::unique_ptr<clscugblm, EndBlock>;
using Connection = std::unique_ptr<clsccon, Disconnect>;

Block make_block(const clsvorel_ctx* context) {
  clscugblm* block = nullptr;
  const uint32_t code = clscugblmini(find(context)->messages, &block, 0);
  if (code != CLSC_DONE) VOREL_TRACE(context, 1, "clsvorelconInvokeCmd clscugblminiret %d", int(code));
  return Block(block);
}

Connection clsvorelconConnect(const clsvorel_ctx* context, clscugblm* block) {
  const Daemon& daemon = find(context)->lower_daemon ? kLowerDaemon : kResourceDaemon;
  char address[256] = "";
  uint32_t code = clsvorel_getconnstr(address, daemon.key, daemon.port_offset);
  if (code != CLSVOREL_OK) {
    VOREL_TRACE(context, 1, "clsvorelconInvokeCmd Could not connect to %s, err=%d", daemon.name, int(code));
    return nullptr;
  }
  clsccon* connection = nullptr;
  code = clscconnect(block, address, nullptr, &connection, nullptr, nullptr, nullptr, 0,
                     uint32_t(longest_busy.count()), CLSC_CON_AUTHENTICATE | kOnlyTrusted);
  if (code != CLSC_DONE) {
    VOREL_TRACE(context, 1, "clsvorelconConnect failed with clsc ret %d", int(code));
    VOREL_TRACE(context, 1, "clsvorelconInvokeCmd Could not connect to %s at [%s]. Err = %d", daemon.name,
                address, CLSVOREL_UNREACHABLE);
  }
  return Connection(connection);
}

uint32_t clsvorelmsgWriteMsg(const clsvorel_ctx* context, clsccon* connection, const Message& message) {
  std::string bytes = encode(message);
  if (find(context)->debug_level != 0) clsvorelmsgDump(context, "Sent", bytes);
  const uint32_t code = clscsend(connection, bytes.data(), uint32_t(bytes.size()));
  if (code != CLSC_DONE) VOREL_TRACE(context, 1, "clsvorelmsgWriteMsg send error=%d", int(code));
  return code;
}

uint32_t receive(clsccon* connection, std::string& buffer) {
  uint32_t code;
  do {
    code = clscreceive(connection, buffer.data(), uint32_t(buffer.size()), 0, 0, CLSC_RECEIVE_BLOCK);
  } while (code == CLSC_NO_MESSAGE);
  return code;
}

/// Waits for the next message. `buffer` is kept from one to the next.
std::optional<Message> clsvorelmsgReadMsg(const clsvorel_ctx* context, clsccon* connection,
                                          std::string& buffer) {
  const auto length = [&] { return WireReader(buffer).number<uint32_t>(); };
  uint32_t code = receive(connection, buffer);
  if (code == CLSC_TOO_LONG) {
    buffer.resize(length());
    code = receive(connection, buffer);
  }
  if (code != CLSC_DONE) {
    VOREL_TRACE(context, 1, "clsvorelmsgReadMsg Recv fail");
    return std::nullopt;
  }
  const std::string_view bytes = std::string_view(buffer).substr(0, length());
  try {
    if (find(context)->debug_level != 0) clsvorelmsgDump(context, "Received", bytes);
    return decode(bytes);
  } catch (const WireError& error) {
    VOREL_TRACE(context, 1, "clsvorelmsgReadMsg %s", error.what());
    return std::nullopt;
  }
}

/// A progress message sets the time limit and the message type for itself and for those after it.
class Progress {
 public:
  Progress(const clsvorel_ctx* context, const Display& display) : context_(context), display_(display) {}

  void show(const Message& order) {
    if (const std::string* wait = order.text("WAIT"); wait && !wait->empty())
      seconds_ = clsvorelStrToInt(*wait);
    if (const std::string* type = order.text("MSGTYPE"); type && !type->empty())
      type_ = clsvorelStrToInt(*type);
    const std::string* const text = order.text("MESSAGE");
    const std::string* const object = order.text("OBJID");
    if (display_.text) {
      if (text) display_.show(*text);
    } else {
      display_.show_progress(object ? object->c_str() : nullptr, text ? text->c_str() : "", uint32_t(type_));
    }
  }

  ExchangeStatus wait_for_next(clscugblm* block) const {
    if (seconds_ <= 0) return ExchangeStatus::done;
    clsvorelDebugMsg(context_, "Waiting for %d seconds\n", int(seconds_));
    const uint32_t limit =
        uint32_t(std::min<uint64_t>(uint64_t(seconds_) * 1000, std::numeric_limits<uint32_t>::max()));
    const uint32_t code = clscselect(block, clsvorelconDummyEvt, limit, 0, CLSC_SELECT_ONE);
    if (code == CLSC_DONE) return ExchangeStatus::done;
    clsvorelDebugMsg(context_, code == CLSC_TIMEOUT ? "Response time exceeded\n" : "Error on connection\n");
    return code == CLSC_TIMEOUT ? ExchangeStatus::timed_out : ExchangeStatus::not_read;
  }

 private:
  static void clsvorelconDummyEvt(clsccon*, uint32_t, clscugblm*, void*) {
    VOREL_TRACE(nullptr, 3, "In clsvorelconDummyEvt");
  }

  const clsvorel_ctx* context_;
  const Display& display_;
  int32_t seconds_ = 0;  // no limit
  int32_t type_ = kOrdinaryMessage;
};

ExchangeStatus clsvorelconRequestReply(const clsvorel_ctx* context, clscugblm* block, clsccon* connection,
                                       const Message& request, const Display& display, Message& reply) {
  const bool is_answered = !request.has_tag("ASYNC");
  const uint32_t written = clsvorelmsgWriteMsg(context, connection, request);
  if (written != CLSC_DONE) {
    clsvorelDebugMsg(context, "Error writing request\n");
    // A daemon that refuses a request by its beginning has answered before it left.
    const bool has_left = written == CLSC_UNREACHABLE || written == CLSC_DISCONNECTED;
    if (!has_left || !is_answered) return ExchangeStatus::not_written;
  }
  if (!is_answered) {
    clsvorelDebugMsg(context, "request_reply: ASYNC: Returning immediately\n");
    return ExchangeStatus::done;
  }

  std::string buffer(kFirstBuffer, '\0');
  Progress progress(context, display);
  for (;;) {
    std::optional<Message> message = clsvorelmsgReadMsg(context, connection, buffer);
    if (!message && written != CLSC_DONE) return ExchangeStatus::not_written;
    if (!message) {
      clsvorelDebugMsg(context, "Error reading response\n");
      return ExchangeStatus::not_read;
    }
    clsvorelDebugMsg(context, "NAME: %s", message->name.c_str());
    clsvorelDebugMsg(context, " length=%d\n", int(message->name.size()));
    if (message->name != "ORDER") {
      reply = std::move(*message);
      clsvorelDebugMsg(context, "Successfully read response\n");
      return ExchangeStatus::done;
    }
    progress.show(*message);
    const ExchangeStatus status = progress.wait_for_next(block);
    if (status != ExchangeStatus::done) return status;
  }
}

}  // namespace

ExchangeStatus clsvorelconInvokeCmd(const clsvorel_ctx* context, const Message& request,
                                    const Display& display, Message& reply) {
  VOREL_TRACE(context, 3, "Entering clsvorelconInvokeCmd");
  const MessageLayerTraces traces(context);
  const Block block = make_block(context);
  const Connection connection = block ? clsvorelconConnect(context, block.get()) : nullptr;
  const ExchangeStatus status =
      connection ? clsvorelconRequestReply(context, block.get(), connection.get(), request, display, reply)
                 : ExchangeStatus::not_connected;
  VOREL_TRACE(context, 3, "Exiting clsvorelconInvokeCmd status=%d", int(status));
  return status;
}

}  // namespace qvx::resapi

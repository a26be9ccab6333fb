#pragma once

#include <cstdint>

#include "resapi/display.h"
#include "resapi/message.h"

namespace qvx::resapi {

/// How an exchange with the daemon ended; the numbers appear in traces.
enum class ExchangeStatus : uint32_t {
  done = 0,
  not_connected = 200,
  not_read = 300,  // also a reply that is no message
  not_written = 400,
  timed_out = 600,  // within the time that the daemon had announced
};

/// Sends a request to the context's daemon, shows its progress messages and waits for the reply. A request
/// with the tag "ASYNC" gets none.
ExchangeStatus clsvorelconInvokeCmd(const clsvorel_ctx* context, const Message& request,
                                    const Display& display, Message& reply);

}  // namespace qvx::resapi

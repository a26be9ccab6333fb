#pragma once

#include "profile/daemon/message.h"

namespace qvx::profile {

using Messages = HandleTable<clskiveom, Message>;

/// Does the work of an exported function on `*handle`, or on a new message. That is handed out when all went
/// well, or when it holds a reply that tells what did not.
template <class Work>
uint32_t on_message(clskiveocx* context, clskiveom** handle, const char* function, const Work& work) {
  const auto owner = look_up<Context>(context);
  return traced(*owner, function, [&]() -> uint32_t {
    if (*handle) return work(*look_up<Message>(*handle));
    const auto message = std::make_shared<Message>(owner);
    const uint32_t status = work(*message);
    if (status == CLSKIVEO_OK || message->find(CLSKIVEOM_REPLY)) *handle = Messages::only().add(message);
    return status;
  });
}

}  // namespace qvx::profile

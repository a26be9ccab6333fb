#pragma once

#include <cstdlib>
#include <string>

#include "platform/stream.h"
#include "qvx/zelk.h"

inline void require(bool is_right) {
  if (!is_right) std::abort();
}

/// A Zelk endpoint that listens, for a peer that writes whatever it likes.
struct ZelkListener {
  ZelkListener(const char* name, uint32_t flags)
      : end(qvx::Endpoint::local(std::string("qvx_zelk_") + name)) {
    const std::string address = std::string("ipc://") + name;
    require(!zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED) && !zelkContextF(ZELK_HERE, &context, 0) &&
            !zelkEndpointF(ZELK_HERE, context, &listener, address.c_str(), flags) &&
            !zelkListenF(ZELK_HERE, listener, 0));
  }

  qvx::Stream connect() const {
    bool is_pending;
    return qvx::Stream::connect(end, qvx::Deadline::never(), is_pending);
  }

  const qvx::Endpoint end;
  uint64_t context, listener;
};

inline void write(qvx::Stream& peer, std::string_view bytes) {
  if (!bytes.empty()) peer.send(bytes.data(), bytes.size());
}

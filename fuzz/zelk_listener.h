#pragma once

#include <poll.h>

#include <cstdlib>
#include <string>

#include "platform/stream.h"
#include "qvx/zelk.h"
#include "qvx/zelk_attribute.h"

inline void require(bool is_right) {
  if (!is_right) std::abort();
}

/// A Zelk endpoint that listens, for a peer that writes whatever it likes.
struct ZelkListener {
  /// `name`: "ipc://NAME", or one with a free port.
  ZelkListener(const std::string& name, uint32_t flags) {
    char port[256] = "";
    require(!zelkInitializeF(ZELK_HERE, nullptr, ZELK_THREADED) && !zelkContextF(ZELK_HERE, &context, 0) &&
            !zelkEndpointF(ZELK_HERE, context, &listener, name.c_str(), flags) &&
            !zelkListenF(ZELK_HERE, listener, 0) &&
            !zelkGetAttributeStringF(ZELK_HERE, listener, "port", port, sizeof port, nullptr, 0));
    end = name.starts_with("ipc://") ? qvx::Endpoint::local("qvx_zelk_" + name.substr(6))
                                     : qvx::Endpoint::tcp("127.0.0.1", uint16_t(std::atoi(port)));
  }

  qvx::Stream connect() const {
    bool is_pending;
    qvx::Stream stream = qvx::Stream::connect(end, qvx::Deadline::never(), is_pending);
    while (is_pending) {
      pollfd writable{stream.fd(), POLLOUT, 0};
      ::poll(&writable, 1, -1);
      require(stream.finish_connect(is_pending) == 0);
    }
    return stream;
  }

  qvx::Endpoint end;
  uint64_t context, listener;
};

inline void write(qvx::Stream& peer, std::string_view bytes) {
  if (!bytes.empty()) peer.send(bytes.data(), bytes.size());
}

/// Deals with what has come for the endpoints of a container: new ones join them, and those whose connection
/// has ended are destroyed. Answers how many there are more.
inline int settle(uint64_t container, const zelkreqinfo& request) {
  switch (request.type) {
    case zelkreqtypeRecv:
      zelkReleaseBufferF(ZELK_HERE, request.buf, 0);
      return 0;
    case zelkreqtypeAccept:
      require(!zelkAssociateF(ZELK_HERE, container, request.endpA, 0));
      return 1;
    default:
      require(!zelkDestroyF(ZELK_HERE, request.endp, 0));
      return -1;
  }
}

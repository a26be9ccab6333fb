#pragma once

#include <system_error>
#include <thread>
#include <vector>

#include "platform/endpoint.h"
#include "platform/stream.h"
#include "support/neighbour_host.h"

namespace qvx {

/// Another host that connects as often as it can to 10.1.0.1:7777, says nothing, and stays.
class SilentNeighbour {
 public:
  /// Waits until it has connected 200 times.
  void wait() const {
    char byte;
    EXPECT_EQ(::read(pipe_.ends[0], &byte, 1), 1);
  }

 private:
  int connect() const {
    std::vector<Stream> held;
    while (held.size() < 200) {
      try {
        bool is_pending = false;
        const auto soon = Deadline::after(std::chrono::seconds(1));
        held.push_back(Stream::connect(Endpoint::tcp("10.1.0.1", 7777), soon, is_pending));
      } catch (const std::system_error&) {  // nobody listens yet
        std::this_thread::yield();
      }
    }
    if (::write(pipe_.ends[1], "", 1) == 1) ::pause();
    return 0;
  }

  struct Pipe {
    Pipe() { EXPECT_EQ(::pipe(ends), 0); }
    int ends[2];
  } const pipe_;
  const NeighbourHost host_{[this](const std::function<void()>& ready) {
    ready();
    return connect();
  }};
};

}  // namespace qvx

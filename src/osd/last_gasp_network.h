#pragma once

#include <netinet/in.h>

#include <array>
#include <cstddef>

#include "osd/error_lines.h"
#include "platform/file_mark.h"
#include "platform/unique_fd.h"

namespace qvx {

/// Where a last gasp is broadcast: each network that this node is on. To send allocates nothing.
class LastGaspNetwork {
 public:
  bool prepare(uint16_t port, ErrorLines& complaints);
  bool is_ready() const { return bool(socket_); }

  /// Sends to all of them without waiting. Returns how many were reached.
  size_t send(const char* record, size_t size);

  void close(ErrorLines& complaints);

 private:
  void add(in_addr address);

  UniqueFd socket_;
  FileMark mark_;
  uint16_t port_ = 0;
  std::array<in_addr, 128> addresses_{};
  size_t count_ = 0;
};

}  // namespace qvx

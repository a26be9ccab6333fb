#pragma once

#include <cstdint>
#include <string>

#include "zelk/core/work.h"

namespace qvx::zelk {

/// What is kept of a packet while packets are traced. The functions do nothing otherwise.
struct PacketInfo {
  static bool is_traced(const Work& work) { return work.library->wants_topic(kPackets); }

  void start(const Work& work, uint32_t size);

  // The bytes as the user and as the transport had them: byte i is folded into byte i modulo 8.
  void add_user_bytes(const Work& work, const void* data, size_t size);
  void add_os_bytes(const Work& work, const void* data, size_t size);

  std::string text(const Work& work) const;

  uint32_t timestamp = 0;  ///< a millisecond tick
  int32_t sequence = -1;
  int32_t length = 0;
  uint64_t user_checksum = UINT64_MAX, os_checksum = UINT64_MAX;
};

}  // namespace qvx::zelk

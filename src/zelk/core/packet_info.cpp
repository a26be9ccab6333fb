/*
 * Fills and prints the record of a traced packet. Starting it resets the fields and takes the time
 * and size; the checksums come from the user's and the transport's bytes, and the text shows them
 * when checksums are wanted.
 */
#include "zelk/core/packet_info.h"

#include "platform/clock.h"
#include "platform/text.h"

namespace qvx::zelk {
namespace {

void fold(const Work& work, const void* data, size_t size, uint64_t& checksum) {
  if (!work.library->wants_topic(kChecksums)) return;
  unsigned char folded[8] = {};
  for (size_t i = 0; i < size; ++i) folded[i % 8] ^= static_cast<const unsigned char*>(data)[i];
  // Starts over, so a second call replaces the first result: one checksum covers just the bytes of
  // one call.
  checksum = 0;
  // Byte 0 ends up lowest on hosts of either byte order: the two bytes 01 02 print as
  // 00000000-00000201.
  for (int i = 7; i >= 0; --i) checksum = checksum << 8 | folded[i];
}

std::string words(uint64_t value) { return format("%08x-%08x", uint32_t(value >> 32), uint32_t(value)); }

}  // namespace

void PacketInfo::start(const Work& work, uint32_t size) {
  if (!is_traced(work)) return;
  *this = {};
  timestamp = tick_ms();
  length = int32_t(size);
}

void PacketInfo::add_user_bytes(const Work& work, const void* data, size_t size) {
  fold(work, data, size, user_checksum);
}
void PacketInfo::add_os_bytes(const Work& work, const void* data, size_t size) {
  fold(work, data, size, os_checksum);
}

std::string PacketInfo::text(const Work& work) const {
  std::string text = format("packetInfo(%p) { timestamp %u, seqid %d, dataLen %d",
                            static_cast<const void*>(this), timestamp, sequence, length);
  if (work.library->wants_topic(kChecksums))
    text +=
        format(",userChecksum %s, osChecksum %s", words(user_checksum).c_str(), words(os_checksum).c_str());
  return text + " }";
}

}  // namespace qvx::zelk

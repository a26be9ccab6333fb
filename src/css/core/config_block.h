#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace qvx::css {

/// The cluster's configuration as the daemon sends and takes it. The same bytes lie in the configuration
/// lock's structure and in the registry's backup.
struct ConfigBlock {
  static constexpr uint16_t kHeaderSize = 36, kIdSize = 16;

  uint16_t header_size = kHeaderSize;
  uint16_t file_count = 0;
  uint16_t entry_size = kIdSize;  ///< of a voting file, which begins with its 16-byte id
  uint16_t unused = 0;
  uint32_t heartbeat = 0;
  uint32_t misscount = 0;
  uint32_t disk_timeout = 0;
  uint32_t reboot_latency = 0;
  uint32_t diagnostic_wait = 0;
  uint32_t profile_sequence = 0;
  uint32_t active_version = 0;
  char entries[496] = {};

  size_t size() const { return header_size + size_t(file_count) * entry_size; }

  /// Whether its own lengths stay inside the block. Nothing else may be asked of one that isn't sound.
  bool is_sound() const {
    return header_size >= kHeaderSize && (file_count == 0 || entry_size >= kIdSize) && size() <= sizeof *this;
  }

  std::string_view bytes() const { return {reinterpret_cast<const char*>(this), size()}; }
  std::string_view list() const { return bytes().substr(header_size); }
  std::string_view entry(size_t index) const { return list().substr(index * entry_size, entry_size); }

  /// Adds a voting file, whose entry is filled up with zeros. Says no when there is no room.
  bool add(std::string_view entry);
};
static_assert(sizeof(ConfigBlock) == 532 && offsetof(ConfigBlock, entries) == ConfigBlock::kHeaderSize);

/// Copies a block out of a message or a backup. Throws WireError when it isn't whole or sound.
ConfigBlock read_config_block(std::string_view bytes);

/// The same for the header alone, without any voting files.
ConfigBlock read_settings(std::string_view header);

/// The id of a voting file as people see it: capital hexadecimal digits.
std::string id_text(std::string_view id);

}  // namespace qvx::css

/*
 * Builds and checks configuration blocks, whose lengths come from outside and must be proved to
 * fit before entries are read.
 */
#include "css/core/config_block.h"

#include <cstring>

#include "platform/text.h"
#include "platform/wire.h"

namespace qvx::css {

bool ConfigBlock::add(std::string_view entry) {
  // With a header of 36 and entries of 16 bytes, the 31st ends at 36 + 31 * 16 = 532 and just
  // fits; the 32nd would need 548.
  if (entry.size() > entry_size || size() + entry_size > sizeof *this) return false;
  char* const place = reinterpret_cast<char*>(this) + size();
  std::memset(place, 0, entry_size);
  std::memcpy(place, entry.data(), entry.size());
  ++file_count;
  return true;
}

ConfigBlock read_config_block(std::string_view bytes) {
  ConfigBlock block;
  if (bytes.size() > sizeof block) throw WireError("configuration is too long");
  std::memcpy(static_cast<void*>(&block), bytes.data(), bytes.size());
  // Bytes after the block's own end are allowed: two files need 36 + 2 * 16 = 68, and more may
  // follow.
  if (bytes.size() < ConfigBlock::kHeaderSize || !block.is_sound() || block.size() > bytes.size())
    throw WireError("configuration ends too early");
  return block;
}

ConfigBlock read_settings(std::string_view header) {
  ConfigBlock settings;
  std::memcpy(static_cast<void*>(&settings), WireReader(header).bytes(ConfigBlock::kHeaderSize).data(),
              ConfigBlock::kHeaderSize);
  // Cleared before the check, which would otherwise count entries that weren't copied.
  settings.file_count = 0;
  if (!settings.is_sound()) throw WireError("configuration ends too early");
  return settings;
}

std::string id_text(std::string_view id) {
  std::string text;
  for (const char byte : id) text += format("%02X", uint8_t(byte));
  return text;
}

}  // namespace qvx::css

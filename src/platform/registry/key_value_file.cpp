#include "platform/registry/key_value_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <utility>

#include "platform/error.h"

namespace qvx {

namespace {

// Both slots begin in the first page, so one read finds small values whole. Larger ones lie behind it, with
// only their header in the page.
constexpr size_t kPage = 4096;
constexpr size_t kSlotSize = kPage / 2;
constexpr size_t kHeaderSize = 24;
constexpr size_t kNearRoom = kSlotSize - kHeaderSize;
constexpr size_t kFarRoom = 176 * kPage;
static_assert(kFarRoom >= KeyStore::kMaxValueSize);

struct Header {
  uint64_t sequence = 0;
  uint32_t type = 0;
  uint32_t size = 0;
  uint64_t checksum = 0;
};
static_assert(sizeof(Header) == kHeaderSize);

off_t header_place(uint64_t sequence) { return off_t(sequence % 2 * kSlotSize); }
off_t data_place(uint64_t sequence, size_t size) {
  return size <= kNearRoom ? header_place(sequence) + off_t(kHeaderSize)
                           : off_t(kPage + sequence % 2 * kFarRoom);
}

/// FNV-1a over eight bytes at a time: it only has to tell a whole slot from a torn one.
uint64_t checksum(const Header& header, std::string_view data) {
  uint64_t sum = 0xcbf29ce484222325;
  const auto add = [&sum](uint64_t word) {
    sum = (sum ^ word) * 0x100000001b3;
    sum ^= sum >> 32;
  };
  add(header.sequence);
  add(uint64_t(header.type) << 32 | header.size);
  while (!data.empty()) {
    uint64_t word = 0;
    const size_t size = std::min(data.size(), sizeof word);
    std::memcpy(&word, data.data(), size);
    add(word);
    data.remove_prefix(size);
  }
  return sum;
}

/// Reads up to `size` bytes; fewer only at the end of the file.
size_t read_at(int file, char* out, size_t size, off_t place) {
  size_t done = 0;
  while (done < size) {
    const ssize_t got = ::pread(file, out + done, size - done, place + off_t(done));
    if (got == 0) break;
    if (got < 0 && errno != EINTR) throw_system_error("read a key's value");
    if (got > 0) done += size_t(got);
  }
  return done;
}

void write_at(int file, std::string_view data, off_t place) {
  while (!data.empty()) {
    const ssize_t done = ::pwrite(file, data.data(), data.size(), place);
    if (done < 0 && errno != EINTR) throw_system_error("write a key's value");
    if (done <= 0) continue;
    data.remove_prefix(size_t(done));
    place += done;
  }
}

Header header_in(std::string_view first_page, size_t half) {
  Header header;
  std::memcpy(&header, first_page.data() + half * kSlotSize, kHeaderSize);
  return header;
}

/// The slot that begins in one half of the page, if all of it is there and belongs together.
std::optional<KeySlot> whole_slot(int file, std::string_view first_page, size_t half) {
  const Header header = header_in(first_page, half);
  if (header.sequence % 2 != half || header.size > KeyStore::kMaxValueSize) return std::nullopt;
  const off_t place = data_place(header.sequence, header.size);
  KeySlot slot{header.sequence, {KeyType(header.type), std::string(header.size, '\0')}};
  std::string& data = slot.value.data;
  if (header.size <= kNearRoom) {
    data = first_page.substr(size_t(place), header.size);
  } else if (read_at(file, data.data(), data.size(), place) != data.size()) {
    return std::nullopt;
  }
  if (checksum(header, data) != header.checksum) return std::nullopt;
  return slot;
}

std::string first_page_of(int file) {
  std::string page(kPage, '\0');
  read_at(file, page.data(), page.size(), 0);
  return page;
}

/// Which half of the page has the newer slot.
size_t newer_half(std::string_view first_page) {
  return is_before(header_in(first_page, 0).sequence, header_in(first_page, 1).sequence);
}

std::optional<KeySlot> newest_slot(int file, std::string_view first_page) {
  const size_t newer = newer_half(first_page);
  auto slot = whole_slot(file, first_page, newer);
  return slot ? std::move(slot) : whole_slot(file, first_page, !newer);
}

}  // namespace

KeySlot read_newest_slot(int file) {
  // Writers may overtake a reader and leave it with nothing whole, but not again and again. Where nobody has
  // written, trying again only takes time: owners may have damaged any number of values.
  std::string page = first_page_of(file);
  for (int attempt = 0; attempt < 100; ++attempt) {
    const size_t newer = newer_half(page);
    if (auto slot = whole_slot(file, page, newer)) return std::move(*slot);
    // The older one counts after a crash, and not when both were replaced meanwhile.
    auto older = whole_slot(file, page, !newer);
    const std::string last_page = std::exchange(page, first_page_of(file));
    if (page != last_page) continue;
    if (older) return std::move(*older);
    break;
  }
  throw KeyStoreError(KeyTrouble::io, "a key's value is damaged");
}

uint64_t next_sequence(int file) {
  if (const auto slot = newest_slot(file, first_page_of(file))) return slot->sequence + 1;
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return uint64_t(std::chrono::nanoseconds(now).count());
}

void write_slot(int file, const KeySlot& slot) {
  const std::string& data = slot.value.data;
  Header header{slot.sequence, uint32_t(slot.value.type), uint32_t(data.size()), 0};
  header.checksum = checksum(header, data);
  const std::string_view head(reinterpret_cast<const char*>(&header), sizeof header);
  if (data.size() <= kNearRoom) {
    std::array<char, kSlotSize> whole;
    const auto end = std::copy(data.begin(), data.end(), std::copy(head.begin(), head.end(), whole.begin()));
    write_at(file, {whole.begin(), end}, header_place(slot.sequence));
  } else {
    write_at(file, data, data_place(slot.sequence, data.size()));
    write_at(file, head, header_place(slot.sequence));
  }
}

void save_slot(int file, const KeySlot& slot) {
  write_slot(file, slot);
  if (::fdatasync(file) != 0) throw_system_error("bring a key's value to disk");
}

}  // namespace qvx

// TXT records: a row of entries, each a length byte and then "key", "key=" or "key=value".

#include <cstdlib>
#include <cstring>
#include <optional>
#include <string_view>

#include "platform/text.h"
#include "qvx/dns_sd.h"

using qvx::iequals;

namespace {

/// What the opaque TXTRecordRef holds.
struct Record {
  // Either the caller's buffer or a block from malloc; `allocated` tells which, and only the
  // latter is freed here.
  unsigned char* bytes;
  uint16_t size;
  uint16_t length;
  bool allocated;
};
// The record lives inside the caller's own TXTRecordRef, so it has to fit there.
static_assert(sizeof(Record) <= sizeof(TXTRecordRef));

Record& record_of(TXTRecordRef* reference) { return *reinterpret_cast<Record*>(reference); }
const Record& record_of(const TXTRecordRef* reference) { return *reinterpret_cast<const Record*>(reference); }

// The views point into the record's bytes and hold only until those are moved or freed.
struct Entry {
  size_t start;
  std::string_view key;
  std::optional<std::string_view> value;  // "key" alone has none
};

/// The entry that begins at `position`, which moves behind it. Nothing at the end, or when the entry doesn't
/// lie within the record.
std::optional<Entry> next_entry(std::string_view record, size_t& position) {
  if (position >= record.size()) return std::nullopt;
  const size_t length = static_cast<unsigned char>(record[position]);
  // `position` is below the size here, so the subtraction can't wrap. Of 5 bytes at position 0, a
  // length of 4 still fits and 5 is refused.
  if (length > record.size() - position - 1) return std::nullopt;
  const std::string_view text = record.substr(position + 1, length);
  Entry entry = {position, text.substr(0, text.find('=')), std::nullopt};
  // Without "=" the key is the whole text and there is no value. "a=" has a key of 1 in a text of
  // 2, so its value is there but empty.
  if (entry.key.size() < text.size()) entry.value = text.substr(entry.key.size() + 1);
  position += 1 + length;
  return entry;
}

// The first match counts. An entry that overruns the record ends the search, so nothing behind it
// is found.
std::optional<Entry> find_entry(std::string_view record, std::string_view key) {
  size_t position = 0;
  while (const auto entry = next_entry(record, position)) {
    if (iequals(entry->key, key)) return entry;
  }
  return std::nullopt;
}

// A null record counts as empty, whatever its length says.
std::string_view bytes(uint16_t length, const void* record) {
  return {static_cast<const char*>(record), record ? length : size_t{0}};
}

/// Lengths count from 0 to 255, so a value's fits its byte.
const void* put_value(const Entry& entry, uint8_t* length) {
  *length = static_cast<uint8_t>(entry.value.value_or("").size());
  // Null stands for "key" alone; "key=" gives a pointer into the record and a length of 0.
  return entry.value ? entry.value->data() : nullptr;
}

// Keys are printable ASCII without "=", since reading an entry back ends the key at the first one.
bool is_valid_key(std::string_view key) {
  for (const char c : key) {
    if (c < ' ' || c > '~' || c == '=') return false;
  }
  return !key.empty();
}

}  // namespace

void TXTRecordCreate(TXTRecordRef* reference, uint16_t size, void* buffer) {
  // Without a buffer the size is 0, so the first value that is set allocates.
  record_of(reference) = {static_cast<unsigned char*>(buffer), buffer ? size : uint16_t{0}, 0, false};
}

void TXTRecordDeallocate(TXTRecordRef* reference) {
  Record& record = record_of(reference);
  if (record.allocated) std::free(record.bytes);
  record = {};
}

DNSServiceErrorType TXTRecordSetValue(TXTRecordRef* reference, const char* key, uint8_t size,
                                      const void* value) {
  if (!key || !is_valid_key(key)) return kDNSServiceErr_Invalid;
  const size_t key_length = std::strlen(key);
  // A null value leaves out the "=" too: "ab" with 3 bytes of value takes 2 + 1 + 3 = 6, without
  // one just 2. The sum has to fit the length byte.
  const size_t length = key_length + (value ? 1 + size : 0);
  if (length > 255) return kDNSServiceErr_Invalid;
  // The old entry goes before the needed room is computed, so its bytes can be used again. The new
  // one lands at the end.
  TXTRecordRemoveValue(reference, key);

  Record& record = record_of(reference);
  const size_t needed = record.length + 1 + length;
  if (needed > UINT16_MAX) return kDNSServiceErr_NoMemory;
  if (needed > record.size) {
    auto* larger = static_cast<unsigned char*>(std::malloc(needed));
    if (!larger) return kDNSServiceErr_NoMemory;
    if (record.length > 0) std::memcpy(larger, record.bytes, record.length);
    if (record.allocated) std::free(record.bytes);
    record = {larger, static_cast<uint16_t>(needed), record.length, true};
  }
  unsigned char* end = record.bytes + record.length;
  *end++ = static_cast<unsigned char>(length);
  end = static_cast<unsigned char*>(std::memcpy(end, key, key_length)) + key_length;
  if (value) {
    *end++ = '=';
    std::memcpy(end, value, size);
  }
  record.length = static_cast<uint16_t>(needed);
  return kDNSServiceErr_NoError;
}

DNSServiceErrorType TXTRecordRemoveValue(TXTRecordRef* reference, const char* key) {
  Record& record = record_of(reference);
  const auto entry = find_entry(bytes(record.length, record.bytes), key);
  if (!entry) return kDNSServiceErr_NoSuchKey;
  const size_t length = 1 + record.bytes[entry->start];
  unsigned char* start = record.bytes + entry->start;
  // With "a=1" and then "b", 6 bytes in all, removing the first takes out 1 + 3 = 4 and moves the
  // last 2 to the front. The ranges may overlap, hence memmove.
  std::memmove(start, start + length, record.length - entry->start - length);
  record.length -= length;
  return kDNSServiceErr_NoError;
}

uint16_t TXTRecordGetLength(const TXTRecordRef* reference) { return record_of(reference).length; }
// The pointer is outdated once TXTRecordSetValue has moved the record to a larger block.
const void* TXTRecordGetBytesPtr(const TXTRecordRef* reference) { return record_of(reference).bytes; }

int TXTRecordContainsKey(uint16_t length, const void* record, const char* key) {
  return find_entry(bytes(length, record), key).has_value();
}

const void* TXTRecordGetValuePtr(uint16_t length, const void* record, const char* key,
                                 uint8_t* value_length) {
  const auto entry = find_entry(bytes(length, record), key);
  return entry ? put_value(*entry, value_length) : nullptr;
}

uint16_t TXTRecordGetCount(uint16_t length, const void* record) {
  uint16_t count = 0;
  // Empty entries count as well; one that overruns the record ends the count.
  for (size_t position = 0; next_entry(bytes(length, record), position);) ++count;
  return count;
}

DNSServiceErrorType TXTRecordGetItemAtIndex(uint16_t length, const void* record, uint16_t index,
                                            uint16_t key_size, char* key, uint8_t* value_length,
                                            const void** value) {
  size_t position = 0;
  auto entry = next_entry(bytes(length, record), position);
  // `position` carries on from entry to entry, and an index past the last one leaves `entry`
  // empty.
  for (; entry && index > 0; --index) entry = next_entry(bytes(length, record), position);
  if (!entry) return kDNSServiceErr_Invalid;
  if (!qvx::put(key, key_size, entry->key)) return kDNSServiceErr_NoMemory;
  *value = put_value(*entry, value_length);
  return kDNSServiceErr_NoError;
}

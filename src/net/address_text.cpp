/*
 * Turns texts into address records and back. parse_address cuts the text at the first slash, picks
 * the IPv6 reader when more than one colon stands before it and the IPv4 reader otherwise, and
 * reads the prefix last because its limit depends on the type found. The readers write only what
 * the text names, so they need a record that starts zeroed. The exported functions wrap
 * parse_address and print.
 */
#include <arpa/inet.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "net/address.h"
#include "platform/text.h"

namespace qvx::net {
namespace {

// parse_address refuses longer texts, so each piece handed to read_number fits its copy with the
// terminating zero.
constexpr size_t kLongestText = 255;
// Eight groups take 39 characters; two brackets, a colon and five digits of port make 47.
constexpr size_t kRoomForText = 64;  // of the longest one that is printed, "[8 groups]:65535"

/// A number at the start of the text: decimal, octal with a leading 0, hexadecimal with "0x".
std::optional<uint32_t> read_number(std::string_view text, uint32_t most, bool whole, int base = 0) {
  char copy[kLongestText + 1];
  put(copy, sizeof copy, text);
  char* end = nullptr;
  errno = 0;
  const long long number = std::strtoll(copy, &end, base);
  const bool is_whole = end == copy + text.size();
  // `end == copy` catches a text without digits, such as the middle part of "1..2"; errno catches
  // a number beyond long long.
  if (end == copy || errno != 0 || number < 0 || number > most || (whole && !is_whole)) return std::nullopt;
  return uint32_t(number);
}

bool read_port(std::string_view text, bool whole, clsinet_addr& record) {
  const auto port = read_number(text, 65535, whole);
  // Kept in network byte order. Port 0 is accepted, but print treats it as no port.
  if (port) record.port = htons(uint16_t(*port));
  return port.has_value();
}

bool read_ipv4(std::string_view text, clsinet_addr& record) {
  if (text.find_first_not_of("0123456789.:") != text.npos) return false;
  const size_t colon = text.find(':');
  if (colon != text.npos && !read_port(text.substr(colon + 1), true, record)) return false;
  std::string_view rest = text.substr(0, colon);
  const auto dots = std::ranges::count(rest, '.');
  if (dots > 3) return false;
  for (int i = 0; i <= dots; ++i) {
    const auto part = read_number(take_field(rest, '.'), 255, true);
    if (!part) return false;
    record.address[i] = uint8_t(*part);
  }
  record.type = CLSINET_IPV4;
  return true;
}

constexpr size_t kGroups = 8;

/// Groups of an IPv6 address that stand together.
struct Groups {
  bool add(uint16_t group) {
    if (count == kGroups) return false;
    values[count++] = group;
    return true;
  }
  // High byte first, as on the network: group 0x2001 at place 0 fills bytes 0 and 1 with 0x20 and
  // 0x01.
  void write(clsinet_addr& record, size_t first) const {
    for (size_t i = 0; i < count; ++i) {
      record.address[2 * (first + i)] = uint8_t(values[i] >> 8);
      record.address[2 * (first + i) + 1] = uint8_t(values[i]);
    }
  }

  // Only the first `count` values are set; the others are uninitialized.
  std::array<uint16_t, kGroups> values;
  size_t count = 0;
};

/// Reads groups with a colon between them. An empty one at either end of the whole address is 0.
bool read_groups(std::string_view text, Groups& groups) {
  // One side of "::" may hold no groups at all, which differs from one empty group.
  if (text.empty()) return true;
  // With `<=` a colon at the very end still yields one more, empty group: "1:" gives 1 and 0.
  for (size_t start = 0; start <= text.size();) {
    const size_t end = std::min(text.find(':', start), text.size());
    const std::string_view group = text.substr(start, end - start);
    const auto number = group.empty() ? std::optional<uint16_t>(0) : to_number<uint16_t>(group, 16);
    if (!number || group.size() > 4 || !groups.add(*number)) return false;
    start = end + 1;
  }
  return true;
}

/// The dotted IPv4 address at the end, as the last two groups.
bool read_tail(std::string_view text, Groups& groups) {
  clsinet_addr tail = {};
  // read_ipv4 would take a colon and a port, which have no place inside an IPv6 address.
  if (text.size() >= 20 || text.find(':') != text.npos || !read_ipv4(text, tail)) return false;
  const uint8_t* const bytes = tail.address;
  return groups.add(uint16_t(bytes[0] << 8 | bytes[1])) && groups.add(uint16_t(bytes[2] << 8 | bytes[3]));
}

bool read_ipv6(std::string_view text, clsinet_addr& record) {
  std::string_view address = text;
  auto colons = std::ranges::count(text, ':');
  if (text.starts_with('[')) {
    const size_t end = text.find(']');
    if (end == text.npos) return false;
    address = text.substr(1, end - 1);
    const std::string_view behind = text.substr(end + 1);
    // The colon before the port must not count as one between groups: "[1:2:3:4:5:6:7:8]:80" has
    // eight, and seven are left for the check below.
    if (!behind.empty()) --colons;
    if (behind.size() > 1 && !read_port(behind.substr(1), false, record)) return false;
  }
  const auto dots = std::ranges::count(text, '.');
  if (dots != 0 && dots != 3) return false;
  const bool has_tail = dots == 3;
  // 39 is eight groups of four digits with seven colons. With a tail, six groups with their colons
  // take 30 and read_tail allows 19 more.
  if (address.size() < 2 || address.size() > (has_tail ? 49u : 39u)) return false;

  std::string_view tail;
  if (has_tail) {
    const size_t dot = address.find('.');
    // The three dots may all stand behind the bracket. Then the address itself has no tail and is
    // refused.
    const size_t colon = dot == address.npos ? dot : address.rfind(':', dot);
    if (colon == address.npos) return false;
    tail = address.substr(colon + 1);
    // The colon before the tail belongs to it, unless it is the second one of "::".
    const bool ends_gap = colon > 0 && address[colon - 1] == ':';
    address = address.substr(0, ends_gap ? colon + 1 : colon);
  }

  // `groups` is filled from the front of the address, `last` from its end. Without a gap `last`
  // holds at most the tail.
  Groups groups, last;
  const size_t gap = address.find("::");
  if (gap == address.npos) {
    // The tail stands for two groups but has no colon inside, hence six.
    if (colons != (has_tail ? 6 : 7) || !read_groups(address, groups)) return false;
  } else {
    // Searching from `gap + 1` refuses ":::" as well as a second gap further on.
    if (address.find("::", gap + 1) != address.npos) return false;
    if (!read_groups(address.substr(0, gap), groups) || !read_groups(address.substr(gap + 2), last))
      return false;
  }
  if (has_tail && !read_tail(tail, last)) return false;
  const size_t count = groups.count + last.count;
  if (count > kGroups || (gap == address.npos && count != kGroups)) return false;
  groups.write(record, 0);
  // The zeros of the gap are those the record started with: "1::2" writes group 0 and group 7
  // only.
  last.write(record, kGroups - last.count);
  record.type = CLSINET_IPV6;
  return true;
}

bool read_prefix(std::string_view text, clsinet_addr& record) {
  // Base 10 is given so that "010" means 10 here, not 8. The type must be set already, since the
  // limit is 32 or 128 by type.
  const auto prefix = read_number(text.substr(0, 8), uint32_t(width(record)), false, 10);
  if (!prefix) return false;
  record.prefix = uint16_t(*prefix);
  record.flags = CLSINET_ADDR_PREFIX;
  if (record.type == CLSINET_IPV4 && *prefix == 0) return true;  // all addresses, whichever is named
  clsinet_addr network = record;
  clear_host_bits(network, *prefix);
  return std::ranges::equal(network.address, record.address);
}

/// Writes the text and returns its length.
size_t print(const clsinet_addr& record, bool with_prefix, char (&text)[kRoomForText]) {
  const uint8_t* const bytes = record.address;
  const bool is_ipv6 = record.type == CLSINET_IPV6;
  char address[40];
  if (is_ipv6) {
    const auto group = [&](int i) { return bytes[2 * i] << 8 | bytes[2 * i + 1]; };
    // All groups are written out, without "::": the address ::1 gives "0:0:0:0:0:0:0:1".
    std::snprintf(address, sizeof address, "%x:%x:%x:%x:%x:%x:%x:%x", group(0), group(1), group(2), group(3),
                  group(4), group(5), group(6), group(7));
  } else {
    // Whatever isn't IPv6 is printed as IPv4, so callers check the type beforehand.
    std::snprintf(address, sizeof address, "%d.%d.%d.%d", bytes[0], bytes[1], bytes[2], bytes[3]);
  }
  // A port wins over the prefix, even when the prefix is asked for. The brackets keep its colon
  // apart from those of the groups.
  if (record.port != 0) {
    return size_t(
        std::snprintf(text, sizeof text, is_ipv6 ? "[%s]:%d" : "%s:%d", address, int(ntohs(record.port))));
  }
  if (with_prefix) return size_t(std::snprintf(text, sizeof text, "%s/%d", address, record.prefix));
  return size_t(std::snprintf(text, sizeof text, "%s", address));
}

}  // namespace

std::string to_text(const clsinet_addr& record, bool with_prefix) {
  char text[kRoomForText];
  return {text, print(record, with_prefix, text)};
}

std::optional<clsinet_addr> parse_address(std::string_view text) {
  clsinet_addr record = {};
  // An empty text is no failure; it gives a zeroed record.
  if (text.empty()) return record;
  if (text.size() > kLongestText) return std::nullopt;
  const size_t slash = text.find('/');
  const std::string_view address = text.substr(0, slash);
  // A single colon belongs to the port of an IPv4 address; even the shortest IPv6 address, "::",
  // has two.
  const bool is_ipv6 = std::ranges::count(address, ':') > 1;
  if (!(is_ipv6 ? read_ipv6(address, record) : read_ipv4(address, record))) return std::nullopt;
  if (slash != text.npos && !read_prefix(text.substr(slash + 1), record)) return std::nullopt;
  return record;
}

}  // namespace qvx::net

using namespace qvx::net;

uint32_t clsinet_StrToAddr(const char* text, clsinet_addr* record, uint32_t) {
  if (!text || !record) return clsretInvalidArgument;
  *record = {};
  // The record is cleared by now, so a refused text leaves zeros rather than old contents.
  const auto address = parse_address(text);
  if (!address) return clsretInvalidArgument;
  *record = *address;
  return clsretSuccess;
}

uint32_t clsinet_AddrToStr(const clsinet_addr* record, char* buffer, uint64_t size, uint64_t* length,
                           uint32_t flags) {
  if (!record || (buffer && size == 0)) return clsretInvalidArgument;
  // Cleared before the other checks, so the caller finds an empty text after a failure.
  if (buffer) std::memset(buffer, 0, size);
  const bool with_prefix = flags & CLSINET_SHOW_PREFIX;
  if (with_prefix && !(record->flags & CLSINET_ADDR_PREFIX)) return clsretInvalidArgument;
  if (width(*record) == 0) return clsretInvalidArgument;
  char text[kRoomForText];
  const size_t text_length = print(*record, with_prefix, text);
  // Set before the room is checked, so that a caller who gets clsretMoreData learns the length. It
  // doesn't count the terminating zero.
  if (length) *length = text_length;
  if (!buffer) return clsretSuccess;
  if (text_length >= size) return clsretMoreData;
  qvx::put(buffer, size, text);
  return clsretSuccess;
}

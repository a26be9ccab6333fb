#ifndef QVX_CLSINET_ADDR_H
#define QVX_CLSINET_ADDR_H

#include <stdint.h>

#include "qvx/clsret.h"
#include "qvx/export.h"

// IP addresses as values: text, comparison and the arithmetic of subnets. Results are those of qvx/clsret.h.

enum { CLSINET_UNKNOWN = 0, CLSINET_IPV4 = 1, CLSINET_IPV6 = 2, CLSINET_MAC = 3, CLSINET_INVALID = 5 };

enum { CLSINET_ADDR_PREFIX = 1 };  ///< flag of a record: it is a subnet, and the prefix is valid

typedef struct clsinet_addr {
  uint32_t type;
  uint16_t port;  ///< in network byte order; 0 for none
  uint16_t prefix;
  uint32_t flags;
  uint8_t address[16];  ///< in network order; of IPv4 the first four bytes, the others are 0
} clsinet_addr;

/// Reads "1.2.3.4", "1.2.3.4:80", "1.2.3.0/24", "fe80::1", "[::1]:80" or "fe80::/16". Missing parts of an
/// IPv4 address are 0 ("10" is 10.0.0.0), parts that begin with 0 are octal, and a subnet has no bits behind
/// its prefix, but "1.2.3.4/0" is taken, too. The character behind a bracket is not looked at: "[::1]80" has
/// port 0. An empty text gives a record of unknown type. After a failure (5) the record holds nothing useful.
/// `flags` is 0.
QVX_API uint32_t clsinet_StrToAddr(const char* text, clsinet_addr* record, uint32_t flags);

enum { CLSINET_SHOW_PREFIX = 1 };  ///< flag of clsinet_AddrToStr

/// Writes the address with its port or else, when asked for, its prefix. Groups of IPv6 are never left out.
/// `length` gets the text's length without its terminator, also when the buffer is too small (3). Buffer and
/// `length` may be null. 5 when the prefix is asked for and there is none.
QVX_API uint32_t clsinet_AddrToStr(const clsinet_addr* record, char* buffer, uint64_t size, uint64_t* length,
                                   uint32_t flags);

enum { CLSINET_IGNORE_PORT = 1 };  ///< flag of clsinet_addr_compare

/// 0 when both name the same address and port. Prefixes don't count.
QVX_API int32_t clsinet_addr_compare(const clsinet_addr* a, const clsinet_addr* b, uint32_t flags);

QVX_API uint32_t clsinet_addr_copy(clsinet_addr* destination, const clsinet_addr* source);

/// Writes the prefix length of the netmask that the record holds into its own prefix field.
QVX_API uint32_t clsinet_CalculateSubnetPrefix(clsinet_addr* mask);

/// IPv4 only.
QVX_API uint32_t clsinet_CalculateBroadcastAddr(clsinet_addr* broadcast, const clsinet_addr* address,
                                                const clsinet_addr* mask);

/// Turns an address into that of its network. The prefix must be shorter than the address.
QVX_API uint32_t clsinet_AddrToSubnet(clsinet_addr* record, uint16_t prefix);

/// 0 inside, 1 outside, 5 when the second record is no subnet or of another type.
QVX_API uint32_t clsinet_AddrInSubnet(const clsinet_addr* address, const clsinet_addr* subnet);

/// The name of an address type: "type_ipv4".
QVX_API const char* clsinet_type_translate(uint32_t type);

#endif

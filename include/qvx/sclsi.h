#ifndef QVX_SCLSI_H
#define QVX_SCLSI_H

#include <stdint.h>

#include "qvx/export.h"
#include "qvx/slos.h"

// The host's IPv4 interfaces, without "lo" and without addresses whose mask is 255.255.255.255: listing,
// translation, and changes of addresses, which take the right to administer the network.
//
// Results, unless said otherwise: 0 done; 1 failed, and the error record says why; 2 the buffer or array is
// too small, and the needed length or count is written back; 4 an unknown type of information (1 for the
// types 2 and 3). Without an error record the result is 1 and nothing is done.
//
// Addresses are read as inet_addr() does: "10.1" is 10.0.0.1, and what follows a blank is passed over.

enum { SCLSI_IPV4_TEXT = 1 };  ///< the one type of information that there is

enum { SCLSI_UNKNOWN_NETWORK = 0, SCLSI_PRIVATE = 1, SCLSI_PUBLIC = 2 };

/// One address of the host. Addresses are dotted texts.
typedef struct sclsinodeinfo {
  uint32_t filled;        ///< 1
  uint32_t network;       ///< SCLSI_PRIVATE or SCLSI_PUBLIC
  uint32_t address_type;  ///< SCLSI_IPV4_TEXT
  uint32_t mtu;
  uint32_t interface_type;  ///< 6 for Ethernet, else 1
  uint32_t metric;          ///< of the route to the subnet
  char name[256];           ///< of the interface, or the address's label ("eth0:1")
  char subnet[256];
  char address[256];
  char mask[256];
  char default_gateway[256];  ///< here and below "UNKNOWN" when there is none
  char route_gateway[256];    ///< to this subnet
  char mac[256];
} sclsinodeinfo;

typedef struct sclsiifinfo {
  uint32_t kind;  ///< SCLSI_IPV4_TEXT
  char name[256];
  char subnet[256];
} sclsiifinfo;

/// Fills an array with all addresses of the host. `count` is its size, and then their number. 3 without
/// array.
QVX_API int sclsinodequery(slosError* error, const void* unused, sclsinodeinfo* records, uint64_t* count);
/// The same with names and subnets only.
QVX_API int sclsiquery(slosError* error, sclsiifinfo* records, uint64_t* count);

/// Finds the address of an interface on a subnet.
QVX_API int sclsitranslate(slosError* error, const sclsiifinfo* wanted, char* address, uint64_t* length);
/// Turns a host name or a dotted text into a dotted text. 1 also when the buffer is too small; `length` gets
/// the needed one in any case.
QVX_API int sclsitranslatename(slosError* error, const char* name, uint32_t type, char* address,
                               uint64_t* length);
/// 0 when the text can be read as an address, else 1.
QVX_API int sclsivalidate(slosError* error, const char* text, uint32_t type);

/// `interface_name` is a name that sclsinodequery gives, or that of an interface without addresses.
QVX_API int sclsiaddaddrs(slosError* error, const char* interface_name, const char* address,
                          const void* unused, const char* mask);
/// Unless the system's setting promote_secondaries is on, the kernel takes the interface's other addresses of
/// the same subnet along with the one that was there first.
QVX_API int sclsideladdrs(slosError* error, const void* unused, const char* address);
/// 0 when the host has the address.
QVX_API int sclsistatip(slosError* error, const void* unused1, const char* address, const void* unused2);
/// Copies the name: a virtual interface has the name that it is given.
QVX_API int sclsigetvifname(const void* unused, const char* name, char* virtual_name);

// Routes are not changed here: always 1.
QVX_API int sclsirouteadd(slosError* error);
QVX_API int sclsiroutedel(slosError* error);
QVX_API int sclsiroutequery(slosError* error);

/// Fills an error record but for its free text.
QVX_API void slosFillErrDup(slosError* error, uint32_t category, uint32_t oserr, const char* operation,
                            const char* location);

#endif

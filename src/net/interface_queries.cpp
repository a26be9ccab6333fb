// The host's addresses as texts, for the stack's agents and tools.

#include <arpa/inet.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <netdb.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "osd/error.h"
#include "platform/interfaces.h"
#include "platform/name_lookup.h"
#include "platform/text.h"
#include "qvx/sclsi.h"

using namespace qvx;

namespace {

constexpr char kUnknown[] = "UNKNOWN";
constexpr int kTooShort = 2, kNoRecords = 3, kUnknownType = 4;

in_addr operator&(in_addr address, in_addr mask) { return {address.s_addr & mask.s_addr}; }
bool operator==(in_addr a, in_addr b) { return a.s_addr == b.s_addr; }

/// An address of the host with the interface that has it.
struct HostAddressEntry {
  const Interface* interface;
  const InterfaceAddress* address;

  in_addr subnet() const { return address->ip & address->mask; }
};

/// Those that callers see.
std::vector<HostAddressEntry> entries_of(const std::vector<Interface>& interfaces) {
  std::vector<HostAddressEntry> entries;
  for (const Interface& interface : interfaces) {
    if (interface.flags & IFF_LOOPBACK) continue;
    for (const InterfaceAddress& address : interface.addresses) {
      if (address.mask.s_addr == INADDR_BROADCAST) continue;
      entries.push_back({&interface, &address});
    }
  }
  return entries;
}

/// "00:1A:2B:3C:4D:5E", with zeros for bytes that are missing.
std::string mac_with_colons(const Interface& interface) {
  std::string text;
  for (size_t i = 0; i < 6; ++i) {
    text += format("%s%02X", i ? ":" : "", i < interface.mac.size() ? interface.mac[i] : 0);
  }
  return text;
}

template <size_t Size>
void put(char (&field)[Size], std::string_view text) {
  qvx::put(field, Size, text);
}

/// A caller's field may be full to its last character.
template <size_t Size>
std::string text_in(const char (&field)[Size]) {
  return {field, ::strnlen(field, Size)};
}

sclsinodeinfo describe(const HostAddressEntry& entry) {
  sclsinodeinfo record = {};
  record.filled = 1;
  record.address_type = SCLSI_IPV4_TEXT;
  record.mtu = entry.interface->mtu;
  record.interface_type = entry.interface->hardware == ARPHRD_ETHER ? 6 : 1;
  put(record.name, entry.address->label);
  put(record.subnet, dotted(entry.subnet()));
  put(record.address, dotted(entry.address->ip));
  put(record.mask, dotted(entry.address->mask));
  put(record.default_gateway, kUnknown);
  put(record.route_gateway, kUnknown);
  put(record.mac, mac_with_colons(*entry.interface));
  return record;
}

void add_routes(const std::vector<HostAddressEntry>& entries, const std::vector<Route>& routes,
                std::vector<sclsinodeinfo>& records) {
  const Route* default_route = nullptr;
  for (const Route& route : routes) {
    const bool is_default = route.destination.s_addr == 0 && route.mask.s_addr == 0;
    if (is_default && (!default_route || route.metric < default_route->metric)) default_route = &route;
  }
  for (size_t i = 0; i < records.size(); ++i) {
    sclsinodeinfo& record = records[i];
    if (default_route) put(record.default_gateway, dotted(default_route->gateway));
    for (const Route& route : routes) {
      if (route.destination.s_addr == 0 || !(route.destination == entries[i].subnet())) continue;
      if (std::strcmp(record.route_gateway, record.address) == 0) break;  // attached: nothing is nearer
      // A subnet that is attached has no gateway but the host's own address.
      put(record.route_gateway, route.gateway.s_addr ? dotted(route.gateway) : record.address);
      record.metric = route.metric;
    }
  }
}

bool is_private(in_addr address) {
  const uint32_t number = ntohl(address.s_addr);
  return number >> 24 == 10 || number >> 20 == (172 << 4 | 1) || number >> 16 == (192 << 8 | 168);
}

void classify(const std::vector<HostAddressEntry>& entries, std::vector<sclsinodeinfo>& records) {
  for (size_t i = 0; i < records.size(); ++i) {
    sclsinodeinfo& record = records[i];
    record.network = is_private(entries[i].address->ip) ? SCLSI_PRIVATE : SCLSI_PUBLIC;
    const bool leads_everywhere = std::ranges::all_of(
        records, [&](const auto& other) { return std::strcmp(other.route_gateway, record.address) == 0; });
    in_addr gateway;
    const bool has_gateway = ::inet_aton(record.default_gateway, &gateway) != 0;
    const bool leads_out = has_gateway && (gateway & entries[i].address->mask) == entries[i].subnet();
    if (leads_everywhere || leads_out) record.network = SCLSI_PUBLIC;
  }
}

std::vector<sclsinodeinfo> describe_host() {
  const std::vector<Interface> all = interfaces();
  const std::vector<HostAddressEntry> entries = entries_of(all);
  std::vector<sclsinodeinfo> records;
  for (const HostAddressEntry& entry : entries) records.push_back(describe(entry));
  if (const auto routes = ipv4_routes()) {
    add_routes(entries, *routes, records);
    classify(entries, records);
  }
  return records;
}

/// Runs the body of an exported function, whose failures go into the record.
template <class Body>
int run(slosError* error, const char* location, Body body) {
  if (!error) return 1;
  try {
    return body();
  } catch (const std::bad_alloc&) {
    return no_memory(error);
  } catch (const std::system_error& failure) {
    return fail(error, failure, "interfaces", location);
  }
}

/// Answers 0 when the array has room for all records, else what to tell the caller.
template <class Record>
int check_room(slosError* error, const Record* records, uint64_t* count, uint64_t needed) {
  if (needed > *count) {
    *count = needed;
    return kTooShort;
  }
  if (needed > 0 && !records) {
    fail(error, kMisuse, 0, "arg_info_bad", "must provide nodeinfo argument");
    return kNoRecords;
  }
  *count = needed;
  return 0;
}

int no_count(slosError* error) { return fail(error, kMisuse, 0, "arg_len_bad", "must provide len argument"); }

/// 0 for IPv4 texts; else the answer, with its reason in the record.
int check_type(slosError* error, uint32_t type, const char* unknown) {
  if (type == SCLSI_IPV4_TEXT) return 0;
  if (type == 2 || type == 3) {
    return fail(error, kMisuse, 0, "type_not_impl", "type not yet implemented", "type = %u", type);
  }
  fail(error, kMisuse, 0, "invalid_type", unknown, "type = %u", type);
  return kUnknownType;
}

bool read_address(const char* text, in_addr& address) {
  address.s_addr = text ? ::inet_addr(text) : INADDR_NONE;
  return address.s_addr != INADDR_NONE;
}

/// Whether callers know the interface by that name, or one of its addresses.
bool is_called(const Interface& interface, std::string_view name) {
  if (interface.flags & IFF_LOOPBACK) return false;
  return interface.name == name ||
         std::ranges::find(interface.addresses, name, &InterfaceAddress::label) != interface.addresses.end();
}

int no_address(slosError* error, const char* location) {
  return fail(error, kMisuse, 0, "inet_addr", location, "%d", 0);
}

/// Changes the host's addresses and reports what the kernel says.
template <class Change>
int change(slosError* error, const char* operation, const char* location, Change make) {
  try {
    make();
    return 0;
  } catch (const std::system_error& refusal) {
    const int number = refusal.code().value();
    return fail(error, kSystemCall, number, operation, location, "%s", system_message(uint32_t(number)));
  }
}

}  // namespace

int sclsinodequery(slosError* error, const void*, sclsinodeinfo* records, uint64_t* count) {
  return run(error, "sclsinodeqry", [&] {
    if (!count) return no_count(error);
    const std::vector<sclsinodeinfo> found = describe_host();
    const int answer = check_room(error, records, count, found.size());
    if (answer == 0) std::ranges::copy(found, records);
    return answer;
  });
}

int sclsiquery(slosError* error, sclsiifinfo* records, uint64_t* count) {
  return run(error, "sclsiquery", [&] {
    if (!count) return no_count(error);
    const std::vector<sclsinodeinfo> found = describe_host();
    const int answer = check_room(error, records, count, found.size());
    if (answer != 0) return answer;
    for (const sclsinodeinfo& one : found) {
      sclsiifinfo& record = *records++;
      record.kind = one.filled;
      put(record.name, one.name);
      put(record.subnet, one.subnet);
    }
    return 0;
  });
}

int sclsitranslate(slosError* error, const sclsiifinfo* wanted, char* address, uint64_t* length) {
  return run(error, "sclsitransl", [&] {
    if (!length) return no_count(error);
    if (!wanted) return fail(error, kMisuse, 0, "arg_info_bad", "must provide info argument");
    if (const int answer = check_type(error, wanted->kind, "unrecognized info type")) return answer;
    const std::string name = text_in(wanted->name), subnet = text_in(wanted->subnet);
    const std::vector<Interface> all = interfaces();
    for (const HostAddressEntry& entry : entries_of(all)) {
      if (!iequals(entry.address->label, name) || !iequals(dotted(entry.subnet()), subnet)) continue;
      const std::string text = dotted(entry.address->ip);
      const bool fits = address && text.size() < *length;
      if (fits) qvx::put(address, *length, text);
      if (!fits) *length = text.size() + 1;
      return fits ? 0 : kTooShort;
    }
    return fail(error, kMisuse, 0, "sclsitranslate", "no_interface", "no interface \"%s\" on subnet %s",
                name.c_str(), subnet.c_str());
  });
}

int sclsitranslatename(slosError* error, const char* name, uint32_t type, char* address, uint64_t* length) {
  return run(error, "sclsitransnm", [&] {
    if (const int answer = check_type(error, type, "unrecognized type")) return answer;
    if (!name || !address || !length)
      return fail(error, kMisuse, 0, "arg_bad", "must provide name and buffer");
    in_addr found;
    if (!read_address(name, found)) {
      const NameLookup lookup(name, AF_INET);
      if (lookup.error != 0) {
        return fail(error, kSystemCall, 0, "unrecognized_host", "error getting addr",
                    "gethostbyname failed %d for %s", lookup.error, name);
      }
      std::memcpy(&found, lookup.addresses.at(0).bytes.data(), sizeof found);
      if (found.s_addr == INADDR_NONE) {
        return fail(error, kMisuse, 0, "convert_error", "error converting string");
      }
    }
    const std::string text = dotted(found);
    const bool fits = text.size() < *length;
    if (fits) qvx::put(address, *length, text);
    *length = text.size() + 1;
    return fits ? 0 : fail(error, kMisuse, 0, "buf_too_small", "output buffer to small");
  });
}

int sclsivalidate(slosError* error, const char* text, uint32_t type) {
  return run(error, "sclsivalid", [&] {
    if (const int answer = check_type(error, type, "unrecognized info type")) return answer;
    in_addr address;
    return read_address(text, address) ? 0 : 1;
  });
}

int sclsiaddaddrs(slosError* error, const char* interface_name, const char* address_text, const void*,
                  const char* mask_text) {
  return run(error, "sclsiaddaddr", [&] {
    in_addr address, mask;
    if (!read_address(address_text, address)) return no_address(error, "sclsiaddaddrs1");
    const bool is_mask = read_address(mask_text, mask) && !(~ntohl(mask.s_addr) & (~ntohl(mask.s_addr) + 1));
    if (!is_mask) return no_address(error, "sclsiaddaddrs2");
    const std::vector<Interface> all = interfaces();
    const auto owner = std::ranges::find_if(
        all, [&](const Interface& one) { return interface_name && is_called(one, interface_name); });
    if (owner == all.end()) return fail(error, kSystemCall, ENODEV, "AddIPAddress", "sclsiifindex");
    return change(error, "AddIPAddress", "sclsiaddaddrs3", [&] { add_address(owner->index, address, mask); });
  });
}

int sclsideladdrs(slosError* error, const void*, const char* address_text) {
  return run(error, "sclsideladdr", [&] {
    in_addr address;
    if (!read_address(address_text, address)) return no_address(error, "sclsideladdrs");
    const std::vector<Interface> all = interfaces();
    for (const HostAddressEntry& entry : entries_of(all)) {
      if (!(entry.address->ip == address)) continue;
      return change(error, "DeleteIPAddress", "sStopIp",
                    [&] { remove_address(entry.interface->index, address, entry.address->mask); });
    }
    return fail(error, kSystemCall, EADDRNOTAVAIL, "DeleteIPAddress", "sclsiifindex");
  });
}

int sclsistatip(slosError* error, const void*, const char* address_text, const void*) {
  return run(error, "sclsistatip", [&] {
    in_addr address;
    if (!read_address(address_text, address)) return no_address(error, "sclsistatip");
    const std::vector<Interface> all = interfaces();
    const bool has_it = std::ranges::any_of(
        entries_of(all), [&](const HostAddressEntry& entry) { return entry.address->ip == address; });
    return has_it ? 0 : 1;
  });
}

int sclsigetvifname(const void*, const char* name, char* virtual_name) {
  std::strcpy(virtual_name, name);
  return 0;
}

static int no_route_change(slosError* error, const char* operation) {
  return fail(error, kMisuse, 0, operation, "not_impl", "not presently implemented");
}

int sclsirouteadd(slosError* error) { return no_route_change(error, "routeadd"); }
int sclsiroutedel(slosError* error) { return no_route_change(error, "routedel"); }
int sclsiroutequery(slosError* error) { return no_route_change(error, "routequery"); }

void slosFillErrDup(slosError* error, uint32_t category, uint32_t oserr, const char* operation,
                    const char* location) {
  if (!error) return;
  error->category = int32_t(category);
  error->oserr = oserr;
  put(error->operation, operation ? operation : "");
  put(error->location, location ? location : "");
}

#include "profile/daemon/daemon_address.h"

#include <bit>
#include <cstring>
#include <span>

#include "platform/interfaces.h"
#include "platform/text.h"
#include "profile/core/trace.h"
#include "profile/document/host_networks.h"

namespace qvx::profile {
namespace {

constexpr size_t kLongestScheme = 9, kLongestHost = 275, kLongestPort = 30;

bool is_address(const std::string& host) {
  clsinet_addr record;
  return clsinet_StrToAddr(host.c_str(), &record, 0) == clsretSuccess;
}

/// Whether the hosts of the local network know the name themselves.
bool is_local_name(std::string_view host) {
  constexpr std::string_view kDomain = ".local";
  const size_t dot = host.find('.');
  return dot == host.npos ? !is_address(std::string(host)) : iequals(host.substr(dot), kDomain);
}

std::span<clsinet_nodeaddr> entries(const clsinet_nodedata& node) { return {node.entries, node.count}; }

std::string text_of(const clsinet_addr& address) {
  char text[64];
  return clsinet_AddrToStr(&address, text, sizeof text, nullptr, 0) == clsretSuccess ? text : "";
}

/// The prefix of a network that this host is in.
std::optional<uint16_t> own_prefix(const clsinet_addr& network) {
  in_addr address;
  std::memcpy(&address, network.address, sizeof address);
  if (network.type != CLSINET_IPV4) return std::nullopt;
  for (const Interface& interface : interfaces()) {
    for (const InterfaceAddress& own : interface.addresses) {
      if ((own.ip.s_addr & own.mask.s_addr) == address.s_addr) return std::popcount(own.mask.s_addr);
    }
  }
  return std::nullopt;
}

}  // namespace

std::optional<clsinet_addr> read_network(const char* text) {
  clsinet_addr network;
  if (clsinet_StrToAddr(text, &network, 0) != clsretSuccess) return std::nullopt;
  if (network.flags & CLSINET_ADDR_PREFIX) return network;
  if (const auto prefix = own_prefix(network)) {
    network.prefix = *prefix;
  } else if (clsinet_CalculateSubnetPrefix(&network) != clsretSuccess) {
    return std::nullopt;
  }
  network.flags |= CLSINET_ADDR_PREFIX;
  return network;
}

DaemonAddress::DaemonAddress(const Context& context, const char* given, const char*& wrong)
    : url(given ? given : "") {
  const auto refuse = [&](const char* what) {
    KIVEO_TRACE(context, 3, "parse %s error - %s", url.c_str(), what);
    wrong = what;
    throw Failure(CLSKIVEO_ERR);
  };
  const size_t colon = url.find(':');
  if (colon == url.npos || colon > kLongestScheme) refuse("address type");
  scheme = url.substr(0, colon);
  is_tcp = iequals(scheme, "tcp");
  if (!is_tcp) return;

  std::string_view rest = std::string_view(url).substr(colon + 1);
  rest.remove_prefix(std::min(rest.find_first_not_of('/'), rest.size()));
  const size_t end = rest.starts_with('[') ? rest.find("]:") + 1 : rest.find(':');
  if (end == 0 || end == rest.npos || end > kLongestHost) refuse("nodename");
  host = rest.substr(0, end);
  port = rest.substr(end + 1);
  if (port.size() > kLongestPort) refuse("port");
  port = port.substr(0, port.find('/'));
  if (to_number<uint16_t>(port).value_or(0) == 0) refuse("port range");
  has_local_name = is_local_name(host);
}

AlternateAddresses::AlternateAddresses(const Context& context, const DaemonAddress& address,
                                       const std::string& tried, const std::shared_ptr<Profile>& profile)
    : context_(context), address_(address) {
  if (!resolve()) return;
  const bool is_known = mark_primary(tried);
  if (is_known && node_.count < 2) {
    KIVEO_TRACE_RESULT(context_, 0, CLSKIVEO_ERR,
                       "clsinet_GetNodeData DNS-SD resolved \"%s\" to a single IP only - no alt connect",
                       address_.host.c_str());
    entries(node_).front().marks |= kTried;
    return;
  }
  uses_profile_ = profile && mark_by_profile(profile);
  if (profile && !uses_profile_) {
    KIVEO_TRACE(
        context_, 0,
        "Warning: profile %p was not used in alt conn resolution of \"%s\" - all resolved IPs will be "
        "considered",
        static_cast<void*>(profile.get()), address_.host.c_str());
  }
}

AlternateAddresses::~AlternateAddresses() { clsinet_FreeNodeData(context_.network.get(), &node_); }

bool AlternateAddresses::resolve() {
  if (!context_.network) return false;
  const char* const host = address_.host.c_str();
  slosError error{};
  const uint32_t result =
      clsinet_GetNodeData(context_.network.get(), &error, host, nullptr, &node_, CLSINET_FLAG_DNSSD);
  if (result == clsretSuccess) return true;
  KIVEO_TRACE_RESULT(context_, 0, CLSKIVEO_ERR,
                     "clsinet_GetNodeData DNS-SD resolution of \"%s\" failed - crv=%d", host, int(result));
  return false;
}

/// Says whether the system's resolver gave an address.
bool AlternateAddresses::mark_primary(const std::string& tried) {
  clsinet_addr primary;
  const bool is_known = clsinet_StrToAddr(tried.c_str(), &primary, 0) == clsretSuccess;
  if (!is_known) {
    KIVEO_TRACE_RESULT(context_, 0, CLSKIVEO_ERR,
                       "clsinet_GetNodeData OSD resolution of \"%s\" failed - crv=%d", address_.host.c_str(),
                       int(clsretResolveFail));
    return false;
  }
  for (clsinet_nodeaddr& entry : entries(node_)) {
    const bool is_primary = clsinet_addr_compare(&entry.address, &primary, CLSINET_IGNORE_PORT) == 0;
    if (is_primary) entry.marks |= kPrimary | kTried;
  }
  return true;
}

/// Whether any address lies in one of the profile's networks for the host.
bool AlternateAddresses::mark_by_profile(const std::shared_ptr<Profile>& profile) try {
  const auto networks = [&] {
    try {
      return std::make_unique<HostNetworks>(profile, address_.host, false);
    } catch (const Failure& failure) {
      if (failure.status != CLSKIVEO_NOT_FOUND) {
        KIVEO_TRACE_RESULT(context_, 0, failure.status, "can't get profile %p net info",
                           static_cast<void*>(profile.get()));
      }
      return std::make_unique<HostNetworks>(profile, "", false);
    }
  }();
  bool is_used = false;
  for (uint32_t i = 0; i < networks->count(); ++i) {
    const auto network = networks->read(i, 0);
    if (network && mark_network(*network)) is_used = true;
  }
  return is_used;
} catch (const Failure& failure) {
  KIVEO_TRACE_RESULT(context_, 0, failure.status, "can't get profile %p generic net info",
                     static_cast<void*>(profile.get()));
  return false;
}

bool AlternateAddresses::mark_network(const clskiveox_netintf& network) {
  const auto found = read_network(network.address);
  if (!found) {
    KIVEO_TRACE(context_, 0, "failed to convert profile subnet %s", network.address);
    return false;
  }
  const clsinet_addr& subnet = *found;
  uint32_t marks = 0;
  if (network.use & CLSKIVEO_NET_PUBLIC) marks |= kPublic;
  if (network.use & CLSKIVEO_NET_INTERCONNECT) marks |= kPrivate;
  bool is_used = false;
  for (clsinet_nodeaddr& entry : entries(node_)) {
    if (!marks || clsinet_AddrInSubnet(&entry.address, &subnet) != 0) continue;
    entry.marks |= marks;
    is_used = true;
  }
  return is_used;
}

/// The first address with a mark that was not tried. 0 stands for any.
clsinet_nodeaddr* AlternateAddresses::choose(uint32_t mark) const {
  for (clsinet_nodeaddr& entry : entries(node_)) {
    if (!(entry.marks & kTried) && (!mark || entry.marks & mark)) return &entry;
  }
  return nullptr;
}

std::optional<std::string> AlternateAddresses::next() {
  clsinet_nodeaddr* chosen = choose(uses_profile_ ? uint32_t(kPrivate) : 0);
  if (!chosen && uses_profile_) chosen = choose(kPublic);
  if (!chosen) return std::nullopt;
  chosen->marks |= kTried;
  const std::string text = text_of(chosen->address);
  const bool needs_brackets = chosen->address.type == CLSINET_IPV6;
  const std::string url = "tcp://" + (needs_brackets ? "[" + text + "]" : text) + ":" + address_.port;
  KIVEO_TRACE(context_, 4, "Using %s to connect to %s (%s)", url.c_str(), address_.host.c_str(),
              address_.url.c_str());
  return url;
}

}  // namespace qvx::profile

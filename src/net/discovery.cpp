// Which of this host's addresses the cluster uses, and for what.

#include <net/if_arp.h>

#include <memory>

#include "net/context.h"
#include "net/definitions.h"
#include "net/failure.h"
#include "net/profile_networks.h"
#include "net/selection.h"
#include "platform/interfaces.h"
#include "qvx/clsu.h"

using namespace qvx;
using namespace qvx::net;

namespace {

constexpr char kDevelopmentNetworks[] = "QVX_NETWORK_CLASS";

/// The IPv4 addresses of the host's Ethernet interfaces.
InterfaceEntries discover() {
  InterfaceEntries entries;
  for (const Interface& interface : interfaces()) {
    if (interface.hardware != ARPHRD_ETHER) continue;
    for (const InterfaceAddress& address : interface.addresses) {
      const in_addr subnet{address.ip.s_addr & address.mask.s_addr};
      entries.emplace_back(InterfaceTexts{.ip = dotted(address.ip),
                                          .mac = interface.mac_text(),
                                          .mask = dotted(address.mask),
                                          .net = dotted(subnet),
                                          .ifname = address.label});
    }
  }
  return entries;
}

/// The networks that a development environment defines; nothing outside of one.
std::optional<std::string> development_networks(const Context& context) {
  char text[1024];
  size_t size = sizeof text;
  if (!clsuGetDevEnv(kDevelopmentNetworks, text, &size)) return std::nullopt;
  trace(&context, 2, "Using devenv %s=%s", kDevelopmentNetworks, text);
  return text;
}

/// The definitions that the choice is made by.
InterfaceEntries definitions(const Context& context, const Choice& choice, const InterfaceEntries& discovered,
                             uint32_t flags) {
  InterfaceEntries result;
  if (choice.is_literal) {
    copy_all(discovered, result);
    return result;
  }
  const WantedDefinitions wanted(choice.include);
  if (!wanted.of_networks && !wanted.of_haip) return result;
  if (const auto networks = development_networks(context)) {
    result = development_definitions(context, *networks);
  } else if (wanted.of_networks) {
    result = context.networks->read(flags);
  }
  if (wanted.of_haip) add_haip_definitions(context, choice.include, discovered, result);
  return result;
}

}  // namespace

uint32_t clsinet_GetNetData(clsinetctx* handle, const char* name, const char* const* include,
                            const char* const* exclude, clsinet_netdata** netdata, uint32_t flags) {
  const auto context = find(handle);
  return answer(__func__, [&]() -> uint32_t {
    if (!context) {
      trace(nullptr, 1, "(:CLSINE0010:)Invalid ctx %p", static_cast<void*>(handle));
      return clsretInvalidContext;
    }
    if (!netdata) {
      trace(context.get(), 1, "(:CLSINE0011:)cannot return into NULL netdata");
      return clsretInvalidArgument;
    }
    *netdata = nullptr;
    auto made = std::make_unique<NetData>();
    try {
      made->discovered = discover();
    } catch (const std::system_error&) {
      trace(context.get(), 1, "(:CLSINE0016:)failed to get any interface information ret %u",
            unsigned(clsretFail));
      throw;
    }
    const Choice choice(*context, name, include, exclude, flags);
    made->definitions = definitions(*context, choice, made->discovered, flags);
    select(*context, choice, *made);
    *netdata = made.release();
    return clsretSuccess;
  });
}

uint32_t clsinet_FilterNetData(clsinetctx* handle, const char* name, const char* const* include,
                               const char* const* exclude, clsinet_netdata* netdata, uint32_t flags) {
  const auto context = find(handle);
  return answer(__func__, [&]() -> uint32_t {
    if (!context) {
      trace(nullptr, 1, "Invalid ctx %p", static_cast<void*>(handle));
      return clsretInvalidContext;
    }
    NetData* const data = NetData::of(netdata);
    if (!data) {
      trace(context.get(), 1, "NULL/invalid netdata structure cannot be supported");
      return clsretInvalidArgument;
    }
    select(*context, Choice(*context, name, include, exclude, flags), *data);
    return clsretSuccess;
  });
}

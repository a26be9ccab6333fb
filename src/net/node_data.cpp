/*
 * Finds the addresses of a node name, through the operating system's resolver or over DNS-SD, as a
 * flag of the caller says. The entry point checks its arguments and clears both outputs before it
 * asks, so a failed call doesn't leave old data behind. The resolver's addresses go into one array
 * allocated from the context, and clsinet_FreeNodeData gives it back through the same handle.
 */
#include <netdb.h>

#include <cstring>

#include "net/context.h"
#include "net/failure.h"
#include "net/multicast_names.h"
#include "platform/name_lookup.h"

static_assert(sizeof(clsinet_nodeaddr) == 32, "callers walk the array");

using namespace qvx;
using namespace qvx::net;

namespace {

int family_of(const uint32_t* hint) {
  // No hint, or one that is neither IPv4 nor IPv6, asks for both families.
  const uint32_t type = hint ? *hint : uint32_t{CLSINET_UNKNOWN};
  return type == CLSINET_IPV4 ? AF_INET : type == CLSINET_IPV6 ? AF_INET6 : AF_UNSPEC;
}

uint32_t code_of(int lookup_error) {
  switch (lookup_error) {
    case 0:
      return clsretSuccess;
    // Three ways of having no address for the name become one code. A temporary failure keeps its
    // own, so callers can tell when trying again may help.
    case EAI_NONAME:
    case EAI_NODATA:
    case EAI_ADDRFAMILY:
      return clsretResolveFail;
    case EAI_AGAIN:
      return clsretAgain;
    case EAI_MEMORY:
      return clsretOutofMemory;
    default:
      return clsretUnknown;
  }
}

clsinet_addr record_of(const HostAddress& address) {
  clsinet_addr record = {};
  record.type = address.family == AF_INET    ? CLSINET_IPV4
                : address.family == AF_INET6 ? CLSINET_IPV6
                                             : CLSINET_UNKNOWN;
  // The whole field is copied for either family, so the source must hold at least that many bytes
  // even for IPv4.
  std::memcpy(record.address, address.bytes.data(), sizeof record.address);
  return record;
}

/// Asks the operating system's resolver.
uint32_t clsinet_GetOSDNodeData(const Context& context, slosError* error, const char* name,
                                const uint32_t* hint, clsinet_nodedata& node) {
  const NameLookup lookup(name, family_of(hint));
  if (lookup.error != 0) {
    const uint32_t code = code_of(lookup.error);
    fail(error, kSystemCall, 0, "getaddrinfo", "SCLSIN01", "%s", lookup.text);
    clsinet_TraceSlos(
        &context, 1, error,
        "(:CLSINE0005:) initialization of address retrieval for node \"%s\" failed with error %u.", name,
        code);
    return code;
  }
  // A lookup can succeed without addresses. That is a failure here, so the allocation below is for
  // at least one entry.
  if (lookup.addresses.empty()) {
    trace(&context, 1, "(:CLSINE0003:) no addresses retrieved by SCLSINET???");
    return clsretFail;
  }
  const size_t count = lookup.addresses.size();
  node.entries = static_cast<clsinet_nodeaddr*>(context.allocate(count * sizeof *node.entries, __func__));
  // The count grows with each entry written and must start at 0, which clsinet_GetNodeData sees
  // to.
  for (const HostAddress& address : lookup.addresses) node.entries[node.count++].address = record_of(address);
  return clsretSuccess;
}

}  // namespace

uint32_t clsinet_GetNodeData(clsinetctx* handle, slosError* error, const char* name, const uint32_t* hint,
                             clsinet_nodedata* node, uint32_t flags) {
  const auto context = find(handle);
  return answer(__func__, [&]() -> uint32_t {
    if (!context) {
      trace(nullptr, 1, "(:CLSINE0001:) invalid ctx: %p", static_cast<void*>(handle));
      return clsretInvalidContext;
    }
    if (!error || !name || !node) {
      trace(context.get(), 1,
            "(:CLSINE0002:) at least one of the following is invalid: SLOS: %p node name: %p node data: %p",
            static_cast<void*>(error), static_cast<const void*>(name), static_cast<void*>(node));
      return clsretInvalidArgument;
    }
    *node = {};
    *error = {};
    try {
      if (flags & CLSINET_FLAG_DNSSD) return clsinet_GetDNSSDNodeData(*context, error, name, hint, *node);
      return clsinet_GetOSDNodeData(*context, error, name, hint, *node);
    } catch (const Failure& failure) {
      // Only thrown failures come by here, to be traced with the node's name before they go on to
      // the enclosing call. Returned codes pass straight through.
      clsinet_TraceSlos(context.get(), 4, error, " get node data for node \"%s\" failed with error %u.", name,
                        failure.code);
      throw;
    }
  });
}

void clsinet_FreeNodeData(clsinetctx* handle, clsinet_nodedata* node) {
  if (!node) return;
  // The entries go back through the context they came from. Clearing the node afterwards makes a
  // second call harmless, as it finds no entries.
  if (node->entries) release(find(handle).get(), node->entries);
  *node = {};
}

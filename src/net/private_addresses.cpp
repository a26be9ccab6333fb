// The addresses of the node's private interconnect.

#include <algorithm>
#include <array>
#include <cstring>

#include "base/exception_layer.h"
#include "diag/tracer.h"
#include "qvx/clsinet_netdata.h"
#include "qvx/clsk_thr.h"
#include "qvx/clsu_private_ip.h"

using namespace qvx;

namespace {

enum : uint32_t { kDone = 0, kNullArgument = 3, kTooLong = 6, kNotFound = 7, kTooMany = 8 };

/// Moves what the network utilities reported from the thread's error stack to the trace.
uint32_t trace_failure(clsdcid* component, const char* call, const char* end) {
  std::array<char, 8192> reasons{};
  clskThrGetBufFormatted(reasons.data(), reasons.size());
  QVX_TRACE(component, 0, "clsu_get_private_ip_addresses: %s failed (%s). Return [%d]%s", call,
            reasons.data(), int(kNotFound), end);
  // The stack is cleared only after its text has been traced. Callers learn no more than
  // kNotFound, whichever call failed.
  clskThrClear();
  return kNotFound;
}

struct Network {
  // The data is freed before the context, since freeing it uses the context. A context passed in
  // by the caller is left alone; only one made here is ended.
  ~Network() {
    if (data) clsinet_FreeNetData(context, data);
    if (own) clsinet_term(own);
  }

  clsinetctx* context;
  clsinetctx* own = nullptr;
  clsinet_netdata* data = nullptr;
};

/// Fills buffers until an address doesn't fit.
uint32_t copy(const clsinet_netdata& found, clsdcid* component, char* const* buffers, uint64_t* length,
              uint32_t count) {
  const auto size = uint32_t(*length);
  for (uint32_t i = 0; i < count; ++i) {
    const char* const address = found.interfaces[i]->ip;
    const size_t needed = std::strlen(address) + 1;
    // The length handed back is what this address needs, not the longest of all. Buffers filled
    // before it keep their addresses.
    if (needed > size) {
      QVX_TRACE(
          component, 2,
          "clsu_get_private_ip_addresses: buffer passed in is too small. Required length [%d], max length "
          "[%d]. Return [%d]",
          int(needed), int(size), int(kTooLong));
      *length = needed;
      return kTooLong;
    }
    // Clears the full length, so each buffer must really have that many bytes.
    std::memset(buffers[i], 0, size);
    std::memcpy(buffers[i], address, needed);
  }
  return kDone;
}

uint32_t get_addresses(clsinetctx* context, clsdcid* component, char* const* buffers, uint64_t* length,
                       uint32_t* count) {
  QVX_TRACE(component, 2, "clsu_get_private_ip_addresses : Check namebufs");
  // All buffers are checked before any network work starts. A count of 0 passes and serves to ask
  // for the number: nothing is copied, the count is set, and kTooMany comes back if there are
  // addresses.
  for (uint32_t i = 0; i < *count; ++i) {
    if (buffers[i]) continue;
    QVX_TRACE(component, 0, "clsu_get_private_ip_addresses: namebufs[%d] is %p", int(i), nullptr);
    return kNullArgument;
  }
  QVX_TRACE(component, 2, "clsu_get_private_ip_addresses : Finished checking namebufs");

  const ExceptionLayer layer(nullptr, component);
  // Declared after the layer and so destroyed before it, on every way out.
  Network network{context};
  if (!context) {
    if (clsinet_init(&network.own, nullptr, CLSINET_INIT_THREADED) != 0)
      return trace_failure(component, "clsinet_init", ".");
    network.context = network.own;
  }
  const char* const uses[] = {"cluster_interconnect", nullptr};
  if (clsinet_GetNetData(network.context, "*", uses, nullptr, &network.data, 0) != 0)
    return trace_failure(component, "clsinet_GetNetData", "");
  if (!network.data || network.data->count == 0) {
    QVX_TRACE(component, 1, "clsu_get_private_ip_addresses: no ip addresses found.");
    return kNotFound;
  }

  // The caller's count is saved before the number found replaces it. With 2 buffers and 3
  // addresses, two are copied, the count becomes 3 and the result is kTooMany.
  const uint32_t available = *count;
  *count = network.data->count;
  const uint32_t result = copy(*network.data, component, buffers, length, std::min(available, *count));
  if (available >= *count) return result;
  QVX_TRACE(component, 2,
            "clsu_get_private_ip_addresses: required buffer number is %d. Buffer number passed in %d is not "
            "enough. Return [%d]",
            int(*count), int(available), int(kTooMany));
  // An address that didn't fit takes precedence over the lack of buffers.
  return result == kDone ? kTooMany : result;
}

uint32_t refuse_null(clsdcid* component, const void* buffers, const void* length, const void* count) {
  QVX_TRACE(component, 0,
            "clsu_get_private_ip_addresses: One of the parameters is NULL. namebufs [%p] maxnamebuflen [%p] "
            "namebufnum [%p]. Return [%d]",
            buffers, length, count, int(kNullArgument));
  return kNullArgument;
}

}  // namespace

uint32_t clsu_get_private_ip_addresses(clsinetctx* context, clsdcid* component, char* const* buffers,
                                       uint64_t* length, uint32_t* count) {
  if (!buffers || !length || !count) return refuse_null(component, buffers, length, count);
  return get_addresses(context, component, buffers, length, count);
}

uint32_t clsu_get_private_ip_addr(clsinetctx* context, clsdcid* component, char* buffer, uint64_t* length) {
  QVX_TRACE(component, 2,
            "clsu_get_private_ip_addr: Calling clsu_get_private_ip_addresses to get first private ip");
  uint32_t count = 1;
  // Only the length needs a check here, as the other two pointers lead to local variables. A null
  // buffer is caught by the loop in get_addresses.
  if (!length) return refuse_null(component, &buffer, length, &count);
  const uint32_t result = get_addresses(context, component, &buffer, length, &count);
  // Further addresses are no failure when one was asked for, because the first is already in the
  // buffer. Other results, such as kTooLong, pass unchanged.
  return result == kTooMany ? kDone : result;
}

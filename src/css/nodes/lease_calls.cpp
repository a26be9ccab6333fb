#include <cstring>

#include "css/core/context.h"
#include "css/daemon/ask.h"
#include "css/daemon/calls.h"
#include "platform/text.h"
#include "qvx/clssns.h"

using namespace qvx;
using namespace qvx::css;

namespace {

constexpr size_t kNamesAt = 80;

/// Names of a node as requests carry them: the private one first, each with its zero byte, or nothing.
struct TwoNames {
  TwoNames(const char* host, const char* interconnect)
      : host(host ? host : ""),
        interconnect(interconnect ? interconnect : ""),
        host_size(host ? this->host.size() + 1 : 0),
        interconnect_size(interconnect ? this->interconnect.size() + 1 : 0) {}

  size_t host_at() const { return kNamesAt + (interconnect_size + 15) / 16 * 16; }

  /// Writes where they lie, then the names themselves.
  void write(Request& request) const {
    request.size(interconnect_size).u16(kNamesAt).size(host_size).size(host_at()).at(kNamesAt);
    if (interconnect_size > 0) request.text(interconnect);
    request.at(host_at());
    if (host_size > 0) request.text(host);
  }

  const std::string host, interconnect;
  const size_t host_size, interconnect_size;
};

Connection& daemon_for(const Context& context, const clsssctx* handle, const char* function, uint32_t flags) {
  if (!context.global->is_connected()) {
    CSS_FAIL(CLSSRET_BADARG, "%s: Uninitialized native context(%p), 0x%0x\n", function,
             static_cast<const void*>(handle), flags);
  }
  return context.global->daemon();
}

}  // namespace

uint32_t clssnsLeaseInfo(clsssctx* handle, uint32_t lease, char* host, uint32_t* host_length,
                         char* interconnect, uint32_t* interconnect_length, uint32_t* value,
                         uint32_t* is_leased) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS},
      {kNotFound, CLSSRET_NOTFOUND, 1, "clssnsLeaseInfo: No valid lease for lease(%d)\n"},
      {kOtherStatus, CLSSRET_FAILURE, 0, "clssnsLeaseInfo: Error(%d) acquiring info for lease(%d)\n",
       Tell::status_first}};
  static constexpr Question kLease{kReadLease, "clssnsLeaseInfo: RPC failure, rc(%d)\n", kOutcomes};

  return on<Context>(handle, [&](const Context& context) -> uint32_t {
    if (!host_length || !interconnect_length || !value || !is_leased) return CLSSRET_BADARG;
    Connection& daemon = daemon_for(context, handle, "clssnsLeaseInfo", lease);
    Request request(kLease.type);
    request.u16(96).at(72).u32(lease).at(96);
    const Reply reply = ask(daemon, kLease, std::move(request), {lease});
    const std::string_view its_host = reply.bytes(reply.u32(80), reply.u32(84));
    const std::string_view its_interconnect = reply.bytes(reply.u32(88), reply.u32(92));
    const uint32_t room = std::exchange(*host_length, uint32_t(its_host.size()));
    const uint32_t other_room = std::exchange(*interconnect_length, uint32_t(its_interconnect.size()));
    if (room < its_host.size() || other_room < its_interconnect.size()) return CLSSRET_TOOSMALL;
    if (host) std::memcpy(host, its_host.data(), its_host.size());
    if (interconnect) std::memcpy(interconnect, its_interconnect.data(), its_interconnect.size());
    *value = reply.u32(76);
    *is_leased = reply.u32(68) & 1;
    CSS_TRACE(0, "clssnsLeaseInfo: Lease information(%d/%s/%s/%d/%d) Status(0x%x)\n", int(lease),
              std::string(its_host).c_str(), std::string(its_interconnect).c_str(), int(*value),
              int(*is_leased), reply.u32(68));
    return CLSSRET_SUCCESS;
  });
}

uint32_t clssnsChangeLease(clsssctx* handle, void*, const char* host, const char* interconnect,
                           uint32_t flags) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS, 1, "clssnsChangeLease: lease records changed for (%s/%s)\n"},
      {kInUse, CLSSRET_INUSE, 1, "clssnsChangeLease: node already leased (%s/%s)\n"},
      {kNoRight, CLSSRET_NOACCESS, 0, "clssnsChangeLease: Insufficient perms to lease(%s/%s)\n"},
      {kOtherStatus, CLSSRET_FAILURE, 0, "clssnsChangeLease: error %d leasing (%s/%s)\n",
       Tell::status_first}};
  static constexpr Question kLease{kChangeLease, "clssnsChangeLease: RPC failure, rc %d\n", kOutcomes};

  return on<Context>(handle, [&](const Context& context) {
    Connection& daemon = daemon_for(context, handle, "clssnsChangeLease", flags);
    if (!host && !interconnect) {
      CSS_FAIL(CLSSRET_BADARG, "clssnsChangeLease: privname or hostname not supplied (0x%0x/0x%0x/0x%0x)", 0u,
               0u, flags);
    }
    const TwoNames names(host, interconnect);
    Request request(kLease.type);
    request.u32(76).u32(flags & 3).u32(0);
    names.write(request);
    ask(daemon, kLease, std::move(request), {names.host.c_str(), names.interconnect.c_str()});
  });
}

uint32_t clssnsPurge(clsssctx* handle, const char* host, const char* interconnect, uint32_t flags) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS, 1, "clssnsPurge: lease record purged for (%s/%s)\n"},
      {kNoRight, CLSSRET_NOACCESS, 0, "clssnsPurge: Insufficient permissions to purge (%s/%s)\n"},
      {kNotFound, CLSSRET_NOSTATUS, 1, "clssnsPurge: node to purge not found (%s/%s)\n"},
      {kOtherStatus, CLSSRET_FAILURE, 1, "clssnsPurge: error %d purging node (%s/%s)\n", Tell::status_first}};
  static constexpr Question kPurge{kPurgeLease, "clssnsPurge: RPC failure, rc %d\n", kOutcomes};

  return on<Context>(handle, [&](const Context& context) {
    Connection& daemon = daemon_for(context, handle, "clssnsPurge", flags);
    const TwoNames names(host, interconnect);
    Request request(kPurge.type);
    request.u32(72).u32(flags & 1);
    names.write(request);
    ask(daemon, kPurge, std::move(request), {names.host.c_str(), names.interconnect.c_str()});
  });
}

uint32_t clssnsDelNode(clsssctx* handle, const char* node_name) {
  static constexpr Outcome kOutcomes[] = {
      {kNotFound, CLSSRET_NOTFOUND, 0, "clssnsDelNode: could not find host %s"},
      {kRejected, CLSSRET_BADARG, 0, "clssnsDelNode: Node %s is currently, please unpin it prior to delete"},
      {kInUse, CLSSRET_INUSE, 0, "clssnsDelNode: node %s is not completely down"},
      {kNegativeStatus, CLSSRET_COMM, 0, "clssnsDelNode: bad response message status (%d)",
       Tell::status_first},
      {kOtherStatus, CLSSRET_SUCCESS, 3, "clssnsDelNode: node %s deleted"}};
  static constexpr Question kDelete{kDeleteNode, "clssnsDelNode: RPC failure, rc %d", kOutcomes};

  return on<Context>(handle, [&](const Context& context) {
    if (!node_name) throw Failure(CLSSRET_BADARG);
    CSS_TRACE(3, "clssnsDelNode: Delete node %s", node_name);
    const std::string_view name = node_name;
    Request request(kDelete.type);
    request.u16(64).size(name.size() + 1).u16(64).at(64).text(name);
    ask(context.global->daemon(), kDelete, std::move(request), {node_name});
  });
}

/*
 * Makes a connection to a daemon, and for a TCP address with a local name also looks for the
 * daemon at other addresses of that host. The constructor takes the URL apart and calls connect()
 * once, then again for each URL from AlternateAddresses while the failures hint at a wrong address
 * and the deadline allows. Each failed attempt clears the endpoint and address, so the next one
 * starts from zero. Both belong to the object until release() gives them away, and while it holds
 * the endpoint, the context's `calls` knows of it.
 */
#include "profile/daemon/daemon_connection.h"

#include <algorithm>
#include <utility>

#include "profile/daemon/daemon_address.h"
#include "qvx/zelk.h"
#include "qvx/zelk_attribute.h"
#include "zelk/transport/peer.h"

namespace qvx::profile {
namespace {

constexpr uint32_t kConnectLimit = 10'000, kTransferLimit = 60'000;  // milliseconds

// Other failures, such as a lack of memory or a missing ZELK, would be the same at another
// address, so they end the search.
bool may_be_elsewhere(uint32_t status) {
  return status == CLSKIVEO_COMM_TIMEOUT || status == CLSKIVEO_COMM_ERR;
}

}  // namespace

DaemonConnection::DaemonConnection(const Context& context, const char* url,
                                   const std::shared_ptr<Profile>& profile, uint32_t flags, Deadline deadline)
    : DaemonConnection(context, deadline) {  // so that what was made is released if the rest fails
  const char* wrong = "";
  // Run at once, so that `address` can be const and yet a bad URL is reported with the part that
  // was wrong.
  const auto address = [&] {
    try {
      return DaemonAddress(context, url, wrong);
    } catch (const Failure&) {
      KIVEO_FAIL(context, CLSKIVEO_NO_DAEMON, "Invalid %s in address for Kiveo exchange: \"%s\"", wrong,
                 url ? url : "");
    }
  }();
  KIVEO_TRACE(context_, 3, "Connecting to %s", address.url.c_str());
  const uint32_t level = flags & CLSKIVEOM_BY_PROFILE ? 0 : 4;  // others only look for a daemon
  uint32_t status = connect(address.url, address.scheme, level);
  if (status == CLSKIVEO_OK) return;
  if (!may_be_elsewhere(status) || deadline.passed()) {
    KIVEO_TRACE_RESULT(context_, 0, status, "connect to \"%s\" will not be retried - error",
                       address.url.c_str());
  } else if (!address.is_tcp || !(flags & CLSKIVEOM_ALTERNATES)) {
    KIVEO_TRACE_RESULT(context_, 3, status, "no alt connect to \"%s\" - not tcp or no req",
                       address.url.c_str());
  } else if (!address.has_local_name) {
    KIVEO_TRACE_RESULT(context_, 3, status, "no alt connect to \"%s\" - ip or fqdn name",
                       address.url.c_str());
  } else {
    // Holds references to `address` and the context, so both must outlive it. Without
    // CLSKIVEOM_BY_PROFILE it gets no profile and offers all addresses.
    AlternateAddresses alternates(context_, address, tried_host_,
                                  flags & CLSKIVEOM_BY_PROFILE ? profile : nullptr);
    // The first connect was attempt 1. Each new status decides whether to go on, so a timeout
    // leads to the next address, but CLSKIVEO_ERR stops the loop.
    for (int attempt = 2; may_be_elsewhere(status) && !deadline.passed(); ++attempt) {
      const auto next = alternates.next();
      if (!next) break;
      KIVEO_TRACE(context_, 0, "Connecting to %s (alt conn of %s) attempt#%d", next->c_str(),
                  address.url.c_str(), attempt);
      status = connect(*next, address.scheme, level);
    }
    if (status == CLSKIVEO_OK) return;
  }
  // Callers rely on this one status to mean that the daemon can't be reached; only a lack of
  // memory is kept apart, since it says nothing about the daemon.
  throw Failure(status == CLSKIVEO_MEMORY ? status : uint32_t(CLSKIVEO_NO_DAEMON));
}

DaemonConnection::~DaemonConnection() { close(); }

// May run repeatedly and with nothing made: handles are zeroed as they are destroyed. The endpoint
// leaves the context's list before it is destroyed, so the list doesn't keep a dead handle.
void DaemonConnection::close() {
  context_.calls.remove(endpoint_);
  for (uint64_t* const object : {&endpoint_, &address_}) {
    if (*object) zelkDestroyF(ZELK_HERE, std::exchange(*object, 0), 0);
  }
}

void DaemonConnection::release(uint64_t& endpoint, uint64_t& address) {
  // The context gives up the endpoint as well; the zeros left behind keep the destructor from
  // destroying what the caller now owns.
  context_.calls.remove(endpoint_);
  endpoint = std::exchange(endpoint_, 0);
  address = std::exchange(address_, 0);
}

/// Tries one address. Nothing is left behind after a failure, which is traced at this level.
uint32_t DaemonConnection::connect(const std::string& url, const std::string& scheme, uint32_t level) {
  if (!context_.zelk) {
    KIVEO_TRACE(context_, 0, "ZELK is not initialized - Kiveo messaging cannot be used");
    return CLSKIVEO_ERR;
  }
  const auto fail = [&](uint32_t result, const std::string& call) {
    const uint32_t status = status_of_zelk(result);
    KIVEO_TRACE(context_, level, "ZELK %s (%u) %s", zelkretTranslate(result), result, call.c_str());
    KIVEO_TRACE_RESULT(context_, level, status, "%s to call url \"%s\"",
                       status == CLSKIVEO_COMM_TIMEOUT ? "Timeout while connecting" : "Failed to connect",
                       url.c_str());
    close();
    return status;
  };
  if (const auto result =
          zelkEndpointF(ZELK_HERE, context_.zelk, &endpoint_, scheme.c_str(), ZELK_FRAMED | ZELK_POSTABLE))
    return fail(result, "zelkEndpoint('" + scheme + "')");
  // Entered before the connect, which may wait; if the context has ended, no connect is begun.
  if (!context_.calls.add(endpoint_)) return fail(zelkretConnectionInvalid, "context has ended");
  if (const auto result = zelkAddressF(ZELK_HERE, context_.zelk, &address_, url.c_str(), 0))
    return fail(result, "zelkAddress('" + url + "')");
  // At least 2, so that half of it is still 1 and no limit becomes 0.
  const uint32_t left = deadline_.is_never() ? UINT32_MAX : uint32_t(std::max(deadline_.poll_timeout(), 2));
  // With 6,000 ms left the connect may take 3,000, which leaves time for another address; with
  // 30,000 left the fixed 10,000 applies.
  const uint32_t connect_limit = std::min(kConnectLimit, left / 2);  // the daemon may have other addresses
  const uint32_t transfer_limit = std::min(time_source.length(kTransferLimit), left);
  for (const auto& [name, limit] :
       {std::pair("timeout.syncConnect", connect_limit), std::pair("timeout.syncSend", transfer_limit),
        std::pair("timeout.syncRecv", transfer_limit)}) {
    if (const auto result = zelkSetAttributeNativeF(ZELK_HERE, endpoint_, name, &limit, sizeof limit, 0))
      return fail(result, name);
  }
  if (const auto result = zelkConnectSyncF(ZELK_HERE, endpoint_, address_, 0)) {
    // Read before fail(), which destroys the endpoint. AlternateAddresses needs it to know what
    // was already tried.
    char host[256] = "";
    zelkGetAttributeStringF(ZELK_HERE, endpoint_, "peerHost", host, sizeof host, nullptr, 0);
    tried_host_ = host;
    return fail(result, "zelkConnect(" + scheme + "-" + url + ")");
  }
  // The connection stands, but nothing has been sent yet. CLSKIVEO_ERR also keeps the constructor
  // from trying other addresses.
  if (!zelk::is_trusted_server(endpoint_)) {
    KIVEO_TRACE(context_, 0, "A stranger listens at \"%s\" in the place of a profile daemon", url.c_str());
    close();
    return CLSKIVEO_ERR;
  }
  KIVEO_TRACE(context_, 4, "Connected to %s", url.c_str());
  return CLSKIVEO_OK;
}

}  // namespace qvx::profile

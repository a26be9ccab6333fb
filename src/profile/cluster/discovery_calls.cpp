#include <algorithm>

#include "platform/text.h"
#include "profile/cluster/service_finder.h"
#include "profile/daemon/daemon_call.h"
#include "profile/daemon/daemon_connection.h"
#include "profile/document/profile_call.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clskiveo_discovery.h"
#include "qvx/clskiveo_tools.h"

using namespace qvx;
using namespace qvx::profile;

namespace {

constexpr size_t kLongestUrl = 255;

/// Adds a found service to the caller's list, in the form that he wants.
void add(const Context& context, const Search& search, uint32_t form, Service& found, rdl* results) {
  uint32_t result;
  if (form & CLSKIVEO_FIND_URLS) {
    result = clskiveou_rdlAppendUniqSLE(results, found.text.c_str(), 0);
  } else if (form & CLSKIVEO_FIND_HOSTS) {
    const std::string& host = iequals(search.service, "kiveo") ? found.node : found.host;
    result = clskiveou_rdlAppendUniqSLE(results, host.c_str(), 0);
  } else {
    result = clskiveou_rdlAppendSILE(results, found.identifier.get(), 0);
    if (result == RDRET_OK) found.identifier.release();
  }
  if (result != RDRET_OK && result != RDRET_INTR) {
    KIVEO_TRACE(context, 0, "RD %s (%u) rd error processing find resuls", rdret_ToString(result), result);
  }
}

/// The daemons of a host on other nodes, as addresses to connect to.
std::vector<std::string> remote_urls(const Context& context) {
  std::vector<std::string> urls;
  for (const Service& found : find_services(context, {.hosts = {context.host}})) {
    const bool is_usable = !found.url.empty() && found.url.size() <= kLongestUrl;
    if (is_usable && !iequals(found.host, "localhost")) urls.push_back(found.url);
  }
  return urls;
}

void find_remote_daemon(const Context& context) {
  if (!context.daemons.get(Daemon::remote).empty()) return;
  KIVEO_TRACE(context, 3, "Trying to discover remote kiveod for %s.", context.host.c_str());
  for (const std::string& url : remote_urls(context)) {
    KIVEO_TRACE(context, 3, "Accepting \"%s\" as remote connect for \"%s\"", url.c_str(),
                context.host.c_str());
    const uint32_t status =
        result_of([&] { const DaemonConnection probe(context, url.c_str(), nullptr, CLSKIVEOM_ALTERNATES); });
    if (status == CLSKIVEO_OK) return context.daemons.set(Daemon::remote, url);
    KIVEO_TRACE_RESULT(context, 0, status, "Error trying daemon \"%s\"", url.c_str());
  }
  KIVEO_FAIL(context, CLSKIVEO_NO_DAEMON, "Can't find Kiveo daemon for %s", context.host.c_str());
}

}  // namespace

uint32_t clskiveoDaemonFind(clskiveocx* handle, uint32_t local) {
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__,
                [&] { local ? void(find_local_daemon(*context)) : find_remote_daemon(*context); });
}

uint32_t clskiveo_profileCallSi(clskiveocx* handle, clskiveop* profile, rdsi* daemon, uint32_t type,
                                clskiveop** reply) {
  if (reply) *reply = nullptr;
  const auto context = look_up<Context>(handle);
  std::string text, url;
  const uint32_t status = result_of([&] {
    const std::lock_guard lock(context->discovery_mutex);
    text = text_of(daemon);
    url = url_of(daemon);
    if (url.empty() || context->is_stopped()) throw Failure(CLSKIVEO_ERR);
  });
  if (status != CLSKIVEO_OK) return status;
  return clskiveo_profileCallUrl(handle, profile, url.c_str(), text.c_str(), type, reply);
}

uint32_t clskiveo_findSrv2(clskiveocx* handle, uint32_t limit, uint32_t tries, const char* service,
                           const char* cluster, const char* const* hosts, uint32_t count, uint32_t flags,
                           uint32_t form, rdl* results) {
  if (!results) return CLSKIVEO_ERR;
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&] {
    Search search{.limit = limit, .leaves_out_this_node = (flags & CLSKIVEO_FIND_OTHERS) != 0};
    if (tries) search.tries = tries;
    if (service) search.service = service;
    if (cluster) search.cluster = cluster;
    if (hosts && std::count(hosts, hosts + count, nullptr) > 0) throw Failure(CLSKIVEO_ERR);
    if (hosts) search.hosts.assign(hosts, hosts + count);
    std::vector<Service> services = find_services(*context, search);
    const std::lock_guard lock(context->discovery_mutex);
    for (Service& found : services) add(*context, search, form, found, results);
  });
}

uint32_t clskiveo_findSrv(clskiveocx* context, uint32_t seconds, const char* service, const char* host,
                          uint32_t flags, rdl* results) {
  return clskiveo_findSrv2(context, seconds * 1000, 0, service, nullptr, host ? &host : nullptr, host ? 1 : 0,
                           flags, CLSKIVEO_FIND_URLS, results);
}

void clskiveo_rd_cxWork_Safe(clskiveocx* handle, uint32_t limit) {
  constexpr uint32_t kSlice = 50;
  const auto context = look_up<Context>(handle);
  clsuassertmsg(limit != RD_NO_LIMIT, "invalid API usage");
  if (!context->discovery) return;
  const uint32_t start = time_source.tick(), slice = std::min(limit, kSlice);
  uint32_t code = RDRET_OK;
  do {
    const uint32_t slice_start = time_source.tick();
    {
      const std::lock_guard lock(context->discovery_mutex);
      code = rd_cxWork(context->discovery.get(), slice);
    }
    if (code == RDRET_INTR || code == RDRET_NO_PROVIDERS || code == RDRET_NO_PROVIDERS_FOR_UNIVERSE) break;
    const uint32_t passed = time_source.tick() - slice_start;
    // Others who wait for the mutex get it meanwhile.
    if (limit > kSlice || code != RDRET_OK)
      context->wait(code != RDRET_OK && passed < slice ? slice - passed : 1);
  } while (!context->is_stopped() && limit > kSlice &&
           (limit == UINT32_MAX || time_source.tick() - start < limit));
  KIVEO_TRACE(*context, 6, "RD work returns %s (%u) in %d secs (%d sec gather)", rdret_ToString(code), code,
              int((time_source.tick() - start) / 1000), int(limit / 1000));
}

uint32_t clskiveo_chkHostNameInUnivPart(clskiveocx* handle, rdsi* identifier, const char* host,
                                        uint32_t* match, uint32_t* local) {
  constexpr std::string_view kMarker = " on ", kLocal = "localhost";
  *match = *local = 0;
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&] {
    const std::lock_guard lock(context->discovery_mutex);
    const auto name = field_of(identifier, RDSIT_UNIVPART);
    if (!name) throw Failure(CLSKIVEO_RD_ERR);
    const size_t marker = name->find(kMarker, 1);
    if (marker == name->npos) return;
    std::string_view rest = std::string_view(*name).substr(marker + kMarker.size());
    *local = iequals(rest.substr(0, kLocal.size()), kLocal);
    const std::string_view behind = *local ? rest.substr(kLocal.size()) : "";
    if (behind.starts_with(' ') || behind.starts_with('('))
      rest = behind.substr(std::min<size_t>(2, behind.size()));
    const size_t place = (" " + std::string(rest)).find(" " + std::string(host));  // a word's beginning
    if (place == std::string::npos) return;
    rest.remove_prefix(place + std::string_view(host).size());
    *match = rest.empty() || rest[0] == ' ' || (rest[0] == ')' && *local) ||
             (rest[0] == ':' && rest.size() > 1 && is_digit(rest[1]));
    KIVEO_TRACE(*context, 4, "Check for host %s in \"%s\" lcl=%u match=%u", host, name->c_str(), *local,
                *match);
  });
}

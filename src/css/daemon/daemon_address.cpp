#include "css/daemon/daemon_address.h"

#include "css/daemon/trace.h"
#include "platform/text.h"
#include "qvx/clsu.h"

namespace qvx::css {
namespace {

constexpr int32_t kPortOffset = 100;
constexpr size_t kLongestCluster = 255, kLongestAddress = 637;

/// The value of a variable that only a development environment has; empty without it.
std::string development_setting(const char* name) {
  char value[512];
  size_t size = sizeof value;
  return clsuGetDevEnv(name, value, &size) ? value : "";
}

/// Whether such variables say where daemons are.
bool has_development_settings() {
  return development_setting("QVX_ENVIRON_OPTS") == "true" && development_setting("QVX_CSS_VARS") == "true";
}

int32_t emulated_node() {
  if (development_setting("QVX_NODE_EMULATION") != "true") return 0;
  return to_number<int32_t>(development_setting("CSS_NODENUM")).value_or(0);
}

}  // namespace

std::optional<std::string> clssgcfmtipc(int32_t node, std::string cluster) {
  const auto base = int32_t(clsutcpbase());
  if (base >= 0) {
    const int32_t port = base + kPortOffset + (node == kThisNode ? emulated_node() : node);
    return format("(ADDRESS=(PROTOCOL=tcp)(HOST=127.0.0.1)(PORT=%d))", port);
  }
  if (cluster.empty() && has_development_settings()) cluster = development_setting("CSS_CLUSTERNAME");
  if (cluster.size() > kLongestCluster) cluster.resize(kLongestCluster);
  char host[512];
  if (!clsuhost(host, sizeof host, nullptr)) return std::nullopt;
  std::string address = format("(ADDRESS=(PROTOCOL=ipc)(KEY=QCSSD_LL_%s_%s))", host, cluster.c_str());
  if (address.size() > kLongestAddress) return std::nullopt;
  return address;
}

bool describes_emulation() {
  if (!has_development_settings()) return false;
  const bool has_cluster = !development_setting("CSS_CLUSTERNAME_VCE").empty();
  const bool has_host = !development_setting("RUVO_HOSTNAME_VCE").empty();
  if (!has_cluster) CSS_TRACE(0, "clsss_format_skgxn_ipc: Failure getting cluster name");
  if (!has_host) CSS_TRACE(0, "clsss_format_skgxn_ipc: Failure getting host name");
  return has_cluster && has_host;
}

}  // namespace qvx::css

#include "css/nodes/versions.h"

#include "css/daemon/calls.h"
#include "css/nodes/node_lookup.h"
#include "platform/release.h"
#include "platform/text.h"
#include "qvx/clsu.h"

namespace qvx::css {
namespace {

constexpr uint32_t kFirstActiveVersion = 0x0A100200;  ///< of a cluster that has recorded none
constexpr uint32_t kFirstNodeVersion = 0x0B200000;    ///< of a node that has recorded none
constexpr char kHosts[] = "SYSTEM.version.hostnames";

/// The text of a key; nothing when there is none. `attempt` tells the trace what is tried.
std::optional<std::string> read(const KeyStore& registry, const std::string& key, const char* attempt) try {
  auto value = registry.read(key);
  return value ? std::optional(std::move(value->data)) : std::nullopt;
} catch (const KeyStoreError& error) {
  CSSV_TRACE(0, "Failure %d in trying %s %s\n", int(error.code()), attempt, key.c_str());
  CSSV_FAIL(CLSV_REGISTRY, "prpegra_open_key error %d errorbuf : %s\n", int(error.code()), error.what());
}

/// The answer of the synchronization services. `tell` traces the code of a failure.
template <class Ask, class Tell>
auto answer_to(const Ask& ask, const Tell& tell) {
  decltype(ask()) answer{};
  const uint32_t code = code_of([&] { answer = ask(); });
  if (code == CLSSRET_SUCCESS) return answer;
  tell(int(code));
  throw VersionFailure{CLSV_CSS};
}

uint32_t release_of(const NodeVersion& node, const char* caller) {
  if (const auto release = to_release(node.version)) return *release;
  CSSV_FAIL(CLSV_INVALID, "%s: SV [%s] for node %s is invalid.", caller, node.version.c_str(),
            node.host.c_str());
}

/// A cluster older than this does not record the versions of all hosts.
void check_active_version(const KeyStore& registry) {
  const std::string version = active_version(registry);
  const auto release = to_release(version);
  if (!release)
    CSSV_FAIL(CLSV_INVALID, "clsv_cluster_consistent_offline: AV [%s] is invalid.", version.c_str());
  if (*release < kFirstNodeVersion) {
    CSSV_FAIL(CLSV_INVALID,
              "clsv_cluster_consistent_offline: OFFLINE flag is passed and the current AV [%s] is less than "
              "11.2. Not supported.",
              version.c_str());
  }
}

std::string local_host() {
  char host[512];
  if (clsuhost(host, sizeof host, nullptr)) return host;
  CSSV_FAIL(CLSV_INVALID, "clsv_cluster_consistent_offline: Failed to retrieve the local hostname.");
}

/// What `find` answers in the registry. `tell` traces why there is nothing.
template <class Find, class Tell>
auto must_find(const Find& find, const Tell& tell) {
  try {
    if (auto found = find()) return *std::move(found);
    tell(int(KeyTrouble::no_such_key), "no such key");
  } catch (const KeyStoreError& error) {
    tell(int(error.code()), error.what());
  }
  throw VersionFailure{CLSV_REGISTRY};
}

std::vector<std::string> hosts_in(const KeyStore& registry) {
  return must_find([&] { return registry.subkeys(kHosts); },
                   [](int code, const char* details) {
                     CSSV_TRACE(0,
                                "clsv_cluster_consistent_offline: Failed to open the version root key [%s]. "
                                "Retval:[%d]. Details:[%s]",
                                kHosts, code, details);
                   });
}

uint32_t release_of_host(const KeyStore& registry, const std::string& host) {
  const std::string key = kHosts + ("." + host);
  const KeyValue version = must_find(
      [&] { return registry.read(key); },
      [&](int code, const char* details) {
        CSSV_TRACE(0,
                   "clsv_cluster_consistent_offline: Failed to open key [%s] from PEGRA. Retval:[%d] "
                   "Details:[%s]",
                   key.c_str(), code, details);
      });
  if (const auto release = to_release(version.data)) return *release;
  CSSV_FAIL(CLSV_INVALID, "clsv_cluster_consistent_offline: SV [%s] retrieved from key [%s] is invalid.",
            version.data.c_str(), key.c_str());
}

}  // namespace

std::string active_version(const KeyStore& registry) {
  if (registry.kind() == StoreKind::local)
    CSSV_TRACE(0, "clsvactversion:4: Retrieving Active Version from local storage.");
  const auto recorded = read(registry, "SYSTEM.version.activeversion", "to open AV key");
  const std::string version = recorded ? *recorded : release_text(kFirstActiveVersion);
  CSSV_TRACE(3, "Vorel active version on the cluster in [%s]\n", version.c_str());
  return version;
}

bool is_upgrade_forced(const KeyStore& registry) {
  const bool is_forced = read(registry, "SYSTEM.version.activeversion.force", "open key").has_value();
  CSSV_TRACE(3, "The cluster upgrade state is [%s].", is_forced ? "FORCED" : "NORMAL");
  return is_forced;
}

std::string local_version(const KeyStore& registry) {
  constexpr char kKey[] = "SYSTEM.version.localhost";
  if (auto version = read(registry, kKey, "to open SV key")) return *std::move(version);
  CSSV_FAIL(CLSV_REGISTRY, "Failure %d in trying to open SV key %s\n", int(KeyTrouble::no_such_key), kKey);
}

NodeVersion version_of_node(const KeyStore& registry, Global& global, const std::string& name) {
  constexpr size_t kLongestName = 255;
  const std::string node = lower(name);
  const uint32_t number = answer_to(
      [&] {
        if (node.size() > kLongestName) throw Failure(CLSSRET_BADARG);
        return number_of_node(global, NameKind::node, node);
      },
      [&](int code) { CSSV_TRACE(0, "Failure %d in clssnsqanum for node %s\n", code, node.c_str()); });
  NodeVersion found;
  found.host = answer_to([&] { return name_of_node(global, NameKind::host, number); },
                         [&](int code) {
                           CSSV_TRACE(0, "Failure %d in clssnshostbynodenum for node %s nodenum %d", code,
                                      node.c_str(), int(number));
                         });
  auto version = read(registry, kHosts + ("." + found.host), "to open SV key");
  if (!version)
    version = read(registry, format("SYSTEM.version.node_numbers.node%u", number), "to open SV key");
  found.version = version ? *version : release_text(kFirstNodeVersion);
  return found;
}

void visit_nodes(const KeyStore& registry, Global& global, NodeQuery query, std::optional<uint32_t> except,
                 const char* caller, const VersionVisitor& visit) {
  const std::vector<bool> nodes = answer_to(
      [&] { return list_nodes(global.daemon(), query); },
      [&](int code) { CSSV_TRACE(0, "%s: Failed in clssnsNodeList. CSS retval:[%d]", caller, code); });
  for (uint32_t node = 0; node < nodes.size(); ++node) {
    if (!nodes[node] || node == except) continue;
    const std::string name = answer_to(
        [&] { return name_of_node(global, NameKind::node, node); },
        [&](int code) {
          CSSV_TRACE(0, "%s: Failed in clssnsqname for node %d. CSS retval:[%d]", caller, int(node), code);
        });
    const NodeVersion found = version_of_node(registry, global, name);
    if (!visit(found.host, release_of(found, caller))) return;
  }
}

void visit_hosts(const KeyStore& registry, bool without_this_one, const VersionVisitor& visit) {
  check_active_version(registry);
  const std::string except = without_this_one ? local_host() : "";
  for (const std::string& host : hosts_in(registry)) {
    if (!iequals(host, except) && !visit(host, release_of_host(registry, host))) return;
  }
}

}  // namespace qvx::css

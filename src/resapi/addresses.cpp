#include <cstring>
#include <optional>
#include <string>

#include "platform/environment.h"
#include "platform/text.h"
#include "qvx/clsu.h"
#include "resapi/texts.h"
#include "resapi/trace.h"

using namespace qvx::resapi;

namespace {

constexpr char kUnit[] = "clsvorelcon";
constexpr size_t kAddressSize = 256;
constexpr size_t kLongestKey = 64;
constexpr size_t kLongestName = 256;

enum class Order { host_first, key_first };

bool is_on(const char* variable) { return qvx::iequals(qvx::env(variable, 16).value_or(""), "true"); }

std::optional<std::string> local_host() {
  char name[kLongestName + 1];
  return clsuhost(name, sizeof name, nullptr) ? std::optional<std::string>(name) : std::nullopt;
}

uint32_t refuse(uint32_t result, const char* reason) {
  VOREL_TRACE(nullptr, 1, "clsvorel_getconnstr_internal %s", reason);
  return result;
}

/// In a development environment several clusters share a machine, so their keys hold more than the daemon's
/// name.
uint32_t make_developer_key(std::string& key, const char* node, Order order) {
  VOREL_TRACE(nullptr, 2, "clsvorel_getconnstr_internal dev_env");
  const std::string cluster = qvx::env("CSS_CLUSTERNAME").value_or("");
  if (cluster.size() > kLongestName) return refuse(CLSVOREL_NO_ADDRESS, "no clustername");
  if (node && std::strlen(node) > kLongestName) return refuse(CLSVOREL_NO_ADDRESS, "too long name");
  const auto host = node ? node : local_host();
  if (!host) return refuse(CLSVOREL_NO_ADDRESS, "no nodename");

  const bool emulated = is_on("QVX_NODE_EMULATION") && key != "qvx_vorelqs";
  const std::string middle = emulated ? "_" : "_" + cluster + "_";
  key = order == Order::host_first ? *host + middle + key : key + middle + *host;
  if (key.size() <= kLongestKey) return CLSVOREL_OK;
  return refuse(CLSVOREL_KEY_TOO_LONG, emulated ? "emulated, too long key" : "not emulated, key too long");
}

uint32_t clsvorel_getconnstr_internal(char* address, const char* key, uint32_t port_offset, const char* node,
                                      Order order) {
  VOREL_TRACE(nullptr, 3, "Entering clsvorel_getconnstr_internal");
  if (!address || !key) return CLSVOREL_NO_ADDRESS;
  return with_memory(CLSVOREL_NO_ADDRESS, [&]() -> uint32_t {
    const int32_t base = int32_t(clsutcpbase());
    if (base > 0) {
      VOREL_TRACE(nullptr, 2, "clsvorel_getconnstr_internal %s specified", node ? "node" : "port");
      const std::string text = qvx::format("(ADDRESS=(PROTOCOL=tcp)(HOST=%s)(PORT=%d))",
                                           node ? node : "127.0.0.1", int(uint32_t(base) + port_offset));
      return qvx::put(address, kAddressSize, text) ? CLSVOREL_OK : CLSVOREL_KEY_TOO_LONG;
    }
    std::string name = key;
    if (is_on("PEGRA_DEVELOPER_ENV")) {
      const uint32_t result = make_developer_key(name, node, order);
      if (result != CLSVOREL_OK) return result;
    }
    if (name.size() > kLongestKey) return refuse(CLSVOREL_KEY_TOO_LONG, "key too long");
    qvx::put(address, kAddressSize, "(ADDRESS=(PROTOCOL=IPC)(KEY=" + name + "))");
    VOREL_TRACE(nullptr, 3, "Exiting clsvorel_getconnstr_internal");
    return CLSVOREL_OK;
  });
}

}  // namespace

uint32_t clsvorel_getconnstr(char* address, const char* key, uint32_t port_offset) {
  VOREL_TRACE_CALL(nullptr);
  return clsvorel_getconnstr_internal(address, key, port_offset, nullptr, Order::host_first);
}

uint32_t clsvorel_getconnstrinverted(char* address, const char* key, uint32_t port_offset) {
  VOREL_TRACE_CALL(nullptr);
  return clsvorel_getconnstr_internal(address, key, port_offset, nullptr, Order::key_first);
}

uint32_t clsvorel_getconnstr_remote(char* address, const char* key, uint32_t port_offset, const char* node) {
  return clsvorel_getconnstr_internal(address, key, port_offset, node, Order::host_first);
}

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>

#include "platform/handle_table.h"
#include "platform/registry/key_store.h"
#include "platform/text.h"
#include "qvx/clsrtenu.h"

using namespace qvx;

namespace {

constexpr uint32_t kBadArgument = 501;
constexpr uint32_t kNoMemory = 502;
constexpr uint32_t kRegistryFailed = 504;
constexpr uint32_t kNoHandle = 506;

constexpr char kHostsKey[] = "DATABASE.TENU_HOSTS";

auto& handles() { return HandleTable<clsrtenucx, const KeyStore>::only(); }

struct Host {
  std::string name;
  std::vector<uint16_t> ports;
};

/// The leading digits as a number, of which a port keeps the lower half.
uint16_t port_number(std::string_view text) {
  uint64_t number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return uint16_t(number);
}

Host read_host(const KeyStore& store, const std::string& host_key) {
  const std::string key = std::string(kHostsKey) + "." + host_key;
  const auto name = store.read(key);
  const auto ports = name ? store.read(key + ".PORT") : std::nullopt;
  if (!ports) return {};
  Host host{name->data, {}};
  std::string_view rest = ports->data;
  for (;;) {
    rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
    if (rest.empty()) return host;
    const std::string_view port = rest.substr(0, rest.find(' '));
    host.ports.push_back(port_number(port));
    rest.remove_prefix(port.size());
  }
}

/// Memory that the caller gives back through one of the release functions; null for none.
template <class Item>
Item* allocate(size_t count) {
  if (count == 0) return nullptr;
  if (void* const memory = std::calloc(count, sizeof(Item))) return static_cast<Item*>(memory);
  throw std::bad_alloc();
}

void release(clsrtenuent** entries, size_t count) {
  for (size_t i = 0; i < count && entries[i]; ++i) {
    std::free(entries[i]->host);
    std::free(entries[i]);
  }
  std::free(entries);
}

template <class Work>
uint32_t on_registry(uint32_t* registry_result, Work work) {
  *registry_result = 0;
  try {
    work();
    return 0;
  } catch (const KeyStoreError& error) {
    *registry_result = error.code();
    return kRegistryFailed;
  } catch (const std::bad_alloc&) {
    return kNoMemory;
  }
}

}  // namespace

uint32_t clsrtenu_init(clsrtenucx** handle, uint32_t* registry_result) {
  if (!handle || !registry_result) return kBadArgument;
  *handle = nullptr;
  return on_registry(registry_result, [&] { *handle = handles().add(std::make_shared<const KeyStore>(3)); });
}

uint32_t clsrtenu_cln(clsrtenucx* handle) { return handles().remove(handle) ? 0 : kNoHandle; }

uint32_t clsrtenu_get_port(clsrtenucx* handle, const char* host, uint16_t** ports, uint32_t* count,
                           uint32_t* registry_result) {
  const auto store = handles().find(handle);
  if (!store || !host || !ports || !count || !registry_result) return kBadArgument;
  *ports = nullptr;
  *count = 0;
  return on_registry(registry_result, [&] {
    std::string key = lower(host);
    std::replace(key.begin(), key.end(), '.', '!');
    const Host found = read_host(*store, key);
    *ports = allocate<uint16_t>(found.ports.size());
    std::copy(found.ports.begin(), found.ports.end(), *ports);
    *count = uint32_t(found.ports.size());
  });
}

uint32_t clsrtenu_release_port(clsrtenucx* handle, uint16_t* ports) {
  if (!handle || !ports) return kBadArgument;
  std::free(ports);
  return 0;
}

uint32_t clsrtenu_get_tenucfg(clsrtenucx* handle, clsrtenuent*** entries, uint32_t* count,
                              uint32_t* registry_result) {
  const auto store = handles().find(handle);
  if (!store || !entries || !count || !registry_result) return kBadArgument;
  *entries = nullptr;
  *count = 0;
  return on_registry(registry_result, [&] {
    std::vector<Host> hosts;
    size_t total = 0;
    for (const std::string& key : store->subkeys(kHostsKey).value_or(std::vector<std::string>())) {
      hosts.push_back(read_host(*store, key));
      total += hosts.back().ports.size();
    }
    clsrtenuent** const all = allocate<clsrtenuent*>(total);
    size_t made = 0;
    try {
      for (const Host& host : hosts) {
        for (const uint16_t port : host.ports) {
          all[made] = allocate<clsrtenuent>(1);
          clsrtenuent& entry = *all[made++];
          entry = {::strdup(host.name.c_str()), port};
          if (!entry.host) throw std::bad_alloc();
        }
      }
    } catch (...) {
      release(all, made);
      throw;
    }
    *entries = all;
    *count = uint32_t(total);
  });
}

uint32_t clsrtenu_release_tenucfg(clsrtenucx* handle, clsrtenuent** entries, int32_t count) {
  if (!handle || !entries) return kBadArgument;
  release(entries, size_t(std::max(count, 0)));
  return 0;
}

#include <algorithm>

#include "platform/text.h"
#include "profile/core/tools.h"
#include "profile/document/host_networks.h"
#include "profile/document/profile_call.h"

using namespace qvx;
using namespace qvx::profile;

static_assert(sizeof(clskiveox_netintf) == 528 && sizeof(clskiveox_haipinfo) == 32, "callers keep them");

namespace {

using OpenNetworks = HandleTable<clskiveoxhi, HostNetworks>;

template <class Work>
uint32_t on_networks(clskiveoxhi* handle, const char* function, const Work& work) {
  const auto networks = look_up<HostNetworks>(handle);
  return traced(networks->context(), function, [&] { return work(*networks); });
}

/// A name as the networks of a host are found by; empty for all hosts.
std::string host_of(const char* name) { return name && std::string_view(name) != "*" ? name : ""; }

/// The networks that count for a host: its own or else those of all hosts.
HostNetworks networks_for(const std::shared_ptr<Profile>& profile, const char* name) {
  try {
    return HostNetworks(profile, name ? host_of(name) : profile->context().host, false);
  } catch (const Failure& failure) {
    if (failure.status != CLSKIVEO_NOT_FOUND) throw;
    return HostNetworks(profile, "", false);
  }
}

}  // namespace

uint32_t clskiveox_prfGetHostNetInfo(clskiveop* handle, const char* host, uint32_t create,
                                     clskiveoxhi** networks, uint32_t* count, uint32_t* has_own) {
  if (networks) *networks = nullptr;
  if (count) *count = 0;
  if (has_own) *has_own = 0;
  return on_profile(handle, __func__, [&](Profile&) {
    const auto opened = std::make_shared<HostNetworks>(look_up<Profile>(handle), host_of(host), create);
    if (count) *count = opened->count();
    if (has_own) *has_own = opened->has_own();
    if (networks) *networks = OpenNetworks::only().add(opened);
  });
}

void clskiveox_prfFreeHostNetInfo(clskiveoxhi* handle) {
  on_networks(handle, __func__, [&](HostNetworks& networks) {
    OpenNetworks::only().remove(handle);
    networks.tidy();
  });
}

uint32_t clskiveox_prfDelHostNetInfo(clskiveoxhi* handle) {
  return on_networks(handle, __func__, [&](HostNetworks& networks) {
    OpenNetworks::only().remove(handle);
    networks.remove_all();
  });
}

uint32_t clskiveox_prfGetNetIntf(clskiveoxhi* handle, uint32_t index, clskiveox_netintf* network) {
  *network = {};
  return on_networks(handle, __func__, [&](const HostNetworks& networks) -> uint32_t {
    const auto found = networks.read(index, 0);
    if (!found) return CLSKIVEO_NOT_FOUND;
    *network = *found;
    return CLSKIVEO_OK;
  });
}

uint32_t clskiveox_prfGetNetIntfs(clskiveop* handle, const char* host, uint64_t use, uint64_t* count,
                                  clskiveox_netintf* networks) {
  if (!count) return CLSKIVEO_ERR;
  if (networks) std::fill_n(networks, *count, clskiveox_netintf{});
  return on_profile(handle, __func__, [&](const Profile& profile) -> uint32_t {
    const HostNetworks opened = networks_for(look_up<Profile>(handle), host);
    uint64_t found = 0;
    for (uint32_t i = 0; i < opened.count(); ++i) {
      const auto network = opened.read(i, use);
      if (!network) continue;
      if (networks && found == *count) {
        KIVEO_TRACE(profile.context(), 0, "getnetifinfo[%d] failed. Interface enumeration stopped", int(i));
        return CLSKIVEO_BUFSIZ;
      }
      if (networks) networks[found] = *network;
      ++found;
    }
    *count = found;
    return CLSKIVEO_OK;
  });
}

uint32_t clskiveox_prfGetNetAttrVal(clskiveoxhi* handle, uint32_t index, const char* name,
                                    const char** value) {
  if (value) *value = nullptr;
  return on_networks(handle, __func__, [&](HostNetworks& networks) -> uint32_t {
    if (!name) return CLSKIVEO_ERR;
    const char* const found = networks.kept_value(index, name);
    if (value) *value = found;
    return found ? CLSKIVEO_OK : CLSKIVEO_NOT_FOUND;
  });
}

uint32_t clskiveox_prfSetNetAttrVal(clskiveoxhi* handle, uint32_t index, uint32_t create, const char* name,
                                    const char* value) {
  return on_networks(handle, __func__, [&](HostNetworks& networks) {
    if (!name) throw Failure(CLSKIVEO_ERR);
    networks.set_value(index, create, name, value);
  });
}

uint32_t clskiveox_prfSetNetIntf(clskiveoxhi* handle, uint32_t index, uint32_t create,
                                 const clskiveox_netintf* network) {
  return on_networks(handle, __func__, [&](HostNetworks& networks) {
    network ? networks.set(index, create, *network) : networks.remove(index);
  });
}

uint32_t clskiveox_prfDelNet(clskiveoxhi* handle, uint32_t index) {
  return on_networks(handle, __func__, [&](HostNetworks& networks) { networks.remove(index); });
}

uint32_t clskiveox_prfGetOvrHostNames(clskiveop* handle, char*** names, uint32_t* count) {
  constexpr size_t kLongestName = 256;
  if (names) *names = nullptr;
  if (count) *count = 0;
  return on_profile(handle, __func__, [&](Profile& profile) {
    xml::Node* const section = only_element(profile.context(), profile.root(), "Network-Profile");
    const auto networks = section ? elements(*section, "HostNetwork") : std::vector<xml::Node*>();
    if (networks.empty()) {
      KIVEO_FAIL(profile.context(), CLSKIVEO_NOT_FOUND, "profile %p has no/empty %s section",
                 static_cast<void*>(&profile), "HostNetwork");
    }
    std::vector<std::string> found;
    for (const xml::Node* const one : networks) {
      const xml::Node* const name = one->find_attribute("HostName");
      if (name && !name->value().empty() && name->value() != "*") {
        found.push_back(name->value().substr(0, kLongestName));
      }
    }
    if (names && !found.empty()) *names = static_cast<char**>(block_of_texts(profile.context(), found));
    if (count) *count = uint32_t(found.size());
  });
}

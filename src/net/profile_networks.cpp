#include "net/profile_networks.h"

#include <utility>

#include "net/context.h"
#include "net/failure.h"
#include "net/selection.h"
#include "platform/clock.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clskiveo_network.h"
#include "qvx/clsu.h"

namespace qvx::net {
namespace {

constexpr uint32_t kKeepTime = 30'000;  // milliseconds

std::string text_of_uses(uint64_t uses) {
  constexpr std::pair<uint64_t, const char*> kNames[] = {{CLSKIVEO_NET_PUBLIC, "public"},
                                                         {CLSKIVEO_NET_INTERCONNECT, "cluster_interconnect"},
                                                         {CLSKIVEO_NET_STORAGE, "storage"}};
  std::string text;
  for (const auto& [use, name] : kNames) {
    if (uses & use) text.append(text.empty() ? "" : ",").append(name);
  }
  return text;
}

/// The open networks of a host, or of all hosts.
struct OpenNetworks {
  OpenNetworks() = default;
  OpenNetworks(const OpenNetworks&) = delete;
  ~OpenNetworks() {
    if (handle) clskiveox_prfFreeHostNetInfo(handle);
  }

  uint32_t open(clskiveop* profile, const char* host) {
    return clskiveox_prfGetHostNetInfo(profile, host, 0, &handle, &count, nullptr);
  }

  clskiveoxhi* handle = nullptr;
  uint32_t count = 0;
};

void open_networks(const Context& context, clskiveop* profile, OpenNetworks& networks) {
  char host[256];
  uint32_t result = CLSKIVEO_NOT_FOUND;
  if (clsuhost(host, sizeof host, nullptr)) result = networks.open(profile, host);
  const char* failure = "error getting network information";
  if (result == CLSKIVEO_NOT_FOUND) {
    result = networks.open(profile, nullptr);
    failure = result == CLSKIVEO_NOT_FOUND ? "no network information found"
                                           : "error getting gen network information";
  }
  if (result == CLSKIVEO_OK) return;
  trace(&context, 1, "%s, grv %u", failure, result);
  throw Failure{clsretFail, "clsinet_IntReadKiveo"};
}

}  // namespace

ProfileNetworks::~ProfileNetworks() {
  forget_profile();
  if (service_) clskiveo_Term(service_);
}

void ProfileNetworks::forget_profile() {
  if (profile_) clskiveo_profileDestroy(std::exchange(profile_, nullptr));
}

void ProfileNetworks::start() {
  if (service_) return;
  const uint32_t threads = context_.flags & CLSINET_INIT_THREADED ? CLSKIVEO_THREADED | CLSKIVEO_THREADS : 0;
  clskiveoinitparams parameters{};
  parameters.callbacks = &context_.callbacks();
  const uint32_t result =
      clskiveo_Init(&service_, CLSKIVEO_NO_ALERTS | threads, CLSKIVEO_PEER, 0, &parameters);
  if (result == CLSKIVEO_OK) return;
  trace(&context_, 1, "Failed to initialize clskiveo context grv %u", result);
  throw Failure{clsretFail, "clsinet_clskiveocx"};
}

void ProfileNetworks::fetch(uint32_t flags) {
  const bool may_be_kept =
      context_.flags & CLSINET_INIT_PROFILE_CACHE && !(flags & CLSINET_FLAG_NO_PROFILE_CACHE);
  if (profile_ && may_be_kept && tick_ms() - fetched_ < kKeepTime) return;
  forget_profile();
  if (flags & CLSINET_FLAG_OFFLINE_PROFILE) {
    const uint32_t result = clskiveo_getCachedProfileEx(service_, 1, 0, &profile_);
    if (result != CLSKIVEO_OK && result != CLSKIVEO_NO_PROFILE)
      trace(&context_, 4, "failed to retrieve offline profile, grv %u", result);
  }
  if (!profile_) {
    constexpr uint32_t kSilentToDaemon = 3;
    const uint32_t result = clskiveo_getProfileEx(service_, kSilentToDaemon, &profile_);
    if (result != CLSKIVEO_OK) {
      trace(&context_, 1, "failed to retrieve Kiveo profile, grv %u", result);
      throw Failure{clsretFail, "clsinet_IntReadKiveoProfile"};
    }
  }
  fetched_ = tick_ms();
}

InterfaceEntries ProfileNetworks::read(uint32_t flags) {
  start();
  fetch(flags);
  OpenNetworks networks;
  open_networks(context_, profile_, networks);
  InterfaceEntries definitions;
  for (uint32_t i = 0; i < networks.count; ++i) {
    clskiveox_netintf network;
    const uint32_t result = clskiveox_prfGetNetIntf(networks.handle, i, &network);
    if (result != CLSKIVEO_OK) {
      trace(&context_, 1, "failed to read net info for idx %u, grv %s (%u)", i, clskiveo_getErrStr(result),
            result);
      continue;
    }
    const std::string name = network.adapter;
    definitions.emplace_back(InterfaceTexts{.net = network.address,
                                            .ifname = name.find(':') == name.npos ? with_labels(name) : name,
                                            .use = text_of_uses(network.use)});
  }
  return definitions;
}

}  // namespace qvx::net

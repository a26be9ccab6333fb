/*
 * Finds the cluster's name, the daemon's address built from it, and the cluster's unique id.
 * Values of a development environment come first; otherwise the name is read from the environment
 * and the id from the cluster's profile. Inner steps report trouble by throwing Failure, which
 * zelklibGetClusterGuid turns into an empty optional.
 */
#include "zelk/core/cluster.h"

#include "platform/environment.h"
#include "platform/text.h"
#include "qvx/clskiveo_daemon.h"
#include "qvx/clskiveo_profile.h"
#include "qvx/clsu.h"
#include "zelk/core/failure.h"
#include "zelk/core/process.h"
#include "zelk/core/trace.h"

namespace qvx::zelk {
namespace {

constexpr size_t kMostText = 1023, kMostId = 48;

/// Empty outside of a development environment.
std::string development_env(const char* name, size_t most) {
  // One more than most, for the terminator. The zeros make the text read as empty if the call
  // writes nothing.
  std::string text(most + 1, '\0');
  size_t size = text.size();
  clsuGetDevEnv(name, text.data(), &size);
  return text.c_str();
}

clskiveocx* zelklibKiveoInit(const Work& work) {
  clskiveocx* client = nullptr;
  const uint32_t result = clskiveo_Init(&client, 0, CLSKIVEO_PEER, 0, nullptr);
  if (result != CLSKIVEO_OK) refuse(work, zelkretFail, "failed to initialize kiveo context grv %u", result);
  return client;
}

clskiveop* zelklibKiveoGetProfile(const Work& work, clskiveocx* client) {
  clskiveop* profile = nullptr;
  // The cached profile is tried first, and no failure of it is final. Having none is expected and
  // passes silently; other results are traced before the second attempt, which does throw.
  uint32_t result = clskiveo_getCachedProfileEx(client, 1, 0, &profile);
  if (result == CLSKIVEO_OK) return profile;
  if (result != CLSKIVEO_NO_PROFILE)
    ZELK_TRACE(work, kFieldOwn, 1, "failed to retrieve offline profile, grv %u", result);
  result = clskiveo_getProfileEx(client, 1, &profile);
  if (result != CLSKIVEO_OK) refuse(work, zelkretFail, "failed to retrieve offline profile, grv %u", result);
  return profile;
}

}  // namespace

std::string zelklibGetClusterName() {
  constexpr size_t kMostSwitch = 30;
  // Both switches must say "true", in upper or lower case. CSS_CLUSTERNAME then decides alone: if
  // it is empty, ZELK_CLUSTERNAME isn't asked.
  const auto is_on = [](const char* name) { return iequals(development_env(name, kMostSwitch), "true"); };
  if (is_on("QVX_ENVIRON_OPTS") && is_on("QVX_CSS_VARS"))
    return development_env("CSS_CLUSTERNAME", kMostText);
  return env("ZELK_CLUSTERNAME", kMostText).value_or("");
}

std::string zelklibGetDaemonAddress() {
  const std::string address = "ipc://zelkd_" + zelklibGetHostName(), cluster = zelklibGetClusterName();
  return cluster.empty() ? address : address + "_" + cluster;
}

// Relies on client_ being declared before profile_: the client exists when the profile is fetched,
// is ended if that throws, and outlives the profile on destruction.
ClusterProfile::ClusterProfile(const Work& work)
    : client_(zelklibKiveoInit(work), clskiveo_Term),
      profile_(zelklibKiveoGetProfile(work, client_.get()), clskiveo_profileDestroy) {}

std::optional<std::string> zelklibGetClusterGuid(const Work& work) try {
  std::string id = development_env("ZELK_CLUSTER_GUID", kMostId);
  if (!id.empty()) return id;
  const ClusterProfile profile(work);
  // 13 is the length of "Kiveo-Profile"; the other length drops the terminator that sizeof counts.
  constexpr clsxutil_step kRoot{"Kiveo-Profile", 13, CLSKIVEO_PROFILE_URI, sizeof CLSKIVEO_PROFILE_URI - 1,
                                0};
  const char* text = nullptr;
  const uint32_t result =
      clskiveo_profileGetXmlAttrValRef(profile.get(), &text, nullptr, "ClusterUId", &kRoot, nullptr);
  if (result != CLSKIVEO_OK) refuse(work, zelkretFail, "failed to get cluster GUID ret %u", result);
  // Copied while the profile is still alive, as it is destroyed on return.
  id = text;
  // 48 characters still fit. An id of 49 is traced with its length and given up as empty, not cut
  // short.
  if (id.size() > kMostId) {
    ZELK_TRACE(work, kFieldOwn, 0, "failed to save cluster guid %s, %u, %u", id.c_str(),
               unsigned(kMostId + 1), unsigned(id.size()));
    return "";
  }
  if (!id.empty()) ZELK_TRACE(work, kFieldOwn, 0, "retrieved cluster guid %s", id.c_str());
  return id;
} catch (const Failure&) {
  return std::nullopt;
}

}  // namespace qvx::zelk

/*
 * Works out by which multicast groups, and whether by broadcast, peers are looked for.
 * find_gathering reads the settings from the cluster's profile and gathering_from turns them into
 * a Gathering. Groups and modes get their defaults separately, so settings may give the one and
 * leave out the other.
 */
#include "zelk/ha/gathering.h"

#include <memory>
#include <string>

#include "net/address.h"
#include "zelk/core/cluster.h"
#include "zelk/core/failure.h"
#include "zelk/core/trace.h"

namespace qvx::zelk::ha {
namespace {

constexpr size_t kMostGroups = 5;
constexpr const char* kUsualGroups[] = {"224.0.0.251", "230.0.1.0"};

std::vector<std::string> groups_in(const Work& work, const clskiveox_haipinfo* settings) {
  std::vector<std::string> groups;
  const uint32_t count = settings ? settings->count : 0;
  // Stops at five groups. With a count of 7, entries 0 to 4 are taken, and the trace below tells
  // 7, the number configured.
  for (uint32_t i = 0; i < count && groups.size() < kMostGroups; ++i)
    groups.push_back(settings->multicast[i]);
  if (count > groups.size())
    ZELK_TRACE(work, kFieldHa, 0, "skipping extra multicast addresses, num %u", count);
  if (groups.empty()) {
    ZELK_TRACE(work, kFieldHa, 0, "configuring default multicast addresses");
    groups.assign(std::begin(kUsualGroups), std::end(kUsualGroups));
  }
  return groups;
}

}  // namespace

Gathering gathering_from(const Work& work, const clskiveox_haipinfo* settings) {
  const std::vector<std::string> groups = groups_in(work, settings);
  // Other bits are dropped first, so settings with none of these two count as having no mode and
  // get both.
  uint32_t modes = settings ? settings->boot_modes & (CLSKIVEO_BOOT_MULTICAST | CLSKIVEO_BOOT_BROADCAST) : 0;
  if (modes == 0) {
    ZELK_TRACE(work, kFieldHa, 0, "configuring default bootstrap communications modes");
    modes = CLSKIVEO_BOOT_MULTICAST | CLSKIVEO_BOOT_BROADCAST;
  }
  const bool has_multicast = modes & CLSKIVEO_BOOT_MULTICAST, has_broadcast = modes & CLSKIVEO_BOOT_BROADCAST;
  ZELK_TRACE(work, kFieldHa, 0, "configuring bootstrap communications using:  %s%s%s",
             has_broadcast ? "broadcast" : "", has_broadcast && has_multicast ? " and " : "",
             has_multicast ? "multicast" : "");

  Gathering gathering;
  for (size_t i = 0; i < groups.size(); ++i) {
    ZELK_TRACE(work, kFieldHa, 0, "mcast address[ %2u ]  %s", unsigned(i), groups[i].c_str());
    const auto address = net::parse_address(groups[i]);
    // What isn't an IPv4 address is traced but left out. Without the multicast mode the list stays
    // empty, whatever was configured.
    if (has_multicast && address && address->type == CLSINET_IPV4) gathering.groups.push_back(*address);
  }
  gathering.uses_broadcast = has_broadcast;
  return gathering;
}

Gathering find_gathering(const Work& work) try {
  const ClusterProfile profile(work);
  clskiveox_haipinfo* settings = nullptr;
  const uint32_t result = clskiveox_prfGetNetHAIPInfo(profile.get(), 0, &settings);
  if (result == CLSKIVEO_NOT_FOUND) {
    ZELK_TRACE(work, kFieldHa, 2, "No network info configured in KIVEO, using defaults");
  } else if (result != CLSKIVEO_OK) {
    ZELK_TRACE(work, kFieldHa, 2, "Failed to read network info from KIVEO grv (%u)", result);
  }
  const auto release = [&profile](clskiveox_haipinfo* read) { profile.release(read); };
  // Declared after the profile, so the settings are released while the profile that releases them
  // still exists.
  const std::unique_ptr<clskiveox_haipinfo, decltype(release)> owner(settings, release);
  return gathering_from(work, settings);
} catch (const Failure&) {
  // A Failure on the way counts as no settings at all, so the defaults hold.
  return gathering_from(work, nullptr);
}

}  // namespace qvx::zelk::ha

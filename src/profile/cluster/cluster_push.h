#pragma once

#include <functional>

#include "profile/cluster/remote_hosts.h"
#include "profile/document/profile.h"

namespace qvx::profile {

/// Returns the new profile. It may be made of the cluster's, which is null when no host has told its own.
/// What this throws ends the push before anything is sent.
using MakeChange = std::function<clskiveop*(clskiveop* common)>;

/// Does the work of clskiveo_vorel_ensuredSignAndPush for the cluster that `local` names. When not all hosts
/// can be asked for their profiles, the change is made, but isn't sent.
uint32_t push_change(const std::shared_ptr<Context>& context, clskiveop* local, const MakeChange& make_change,
                     HostNames hosts, clskErr** errors, uint32_t* pushed);

/// Fails as a push would when the daemon of a host isn't found, which takes half a minute.
void find_all(const std::shared_ptr<Context>& context, clskiveop* local, HostNames hosts);

/// What the hosts of a cluster say of their profiles.
struct Survey {
  bool all_agree = false;    ///< those that have answered
  bool is_complete = false;  ///< all have
};

/// Asks the hosts of the cluster that `local` names whether their profiles are so. A node may be
/// away or busy for long, so nobody waits for those that can't be found within a second or don't answer soon.
Survey ask_all(const std::shared_ptr<Context>& context, clskiveop* local, HostNames hosts,
               const std::function<bool(Profile&)>& is_so);

}  // namespace qvx::profile

#pragma once

#include <span>

#include "profile/cluster/remote_hosts.h"

namespace qvx::profile {

/// Which of the profiles that hosts have is the cluster's. There is one at least, and all answers have
/// theirs.
///
/// A push that ended on the way leaves its profile with some hosts. When one of them was away while the
/// others went on, its version may be as high as theirs, or higher. So what most hosts have counts, unless a
/// newer one can have come from it: then the others were away.
size_t common_profile(std::span<const RemoteHosts::Answer> answers);

}  // namespace qvx::profile

#pragma once

#include <vector>

#include "qvx/clskiveo_network.h"
#include "zelk/ha/packet.h"

namespace qvx::zelk::ha {

/// How peers are found that nobody knows.
struct Gathering {
  std::vector<Address> groups;  ///< multicast
  bool uses_broadcast = false;
};

/// What the cluster's profile says, or what holds without it (null).
Gathering gathering_from(const Work& work, const clskiveox_haipinfo* settings);

/// What holds for this node. Hold no lock.
Gathering find_gathering(const Work& work);

}  // namespace qvx::zelk::ha

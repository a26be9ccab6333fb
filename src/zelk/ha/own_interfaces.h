#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "qvx/clsinet_netdata.h"
#include "zelk/core/work.h"
#include "zelk/ha/paths.h"

namespace qvx::zelk::ha {

// The network functions (qvx/clsinet.h) with their traces among those of `work`, as long as that lives. Both
// answer a code of qvx/clsret.h.
uint32_t start_network(const Work& work, uint32_t flags, std::shared_ptr<clsinetctx>& network);
uint32_t find_private(const std::shared_ptr<clsinetctx>& network, std::shared_ptr<clsinet_netdata>& found);

/// Finds the interfaces of this host by which the cluster's nodes reach each other. None when they can't be
/// told now. For one thread.
using InterfaceFinder = std::function<std::vector<Interface>()>;

/// Makes the one that looks at this host, for as long as `work` lives. Tests put another one in its place.
extern std::function<InterfaceFinder(const Work& work)> make_interface_finder;

}  // namespace qvx::zelk::ha

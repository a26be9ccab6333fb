#pragma once

#include <functional>
#include <vector>

#include "zelk/core/work.h"
#include "zelk/ha/paths.h"

namespace qvx::zelk::ha {

/// Finds the interfaces of this host by which the cluster's nodes reach each other. None when they can't be
/// told now. For one thread.
using InterfaceFinder = std::function<std::vector<Interface>()>;

/// Makes the one that looks at this host, for as long as `work` lives. Tests put another one in its place.
extern std::function<InterfaceFinder(const Work& work)> make_interface_finder;

}  // namespace qvx::zelk::ha

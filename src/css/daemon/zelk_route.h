#pragma once

#include "css/daemon/link.h"

namespace qvx::css {

/// The way to the daemon over the communication library: all links share one connection to it.
std::unique_ptr<Route> make_zelk_route(bool threaded);

}  // namespace qvx::css

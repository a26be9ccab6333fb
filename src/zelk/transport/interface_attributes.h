#pragma once

#include "zelk/engine/module.h"

namespace qvx::zelk {

/// What is known of the Ethernet interface that an address names or that an endpoint is bound to. Each read
/// asks the kernel anew.
std::span<const Attribute> interface_attributes();

}  // namespace qvx::zelk

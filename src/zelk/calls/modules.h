#pragma once

#include <span>

#include "zelk/engine/module.h"

namespace qvx::zelk {

/// All modules, in the order in which they are searched.
std::span<const ModuleRow* const> all_modules();

}  // namespace qvx::zelk

#pragma once

#include <span>

#include "zelk/engine/module.h"

namespace qvx::zelk {

/// All modules, in the order in which they are searched.
std::span<const ModuleRow* const> all_modules();

/// Makes their table, or waits for another thread that does: a process forked meanwhile would wait for ever.
/// Otherwise the first start of the library makes it.
void make_modules();

}  // namespace qvx::zelk

#pragma once

#include "zelk/engine/module.h"

namespace qvx::zelk {

/// The module that carries endpoints named "zelkha://HOST:PORT" over the high-availability layer.
std::span<const ModuleRow> zelkha_rows();

}  // namespace qvx::zelk

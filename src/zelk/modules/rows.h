#pragma once

#include "zelk/engine/module.h"

namespace qvx::zelk {

std::span<const ModuleRow> base_rows();
std::span<const ModuleRow> head_rows();
std::span<const ModuleRow> shared_memory_rows();
std::span<const ModuleRow> null_rows();
std::span<const ModuleRow> example_rows();
std::span<const ModuleRow> packet_rows();
std::span<const ModuleRow> clsc_rows();
std::span<const ModuleRow> mux_rows();
std::span<const ModuleRow> clsa_rows();

}  // namespace qvx::zelk

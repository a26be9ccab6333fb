#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace qvx::css {

constexpr int32_t kThisNode = -1;

/// The address of a node's daemon as the older message layer writes it: a port of its own for each node, or a
/// key when the base port is negative. Nothing when this host has no name, or a very long one.
std::optional<std::string> clssgcfmtipc(int32_t node, std::string cluster = {});

/// Whether the environment describes an emulated cluster. Traces what is missing.
bool describes_emulation();

}  // namespace qvx::css

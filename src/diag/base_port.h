#pragma once

#include <cstdint>

#include "qvx/clsu.h"

namespace qvx {

inline constexpr int32_t kBasePort = 61000;

/// The TCP port of a daemon of this host. A base below 0 means local names, and is none for daemons that have
/// no such name.
inline int32_t local_port(int32_t offset) {
  const auto base = int32_t(clsutcpbase());
  return (base < 0 ? kBasePort : base) + offset;
}

}  // namespace qvx

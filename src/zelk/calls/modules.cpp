#include "zelk/calls/modules.h"

#include <vector>

#include "zelk/modules/rows.h"
#include "zelk/transport/network.h"

namespace qvx::zelk {

std::span<const ModuleRow* const> all_modules() {
  static const auto& rows = *[] {
    auto* const all = new std::vector<const ModuleRow*>;
    for (const auto module : {base_rows(), head_rows(), network_rows(), null_rows(), example_rows()}) {
      for (const ModuleRow& row : module) all->push_back(&row);
    }
    return all;
  }();
  return rows;
}

}  // namespace qvx::zelk

#include "zelk/calls/modules.h"

#include <vector>

#include "platform/immortal.h"
#include "zelk/modules/rows.h"
#include "zelk/transport/network.h"

namespace qvx::zelk {

std::span<const ModuleRow* const> all_modules() {
  static Immortal<std::vector<const ModuleRow*>> rows([] {
    std::vector<const ModuleRow*> all;
    for (const auto module : {base_rows(), head_rows(), network_rows(), null_rows(), example_rows(),
                              packet_rows(), clsc_rows(), clsa_rows(), mux_rows()}) {
      for (const ModuleRow& row : module) all.push_back(&row);
    }
    for (const ModuleRow& row : shared_memory_rows()) all.push_back(&row);
    return all;
  }());
  return *rows;
}

}  // namespace qvx::zelk

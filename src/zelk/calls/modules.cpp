#include "zelk/calls/modules.h"

#include <vector>

#include "platform/immortal.h"
#include "zelk/core/process.h"
#include "zelk/ha/module.h"
#include "zelk/modules/rows.h"
#include "zelk/transport/network.h"

namespace qvx::zelk {

namespace {

std::vector<const ModuleRow*> collect(bool uses_high_availability) {
  std::vector<const ModuleRow*> all;
  const auto add = [&](std::span<const ModuleRow> rows) {
    for (const ModuleRow& row : rows) all.push_back(&row);
  };
  for (const auto module :
       {base_rows(), head_rows(), network_rows(), null_rows(), example_rows(), packet_rows(), clsc_rows(),
        clsa_rows(), shared_memory_rows(), zelk_rows(),
        uses_high_availability ? zelkha_rows() : zelkha_pass_through_rows(), mux_rows()}) {
    add(module);
  }
  return all;
}

struct Modules {
  const std::vector<const ModuleRow*> usual = collect(false), over_layer = collect(true);
};

const Modules& both() {
  static Immortal<Modules> modules;
  return *modules;
}

}  // namespace

void make_modules() { both(); }

std::span<const ModuleRow* const> all_modules() {
  return zelklibGetPassthrough() ? both().usual : both().over_layer;
}

}  // namespace qvx::zelk

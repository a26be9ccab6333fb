#include "zelk/calls/bootstrap.h"

#include <bit>

#include "platform/environment.h"
#include "qvx/zelk.h"
#include "zelk/core/cluster.h"
#include "zelk/core/trace.h"

namespace qvx::zelk {
namespace {

constexpr const char* kComponents[] = {"css", "evm", "vorel", "pegra", "kiveo", "mdns", "ctss", "qruvod"};

constexpr const char* kPassthrough = "ZELKD_PASSTHROUGH";

}  // namespace

LayerChoice::LayerChoice() : passthrough_(env(kPassthrough)) {}

void LayerChoice::restore() const {
  if (passthrough_) {
    set_env(kPassthrough, passthrough_->c_str());
  } else {
    unset_env(kPassthrough);
  }
}

std::string zelkCheckBootstrapHA(const Work& work, uint32_t flags) {
  const auto chosen = uint32_t(zelklibEnvInt("ZELK_BOOTSTRAP_HA").value_or(0));
  const uint32_t starting = flags / ZELK_FIRST_COMPONENT;
  if (!(chosen & starting)) return "";
  const auto first = size_t(std::countr_zero(starting));
  if (first >= std::size(kComponents)) {
    refuse(work, zelkretFail, "unable to determine HA component name flags %x, boot %x", flags, chosen);
  }
  const char* const component = kComponents[first];
  if (!set_env(kPassthrough, "false"))
    refuse(work, zelkretFail, "failed to force bootstrap mode for %s", component);
  ZELK_TRACE(work, kFieldGeneral, 0, "forced bootstrap HA mode for %s", component);
  return component;
}

void zelkSetupBootstrapHA(Work& work, const Library& library) {
  constexpr size_t kMostName = 255;  // as the other processes have it
  const bool has_layer = library.flags & ZELK_THREADED;
  if (library.bootstrap_component.empty() || !has_layer) return;
  const std::string cluster = zelklibGetClusterName();
  std::string name = library.bootstrap_component + "_";
  if (cluster.size() <= kMostName && !cluster.empty()) name += cluster + "_";
  name += "bootstrap_ha";
  const auto set = [&](const char* attribute, const std::string& value) {
    zelkInternalSetAttribute(work, *library.first, zelktypeString, attribute, value.c_str(),
                             uint32_t(value.size()));
  };
  set("haName", name);
  set("haBootstrap", "true");
}

}  // namespace qvx::zelk

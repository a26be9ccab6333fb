#pragma once

#include <optional>
#include <string>

#include "zelk/engine/library.h"

namespace qvx::zelk {

// ZELK_BOOTSTRAP_HA names components that talk to each other before there is a daemon, over the
// high-availability layer. `flags`: those of zelkInitializeF, which say who starts the library.

/// What the environment said of the layer when this was made: for a start that fails.
class LayerChoice {
 public:
  LayerChoice();
  void restore() const;

 private:
  const std::optional<std::string> passthrough_;
};

/// Before the modules are chosen: has them use the layer. Answers the component, or nothing.
std::string zelkCheckBootstrapHA(const Work& work, uint32_t flags);

/// Gives the layer the name by which the component's processes find each other.
void zelkSetupBootstrapHA(Work& work, const Library& library);

}  // namespace qvx::zelk

#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "zelk/core/diagnostics.h"
#include "zelk/engine/context.h"

namespace qvx::zelk {

/// The library while it is started: process-global slot 18.
struct Library {
  explicit Library(const clscb* callbacks, uint32_t flags)
      : settings(zelkReadTunables()), diagnostics(settings, callbacks), flags(flags) {}

  const Settings settings;
  const Diagnostics diagnostics;
  const uint32_t flags;
  std::shared_ptr<Context> first;               ///< owns the library's own objects
  std::atomic<uint64_t> high_availability = 0;  ///< the layer's context; only when started for threads
  std::string bootstrap_component;
};

/// Null while the library isn't started.
std::shared_ptr<Library> library();
void set_library(std::shared_ptr<Library> library);

/// The same, or refused.
std::shared_ptr<Library> zelkFetchGlobal(const Work& work);

}  // namespace qvx::zelk

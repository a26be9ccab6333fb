#pragma once

#include <atomic>
#include <memory>
#include <mutex>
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
  std::string bootstrap_component;              ///< that the layer works for without a daemon; mostly nothing

  // What the module "zelk" finds out when it is first needed.
  struct OwnAddress {
    std::mutex mutex{};  ///< held for as long as it takes
    std::string text{};
  } own_address;  ///< of this host in the cluster's private network
};

/// Null while the library isn't started.
std::shared_ptr<Library> library();
void set_library(std::shared_ptr<Library> library);
/// For the only thread of a forked process: here the library isn't started.
void leave_library_to_parent();
/// The same where it goes on: nobody finds out anything for it any more.
void leave_searches_to_parent();

/// The same, or refused.
std::shared_ptr<Library> zelkFetchGlobal(const Work& work);

}  // namespace qvx::zelk

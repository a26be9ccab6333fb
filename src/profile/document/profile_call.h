#pragma once

#include "profile/core/calls.h"
#include "profile/document/profile.h"

namespace qvx::profile {

using Profiles = HandleTable<clskiveop, Profile>;

/// Does the work of an exported function on a profile.
template <class Work>
uint32_t on_profile(clskiveop* handle, const char* function, const Work& work) {
  if (!handle) return CLSKIVEO_ERR;
  const auto profile = look_up<Profile>(handle);
  return traced(profile->context(), function, [&] { return work(*profile); });
}

/// Hands a profile out.
inline clskiveop* add_profile(std::shared_ptr<Profile> profile) {
  return Profiles::only().add(std::move(profile));
}

}  // namespace qvx::profile

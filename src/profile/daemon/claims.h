#pragma once

#include <string>

#include "profile/document/profile.h"

namespace qvx::profile {

/// What a message to a daemon says of its sender and of the profile that it's about. "*" stands for any
/// value.
struct Claims {
  std::string host = {};
  std::string cluster = {};
  std::string authority = {};
  std::string version = {};
};

/// Fills in what is empty: from the context and, if there is one, from the profile. Throws Failure when that
/// names no cluster or has no version.
void complete(Claims& claims, const Context& context, Profile* profile);

}  // namespace qvx::profile

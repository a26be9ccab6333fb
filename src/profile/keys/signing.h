#pragma once

#include "profile/document/profile.h"
#include "profile/keys/security.h"

namespace qvx::profile {

/// What signs or verifies: the context's own keys or, if there is one, a key of the caller's.
using CallersKey = const clsxsecCK*;

/// Who of `identities` (bits) signed the profile: CLSKIVEO_SIG_VALPEER or CLSKIVEO_SIG_VALAUTH, or why it
/// must not be believed. CLSKIVEO_OK when nobody was asked for.
uint32_t verify(Profile& profile, uint32_t identities, CallersKey key = nullptr);

/// Whether a profile may be sent to a daemon, or handed out when it came from one: it's signed, and has the
/// cluster's name and the version that the caller names, if any. Throws Failure.
void verify_for_call(Profile& profile, const char* cluster, const char* version);

/// A copy with one signature. Throws Failure.
Profile signed_copy(const Profile& profile, uint32_t identity, CallersKey key = nullptr);

/// The digest that a profile was signed with: equal profiles have the same one. Empty without a signature.
std::string signed_digest(Profile& profile);

}  // namespace qvx::profile

#pragma once

#include <cstdlib>
#include <optional>
#include <string>

#include "support/temp_dir.h"
#include "support/test_identity.h"

namespace qvx {

/// A home of the profile service with a node's folders for wallets and cached profiles. The environment names
/// it as long as it exists; a daemon that a test plays gets an address of its own.
class ProfileHome {
 public:
  ProfileHome();
  ProfileHome(const ProfileHome&) = delete;
  ~ProfileHome();

  /// "wallets/peer" or "profiles/pa": one of the node's folders.
  std::string folder(const std::string& name) const;

  /// Writes the wallets of the peer and the authority, who trust each other.
  void add_wallets();
  const TestIdentity& peer() const { return *peer_; }
  const TestIdentity& authority() const { return *authority_; }

  /// `profile_text(content, attributes)`, signed by the peer.
  std::string signed_profile(const std::string& content, const std::string& attributes = "") const;

 private:
  // Goes with the test's state directory, also when the process ends on the way.
  TempDir home_{std::getenv("QVX_STATE_DIR")};
  std::optional<TestIdentity> peer_, authority_;
};

/// A profile without a signature: the document element with these attributes (and its usual ones) and what
/// stands in it. The prefixes "kp" and "sp" are declared.
std::string profile_text(const std::string& content = "", const std::string& attributes = "");

}  // namespace qvx

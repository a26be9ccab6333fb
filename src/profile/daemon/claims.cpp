#include "profile/daemon/claims.h"

#include "profile/keys/key_provider.h"

namespace qvx::profile {
namespace {

constexpr int kNoCluster = 2319, kNoVersion = 2320;
constexpr char kAny[] = "*";

void fill(std::string& claim, const std::string& value) {
  if (claim.empty()) claim = value.empty() ? kAny : value;
}

std::string authority_name(uint32_t identity) {
  const bool has_name = identity == CLSKIVEO_PEER || identity == CLSKIVEO_AUTHORITY;
  return has_name ? subject_of(identity, CLSKIVEO_KEY_NONE) : "";
}

}  // namespace

void complete(Claims& claims, const Context& context, Profile* profile) {
  fill(claims.host, context.host);
  fill(claims.authority, authority_name(context.identity));
  if (profile && claims.cluster.empty()) {
    const std::string* const name = profile->value("ClusterName");
    if (!name) {
      context.alert(kNoCluster);
      throw Failure(CLSKIVEO_BAD_PROFILE);
    }
    claims.cluster = *name;
  }
  fill(claims.cluster, kAny);
  if (profile && claims.version.empty()) {
    try {
      claims.version = *profile->sequence().text;
    } catch (const Failure&) {
      context.alert(kNoVersion);
      throw;
    }
  }
  fill(claims.version, kAny);
}

}  // namespace qvx::profile

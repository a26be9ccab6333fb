/*
 * Checks how the address of the local daemon and the id of the cluster are put together from
 * environment variables and a profile. set_environment() comes first in each case, so that nothing
 * of the caller's environment or of an earlier case plays a part.
 */
#include "zelk/core/cluster.h"

#include <cstdlib>

#include "support/profile_home.h"
#include "zelk/zelk_fixture.h"

namespace qvx::zelk {
namespace {

using Environment = std::vector<std::pair<const char*, std::string>>;

/// Has these variables, and no others of those that matter.
void set_environment(const Environment& variables) {
  for (const char* const name :
       {"ZELK_HOST_NAME", "ZELK_CLUSTERNAME", "ZELK_CLUSTER_GUID", "RUVO_DEVELOPMENT_ENVIRONMENT",
        "QVX_ENVIRON_OPTS", "QVX_CSS_VARS", "CSS_CLUSTERNAME"})
    ::unsetenv(name);
  ::setenv("ZELK_HOST_NAME", "alpha", 1);
  for (const auto& [name, value] : variables) ::setenv(name, value.c_str(), 1);
}

// ZELK_CLUSTERNAME counts unless options, variables and development are all set; then
// CSS_CLUSTERNAME takes its place. In the last case that one is missing, and the name ends with
// the host: the own name is not used in its stead.
TEST(Cluster, NamesTheDaemonOfThisHost) {
  const std::pair<const char*, std::string> development{"RUVO_DEVELOPMENT_ENVIRONMENT", "true"},
      options{"QVX_ENVIRON_OPTS", "TRUE"}, variables{"QVX_CSS_VARS", "true"}, own{"ZELK_CLUSTERNAME", "own"},
      other{"CSS_CLUSTERNAME", "other"};
  const std::pair<Environment, const char*> cases[] = {
      {{}, "ipc://zelkd_alpha"},
      {{own, other}, "ipc://zelkd_alpha_own"},
      {{own, other, options, variables}, "ipc://zelkd_alpha_own"},
      {{own, other, options, development}, "ipc://zelkd_alpha_own"},
      {{own, other, options, variables, development}, "ipc://zelkd_alpha_other"},
      {{own, options, variables, development}, "ipc://zelkd_alpha"},
  };
  for (const auto& [environment, address] : cases) {
    set_environment(environment);
    EXPECT_EQ(zelklibGetDaemonAddress(), address);
  }
}

TEST(Cluster, HasAnIdInItsProfile) {
  const Started library;
  const Work work(LibraryContext::silent());
  set_environment({});
  ProfileHome home;
  home.add_wallets();
  EXPECT_EQ(zelklibGetClusterGuid(work), std::nullopt);

  // 48 characters are the most an id may have. One of 49 or of none gives an empty text, while a
  // missing attribute gives no value.
  const std::string longest(48, 'x');
  const std::pair<std::string, std::optional<std::string>> cases[] = {
      {" ClusterUId=\"" + longest + "\"", longest},
      {" ClusterUId=\"" + longest + "x\"", ""},
      {" ClusterUId=\"\"", ""},
      {"", std::nullopt},
  };
  for (const auto& [attributes, id] : cases) {
    write_file(home.folder("profiles/peer/profile.xml"), profile_text("", attributes));
    EXPECT_EQ(zelklibGetClusterGuid(work), id) << attributes;
  }
  ::setenv("ZELK_CLUSTER_GUID", "given", 1);
  // The variable is ignored until the development environment is set too; the last profile written
  // has no id either.
  EXPECT_EQ(zelklibGetClusterGuid(work), std::nullopt);
  ::setenv("RUVO_DEVELOPMENT_ENVIRONMENT", "true", 1);
  EXPECT_EQ(zelklibGetClusterGuid(work), "given");
}

}  // namespace
}  // namespace qvx::zelk

#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "support/neighbour_host.h"
#include "support/profile_daemon.h"
#include "support/profile_home.h"

// Daemons as they run in a cluster: on two hosts, each with its wallets, its profile and its profile daemon.

// The thread sanitizer lets no process that was forked beside threads have any of its own.
#ifndef __SANITIZE_THREAD__

namespace qvx {
namespace {

/// What the service of this host's profile needs, with nothing that only a development environment has.
class Node {
 public:
  explicit Node(const std::string& host) {
    EXPECT_EQ(::unshare(CLONE_NEWUTS) + ::sethostname(host.data(), host.size()), 0);
    ::setenv("QVX_STATE_DIR", state_.path().c_str(), 1);
    home_.emplace();
    for (const char* variable : {"QVX_ENVIRON_OPTS", "T_RUVO_WORK", "CSS_CLUSTERNAME"}) ::unsetenv(variable);
    home_->add_wallets();
    const std::string networks =
        "<kp:Network-Profile><kp:HostNetwork id=\"gen\" HostName=\"*\">"
        "<kp:Network id=\"n1\" IP=\"10.1.0.0\" Adapter=\"eth0\" Use=\"cluster_interconnect\"/>"
        "<kp:Network id=\"n2\" IP=\"10.1.0.0\" Adapter=\"peer0\" Use=\"cluster_interconnect\"/>"
        "</kp:HostNetwork></kp:Network-Profile>";
    const std::string profile = home_->signed_profile(networks, " ClusterUId=\"cluster\"");
    daemon_.emplace(ProfileDaemon::reply(CLSKIVEOM_OK, profile));
  }

  /// What a daemon prints until it has ended.
  std::string run(const std::string& argument) const {
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/programs";
    FILE* const output = ::popen((folder / ("background_daemon " + argument)).c_str(), "r");
    std::string text;
    for (int next = std::fgetc(output); next != EOF; next = std::fgetc(output)) text += char(next);
    EXPECT_EQ(::pclose(output), 0);
    return text;
  }

 private:
  const TempDir state_{std::getenv("QVX_STATE_DIR")};
  std::optional<ProfileHome> home_;
  std::optional<ProfileDaemon> daemon_;
};

TEST(BackgroundTest, DaemonsOfTwoHostsTalkAndEnd) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  ::setenv("ZELK_BOOTSTRAP_HA", "1", 1);
  const NeighbourHost beta([](const auto& ready) {
    const Node node("beta");
    ready();
    EXPECT_EQ(node.run(""), "done\n");
    return testing::Test::HasFailure();
  });
  const Node alpha("alpha");
  EXPECT_EQ(alpha.run("beta"), "done\n");
}

// The address sanitizer's own locks may be taken for ever in a process that was forked beside busy threads.
#ifndef __SANITIZE_ADDRESS__
TEST(BackgroundTest, DaemonBeginsAnewWhenItIsLate) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  ::setenv("ZELK_BOOTSTRAP_HA", "1", 1);
  const Node node("alpha");
  EXPECT_EQ(node.run("late"), "done\n");
}
#endif

}  // namespace
}  // namespace qvx

#endif

// Two nodes of a cluster that have nothing in common but the network and the cluster's keys.

#include <sys/mount.h>

#include <thread>

#include "cluster_node.h"
#include "platform/clock.h"
#include "profile_fixture.h"
#include "qvx/clskiveo_cluster.h"
#include "qvx/clskiveo_signature.h"
#include "registrations.h"
#include "support/neighbour_host.h"
#include "support/responder.h"

namespace qvx::profile_test {
namespace {

/// Leaves the host for one named "node1", whose resolver knows only the names in files.
bool leave_host(const TempDir& files) {
  write_file(files.file("names"), "hosts: files\n");
  return enter_network_namespace() && ::unshare(CLONE_NEWNS | CLONE_NEWUTS) == 0 &&
         ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
         ::mount(files.file("names").c_str(), "/etc/nsswitch.conf", nullptr, MS_BIND, nullptr) == 0 &&
         ::sethostname("node1", 5) == 0;
}

/// A node with a responder, a state directory and a profile daemon of its own.
class Host {
 public:
  Host(const std::string& name, const std::string& profile)
      : responder_(Responder::make_here(name)), state_(std::getenv("QVX_STATE_DIR")) {
    for (const char* variable : {"QVX_STATE_DIR", "QUARVEX_HOME"})
      ::setenv(variable, state_.path().c_str(), 1);
    for (const char* variable : {"QVX_ENVIRON_OPTS", "T_RUVO_WORK", "CSS_CLUSTERNAME"}) ::unsetenv(variable);
    node_.emplace(profile, Manner::takes, "tcp://0.0.0.0");
    registrations_.emplace().add("clu", name, node_->port());
    EXPECT_EQ(clskiveo_Init(&context_, CLSKIVEO_THREADED, CLSKIVEO_PEER, 0, nullptr), 0u);
  }
  ~Host() { clskiveo_Term(context_); }

  std::string profile() const { return node_->profile(); }

  clskiveop* read(const std::string& text) const {
    clskiveop* profile = nullptr;
    EXPECT_EQ(clskiveo_makeProfile(context_, &profile), 0u);
    EXPECT_EQ(clskiveo_profileSetXmlText(profile, text.c_str()), 0u);
    return profile;
  }

  /// Whether the daemons of both hosts have the profile that this one's has.
  bool finds_it_everywhere() const {
    const char* const hosts[] = {"node1", "node2"};
    clskiveop* const own = read(profile());
    const uint32_t status = clskiveo_vorel_checkHosts(context_, own, 2, hosts, nullptr, 0);
    clskiveo_profileDestroy(own);
    return status == CLSKIVEO_OK;
  }

 private:
  const std::unique_ptr<Responder> responder_;
  const TempDir state_;
  std::optional<Node> node_;
  std::optional<Registrations> registrations_;
  clskiveocx* context_ = nullptr;
};

/// Tries for a minute: the responders may be slow.
bool comes_true(const std::function<bool()>& condition) {
  const Deadline deadline = Deadline::after(std::chrono::minutes(1));
  while (!condition()) {
    if (deadline.passed()) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  }
  return true;
}

TEST(TwoHosts, FindEachOtherAndShareOneProfile) {
  const TempDir files;
  if (!leave_host(files)) GTEST_SKIP() << "only root can make hosts with networks of their own";
  ProfileHome home;
  home.add_wallets();
  const std::string nodes = home.folder("../");
  std::filesystem::copy(nodes + "node1", nodes + "node2", std::filesystem::copy_options::recursive);
  const std::string profile = home.signed_profile("");

  const NeighbourHost neighbour([&](const std::function<void()>& ready) {
    if (::unshare(CLONE_NEWUTS) != 0 || ::sethostname("node2", 5) != 0) return 1;
    ip("link set lo up");
    const Host host("node2", profile);
    // Anybody can announce another daemon for it.
    const Node stranger(profile, Manner::refuses_all, "tcp://0.0.0.0");
    Registrations strangers;
    strangers.add("clu", "node2", stranger.port());
    ready();
    const auto is_changed = [&] { return host.profile().find(" New=") != std::string::npos; };
    const bool is_well = comes_true(is_changed) && comes_true([&] { return host.finds_it_everywhere(); });
    write_file(files.file("answer"), is_well ? "yes" : "no");
    ::pause();  // while the other one looks for it
    return 0;
  });
  const Host host("node1", profile);
  clskiveop *const old_profile = host.read(profile), *const new_profile = host.read(profile);
  ASSERT_EQ(clskiveo_profileSetXmlAttrVal(new_profile, "1", "New", &kRoot, nullptr), 0u);
  EXPECT_TRUE(comes_true([&] {
    const char* const hosts[] = {"node1", "node2"};
    uint32_t pushed = 0;
    clskiveo_vorel_ensuredSignAndPush(old_profile, new_profile, 2, hosts, nullptr, &pushed);
    return pushed == 1;
  }));
  EXPECT_TRUE(comes_true([&] { return host.finds_it_everywhere(); }));
  EXPECT_TRUE(comes_true([&] { return !read_file(files.file("answer")).empty(); }));
  EXPECT_EQ(read_file(files.file("answer")), "yes");
  clskiveo_profileDestroy(old_profile);
  clskiveo_profileDestroy(new_profile);
}

}  // namespace
}  // namespace qvx::profile_test

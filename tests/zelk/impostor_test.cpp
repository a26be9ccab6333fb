#include "support/impostor.h"

#include <gtest/gtest.h>

#include <thread>

#include "zelk/zelk_fixture.h"

namespace qvx::zelk {
namespace {

/// Whom a server of root's lets in that asks for accounts.
class Daemon {
 public:
  explicit Daemon(const char* address)
      : listener_(make_listener(context_, (std::string("clsc://") + address).c_str(), ZELK_AUTHENTICATED)) {
    EXPECT_EQ(zelkSetAttributeStringF(ZELK_HERE, listener_, "authRepository", "/auth", 5, 0), 0u);
    set_number(listener_, "timeout.syncAccept", 1500);
  }

  std::string client() const {
    Handle accepted;
    const uint32_t code = zelkAcceptSyncF(ZELK_HERE, listener_, accepted.place(), 0);
    return code == zelkretTimeout ? "nobody" : text_of(accepted, "userName");
  }

 private:
  const Started library_;
  const Handle context_ = make_context(), listener_;
};

TEST(Impostor, IsNoClientOfRoots) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  for (const Deception& deception : kDeceptions) {
    if (deception.daemon == kLocalDaemon) continue;  // "clsc://" has none
    const Daemon daemon(deception.daemon);
    const std::jthread impostor([&] { deception(); });
    EXPECT_EQ(daemon.client(), "nobody") << deception.what;
  }
}

TEST(Impostor, IsNoClientOfRootsFromAnotherHost) {
  if (!enter_network_namespace()) GTEST_SKIP() << "only root can make a network namespace";
  const NeighbourHost neighbour(deceive_from_another_host);
  EXPECT_EQ(Daemon(kDaemon).client(), "nobody");
}

}  // namespace
}  // namespace qvx::zelk

/*
 * Drives one wallet through a killed writer, a shortage of descriptors, a foreign user, a session
 * without a terminal and a symbolic link in its place, and checks what can be read from it
 * afterwards. The fixture opens a context for each test; store() and stored() write and read the
 * one alias that the tests share. Calls under changed limits, users or sessions run in a child
 * process, so that the parent keeps its context and can look at the result undisturbed.
 */
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>

#include "platform/state_dir.h"
#include "qvx/clswwlm.h"
#include "support/child.h"
#include "support/kill_at_call.h"

using namespace qvx;

namespace {

struct RegistryWalletInTrouble : testing::Test {
  RegistryWalletInTrouble() { EXPECT_EQ(initialize(), 0u); }
  ~RegistryWalletInTrouble() override { clsw_Terminate(context, 0); }

  uint32_t initialize() {
    return clsw_Initialize(&context, nullptr, error, sizeof error, CLSW_CLUSTER | CLSW_OWN_SECURITY);
  }

  uint32_t store(const char* secret, uint32_t flags = CLSW_CREATE) {
    return clswwlm_ManageWallet(context, "DOLMARUSER", nullptr, "alias", secret, 0, flags, error,
                                sizeof error);
  }

  // A failed query answers with its error text in place of the secret, so a comparison with "old"
  // or "new" fails and shows the reason.
  std::string stored() {
    char secret[512] = "";
    uint32_t length = sizeof secret;
    const uint32_t result = clswwlm_QueryWallet(context, "DOLMARUSER", nullptr, "alias", secret, &length,
                                                CLSWWLM_GIVE_SECRET, error, sizeof error);
    return result ? error : secret;
  }

  clswctx* context;
  char error[512] = "";
};

TEST_F(RegistryWalletInTrouble, KeepsTheOldOrTheNewSecretWhenItsWriterIsKilled) {
  // A trial run with an empty action: where calls can't be intercepted it throws, and the test is
  // skipped rather than failed.
  try {
    kill_at_call(1, [] {});
  } catch (const std::runtime_error& reason) {
    GTEST_SKIP() << reason.what();
  }
  ASSERT_EQ(store("old"), 0u);
  // Each round kills the writer one call later. The loop ends when the writer gets through
  // unharmed, which is why "new" must be found behind it.
  for (uint32_t call = 1; kill_at_call(call, [&] { store("new"); }); ++call) {
    const std::string found = stored();
    ASSERT_TRUE(found == "old" || found == "new") << call << ": " << found;
    // Without "old" back in place the next round could not tell an untouched secret from a written
    // one.
    if (found == "new") {
      ASSERT_EQ(store("old"), 0u) << error;
    }
  }
  EXPECT_EQ(stored(), "new");
}

TEST_F(RegistryWalletInTrouble, SaysSoWithoutDescriptors) {
  ASSERT_EQ(store("old"), 0u);
  const auto is_honest = [](uint32_t result) {
    return result == CLSW_OK || result == CLSW_REGISTRY || result == CLSW_SYSTEM;
  };
  // A limit of 3 leaves room for descriptors 0 to 2 only; each round then grants one more, so the
  // shortage strikes at a later place.
  for (rlim_t most = 3; most < 20; ++most) {
    const int result = Child([&] {
                         const rlimit limit{most, most};
                         ::setrlimit(RLIMIT_NOFILE, &limit);
                         const uint32_t result = store("new");
                         // The child opens a context of its own under the limit. 99 is no honest
                         // code, so a wrong answer from initialize() fails the same check as one
                         // from store().
                         return is_honest(initialize()) ? int(result) : 99;
                       }).wait();
    EXPECT_TRUE(is_honest(result)) << result;
    EXPECT_EQ(stored(), result == CLSW_OK ? "new" : "old") << most;
    ASSERT_EQ(store("old"), 0u);
  }
}

TEST_F(RegistryWalletInTrouble, IsClosedToStrangers) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can become another user";
  ASSERT_EQ(store("secret"), 0u);
  // The child becomes "nobody" and opens its own context before the call; -1 tells that even this
  // failed.
  const auto as_stranger = [&](const std::function<uint32_t()>& call) {
    return Child([&] { return initialize() ? -1 : int(call()); }, "nobody").wait();
  };
  qvx_wallet* wallet;
  const auto open = [&](const char* name, uint32_t flags) {
    return clsw_OpenWallet(context, name, nullptr, nullptr, &wallet, error, sizeof error, flags);
  };
  EXPECT_EQ(as_stranger([&] { return open("DOLMARUSER", 0); }), CLSW_NO_RIGHT);
  EXPECT_EQ(as_stranger([&] { return open("DOLMARUSER", CLSW_CREATE); }), CLSW_REGISTRY);
  EXPECT_EQ(as_stranger([&] { return open("new", CLSW_CREATE); }), CLSW_NO_RIGHT);
  EXPECT_EQ(as_stranger([&] { return store("mine"); }), CLSW_REGISTRY);
  EXPECT_EQ(as_stranger([&] {
              return clswwlm_DeleteWallet(context, "DOLMARUSER", nullptr, nullptr, error, sizeof error);
            }),
            CLSW_NO_RIGHT);
  EXPECT_EQ(as_stranger([&] {
              return clswwlm_QueryWallet(context, "DOLMARUSER", nullptr, nullptr, nullptr, nullptr, 0, error,
                                         sizeof error);
            }),
            CLSW_NO_RIGHT);
  EXPECT_EQ(stored(), "secret");
}

TEST_F(RegistryWalletInTrouble, AsksOnlyForSecretsThatItCanStore) {
  const auto without_terminal = [&](uint32_t flags) {
    // A new session has no controlling terminal, so there is nobody who could be asked for the
    // secret.
    return Child([&] {
             ::setsid();
             return int(store("not this", CLSWWLM_ASK | flags));
           })
        .wait();
  };
  EXPECT_EQ(without_terminal(0), CLSW_NOT_FOUND);
  EXPECT_EQ(without_terminal(CLSW_CREATE), CLSW_INVALID);
  EXPECT_EQ(without_terminal(0), CLSW_INVALID);  // now there is an empty one
  EXPECT_EQ(stored(), "CLSW-9: The wallet or alias does not exist");
}

TEST_F(RegistryWalletInTrouble, IsNotMadeWhereSomethingElseStands) {
  const std::string place = state_dir() + "/registry/cluster/SYSTEM/WALLET/DOLMARUSER";
  // The link points to nothing. A writer that followed it would create its target, which is looked
  // for below.
  std::filesystem::create_symlink("/nowhere", place);
  EXPECT_EQ(store("secret"), CLSW_REGISTRY);
  EXPECT_FALSE(std::filesystem::exists("/nowhere"));
  std::filesystem::remove(place);
  EXPECT_EQ(store("secret"), 0u);
}

}  // namespace

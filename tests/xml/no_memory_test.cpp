/*
 * Runs wallet and signature operations while memory allocations fail, and checks that each reports
 * lack of memory or succeeds, without ending the process. Inputs are prepared while memory is
 * plentiful, then a scenario is repeated with failing allocations. Each scenario releases what it
 * got on both outcomes. The last test also checks that a failed store leaves the old secret
 * readable.
 */
#include <gtest/gtest.h>
#include <openssl/crypto.h>
#include <openssl/pkcs12.h>

#include "platform/wallet/wallet.h"
#include "qvx/clswwlm.h"
#include "qvx/clsxsec.h"
#include "qvx/wallet.h"
#include "support/short_of_memory.h"
#include "support/test_identity.h"

using namespace qvx;

namespace {

/// Lets libcrypto's allocations fail too, which only works before it has made any. There are thousands, so
/// only some of them fail.
struct NoMemory : testing::Test {
  // The order matters: generating the identity makes libcrypto allocate, after which it no longer
  // accepts other functions. For the same reason each test of this fixture needs a process of its
  // own.
  NoMemory() {
    const auto allocate = [](size_t size, const char*, int) { return std::malloc(size); };
    const auto reallocate = [](void* memory, size_t size, const char*, int) {
      return std::realloc(memory, size);
    };
    const auto release = [](void* memory, const char*, int) { std::free(memory); };
    EXPECT_EQ(CRYPTO_set_mem_functions(allocate, reallocate, release), 1);
    peer.emplace("Kiveo_peer");
  }

  static void run(uint32_t step, const std::function<void()>& scenario) {
    scenario();  // what libcrypto fails to set up at its first use stays broken
    run_short_of_memory(scenario, MayEnd::never, step);
  }

  // Optional so that it is not built before the constructor's body has replaced the allocation
  // functions.
  std::optional<TestIdentity> peer;
};

TEST_F(NoMemory, ToOpenAWallet) {
  const CryptoCall call;
  // One round is enough here: libcrypto allocates for each.
  const Owned<PKCS12, PKCS12_free> made(
      PKCS12_create("secret", "name", Key::decode(KeyKind::rsa_private, peer->private_key).get(),
                    Certificate::decode(peer->certificate).get(), nullptr, 0, 0, 1, 1, 0));
  // The image is made outside the scenario, so only opening it meets failing allocations.
  const auto image = encoded<std::string>(call, i2d_PKCS12, static_cast<const PKCS12*>(made.get()));
  run(101, [&] {
    qvx_wallet* opened;
    // There is a wallet to close only after success. The second argument names the one error that
    // is acceptable here.
    if (!worked(qvx_wallet_open(image.data(), image.size(), "secret", &opened), CLSXERR_MEMORY)) return;
    qvx_wallet_close(opened);
  });
}

TEST_F(NoMemory, ToWriteAWallet) {
  run(1777, [&] {
    qvx_wallet* const wallet = qvx_wallet_create();
    if (!wallet) return;
    const std::string &key = peer->private_key, &certificate = peer->certificate;
    void* image;
    uint32_t length;
    // The image exists only if both calls worked. It then belongs to the caller, who frees it,
    // while the wallet is closed either way.
    if (worked(qvx_wallet_put_key(wallet, key.data(), key.size(), certificate.data(), certificate.size()),
               CLSXERR_MEMORY) &&
        worked(qvx_wallet_image(wallet, "secret", &image, &length), CLSXERR_MEMORY)) {
      std::free(image);
    }
    qvx_wallet_close(wallet);
  });
}

TEST_F(NoMemory, ToSignAndVerify) {
  // These only point into the identity's strings, which the fixture keeps alive for the whole
  // test.
  clsxsecCK own{}, certificate{};
  own.kind = CLSXSEC_RSA_PRIVATE;
  own.data = peer->private_key.data();
  own.length = uint32_t(peer->private_key.size());
  certificate.kind = CLSXSEC_CERTIFICATE;
  certificate.data = peer->certificate.data();
  certificate.length = uint32_t(peer->certificate.size());
  run(61, [&] {
    clsxsecctx* context;
    if (!worked(clsxsec_Init(clskgcbGetDefaultCallbacks(), 0, 0, nullptr, &context), CLSXERR_MEMORY)) return;
    char signature[256];
    // The status starts as undecided, so the check below cannot pass on a value that verification
    // never set.
    uint32_t length, status = CLSXSEC_UNDECIDED;
    if (worked(clsxsec_SetCtxCKPair(context, &own, &certificate), CLSXERR_MEMORY) &&
        worked(clsxsec_CtxCKSign(context, "data", 4, signature, sizeof signature, &length), CLSXERR_MEMORY) &&
        worked(clsxsec_CtxCKVerify(context, "data", 4, signature, length, &status), CLSXERR_MEMORY)) {
      EXPECT_EQ(status, uint32_t(CLSXSEC_VALID));
    }
    clsxsec_Term(&context);
  });
}

// Without libcrypto's own, as the test above has those.
TEST(RegistryWalletWithoutMemory, KeepsTheOldSecretOrTheNewOne) {
  clswctx* context;
  ASSERT_EQ(clsw_Initialize(&context, nullptr, nullptr, 0, CLSW_CLUSTER | CLSW_OWN_SECURITY), 0u);
  // Uses the context opened with enough memory, so the failures concern storing and not the setup.
  const auto store = [&](const char* secret) {
    return clswwlm_ManageWallet(context, "DOLMARUSER", nullptr, "alias", secret, 0, CLSW_CREATE, nullptr, 0);
  };
  // Gives the secret, or the error number as text, so that a lost wallet shows up in the
  // comparison as well.
  const auto stored = [&] {
    char secret[100] = "";
    uint32_t length = sizeof secret;
    const uint32_t result = clswwlm_QueryWallet(context, "DOLMARUSER", nullptr, "alias", secret, &length,
                                                CLSWWLM_GIVE_SECRET, nullptr, 0);
    return result ? std::to_string(result) : secret;
  };
  run_short_of_memory(
      [&] {
        {
          // Every round starts from the old secret, whatever the round before left behind.
          const EnoughMemory for_the_beginning;
          ASSERT_EQ(store("old"), 0u);
        }
        // A store that reports failure must have changed nothing, and one that reports success
        // must have replaced the secret. Nothing in between is accepted.
        const bool done = worked(store("new"), CLSW_NO_MEMORY);
        clswctx* other;
        if (worked(clsw_Initialize(&other, nullptr, nullptr, 0, CLSW_CLUSTER | CLSW_OWN_SECURITY),
                   CLSW_NO_MEMORY)) {
          clsw_Terminate(other, 0);
        }
        // Lasts to the end of the round, so that reading the secret cannot fail for lack of memory
        // itself.
        const EnoughMemory for_the_check;
        EXPECT_EQ(stored(), done ? "new" : "old");
      },
      MayEnd::never, 3);
}

}  // namespace

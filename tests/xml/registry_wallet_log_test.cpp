/*
 * Drives the registry wallet calls through successes and failures with detailed logging on, then
 * reads the log file. The calls form one script, in which later results depend on wallets and
 * passwords that earlier steps left behind. The log must contain the listed messages in the order
 * of those steps, and none of the passwords.
 */
#include <gmock/gmock.h>

#include "diag/service_fixture.h"
#include "platform/registry/key_store.h"
#include "qvx/clswwlm.h"

using namespace qvx;

namespace {

struct RegistryWalletLog : ServiceTest {};

TEST_F(RegistryWalletLog, ShowsEveryStepAndNoSecret) {
  ASSERT_EQ(start(), 0);
  // The level has to be raised before the first wallet call, as the list below begins with
  // messages from initialisation.
  clsdset_loglvl(clsdcompreg("", "CLWAL", 1024, 5, 5, 0), 5);
  clswctx* context;
  char error[600];
  ASSERT_EQ(clsw_Initialize(&context, this, error, sizeof error, CLSW_CLUSTER), 0u);
  qvx_wallet* wallet;
  // The opened wallet goes to the shared variable, from which the saves below take it.
  const auto open = [&](const char* name, const char* password, uint32_t flags) {
    return clsw_OpenWallet(context, name, password, nullptr, &wallet, error, sizeof error, flags);
  };
  EXPECT_EQ(open("a.b", nullptr, 0), CLSW_INVALID);
  EXPECT_EQ(open("keys", "password-1", CLSW_CREATE), CLSW_OK);
  // From here on password-2 is the valid one, so the later save and open with password-1 must
  // fail.
  EXPECT_EQ(clsw_SaveWallet2(context, "keys", "password-1", "password-2", wallet, error, sizeof error,
                             CLSW_CHANGE_PASSWORD),
            CLSW_OK);
  EXPECT_EQ(clsw_SaveWallet(context, "none", nullptr, wallet, error, sizeof error, 0), CLSW_NOT_FOUND);
  EXPECT_EQ(clsw_SaveWallet(context, "keys", "password-1", wallet, error, sizeof error, 0), CLSW_INVALID);
  qvx_wallet_close(wallet);
  EXPECT_EQ(open("keys", "password-1", 0), CLSW_INVALID);
  // A number under a wallet's key is no wallet. Passing no error buffer in the next call also
  // produces the message about a null errorbuf.
  KeyStore(3).set("SYSTEM.WALLET.odd", KeyValue::number(1));
  EXPECT_EQ(clsw_DeleteWallet(context, "odd", nullptr, nullptr, 0), CLSW_WRONG_TYPE);

  const auto manage = [&](const char* secret, uint32_t flags) {
    // For this type the wallet's name is fixed, so the x is ignored, which the log mentions.
    return clswwlm_ManageWallet(context, "DOLMARUSER", "x", "an-alias", secret, 0, flags, error, 600);
  };
  EXPECT_EQ(manage("password-3", 0), CLSW_NOT_FOUND);
  EXPECT_EQ(manage("password-3", CLSW_CREATE), CLSW_OK);
  // Too small on purpose: password-3 has 10 characters, and the log names both sizes, 4 and 10.
  char secret[4];
  uint32_t length = sizeof secret;
  EXPECT_EQ(clswwlm_QueryWallet(context, "DOLMARUSER", nullptr, "an-alias", secret, &length,
                                CLSWWLM_GIVE_SECRET, error, 600),
            CLSW_NO_MEMORY);
  // Without an alias the whole wallet is deleted, so the second round finds none.
  for (const uint32_t result : {CLSW_OK, CLSW_NOT_FOUND}) {
    EXPECT_EQ(clswwlm_DeleteWallet(context, "DOLMARUSER", nullptr, nullptr, error, 600), result);
  }
  EXPECT_EQ(clsw_Terminate(context, 0), CLSW_OK);
  // The context has been terminated, and the call must notice this by its tag.
  EXPECT_EQ(open("keys", nullptr, 0), CLSW_NO_CONTEXT);
  // Logging ends before the file is read.
  clsdfinalize(0);

  std::string log = read_file(file("test.log"));
  // All passwords used above share this beginning, so one search covers them.
  EXPECT_THAT(log, testing::Not(testing::HasSubstr("password-")));
  const char* const lines[] = {
      "clsw_Initialize:9: No primary group for this OS. Non fatal.",
      "clsw_Initialize: PEGRA initlevel [3]",
      "clsw_Initialize: Successfully initialized context",
      "clsw_OpenWallet: Invalid wrl [a.b] passed",
      "clsw_OpenWallet: Successfully created an empty wallet [keys]. Return [0]",
      "clsw_SaveWallet: Changing password for wallet [keys]",
      "clsw_SaveWallet: Successfully saved wallet [keys]. Return [0]",
      "clsw_SaveWallet: Successfully changed password or type for wallet [keys]",
      "clsw_SaveWallet: Error [4] from prpegra_open_key [none]. Wallet does not exist",
      "clsw_SaveWallet: Could not open current wallet [keys] with pwd",
      "clsw_OpenWallet: Error [29106] from drovaSWB_SetWalletArray",
      "clsw_OpenWallet: Could not open wallet [keys] with pwd",
      "clsw_DeleteWallet: Data type for key [SYSTEM.WALLET.odd] is [1]",
      "clsw_fill_error: errorbuf or errorbuf_sz was NULL",
      "clswwlm_ConstructWrl: wrlName ignored while creating wrl",
      "clswwlm_ManageWallet: Wallet [DOLMARUSER] create error [9] [CLSW-9: The wallet or alias does not "
      "exist] from clsw_openwallet",
      "created a new wallet",
      "Wallet saved",
      "insufficent allocate memory [4] bytes instead of [10] for getting secret for [an-alias] from wallet "
      "[DOLMARUSER].",
      "Wallet [DOLMARUSER] has been deleted.",
      "Wallet [DOLMARUSER] deletion failed [CLSW-9: The wallet or alias does not exist] error code 9.",
      "Wallet does not exist",
      "clsw_Terminate: Successfully Terminated context",
      "clsw_OpenWallet: CLSW tag is not correct"};
  for (const char* const line : lines) {
    const size_t found = log.find(line);
    ASSERT_NE(found, log.npos) << line << "\nis missing in\n" << log;
    // Drops everything before the match, so the next message has to be found at or after this
    // place. This is what checks the order.
    log.erase(0, found);
  }
}

}  // namespace

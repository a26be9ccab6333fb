/*
 * Checks wallets kept in the registry: their passwords, names and argument limits, and the secrets
 * stored in them under aliases. Each test gets a temporary state folder and a context, and its
 * helpers open, save, store and query through that context. Several tests let a thread or other
 * processes use the same wallet, to show that a change is visible elsewhere and that simultaneous
 * writers lose nothing. Error texts go to a buffer shared by the helpers.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdlib>
#include <memory>
#include <thread>
#include <vector>

#include "platform/registry/key_store.h"
#include "platform/text.h"
#include "platform/wallet/wallet.h"
#include "qvx/clsw.h"
#include "qvx/clswwlm.h"
#include "qvx/clsxsec.h"
#include "support/child.h"
#include "support/temp_dir.h"
#include "support/test_identity.h"

using namespace qvx;

namespace {

struct RegistryWallet : testing::Test {
  // The state folder must be set before the context is initialised, so that the wallets end up in
  // the temporary folder.
  RegistryWallet() {
    ::setenv("QVX_STATE_DIR", folder.file("state").c_str(), 1);
    EXPECT_EQ(clsw_Initialize(&context, nullptr, error, sizeof error, CLSW_CLUSTER | CLSW_OWN_SECURITY), 0u)
        << error;
  }
  ~RegistryWallet() override { clsw_Terminate(context, 0); }

  uint32_t open(const char* name, const char* password = nullptr, uint32_t flags = 0) {
    qvx_wallet* wallet;
    const uint32_t result =
        clsw_OpenWallet(context, name, password, nullptr, &wallet, error, sizeof error, flags);
    // A wallet is returned in exactly two cases. CLSW_EXISTS is one of them: asking to create a
    // wallet that is already there opens it, and it has to be closed too.
    EXPECT_EQ(wallet != nullptr, result == CLSW_OK || result == CLSW_EXISTS);
    if (wallet) qvx_wallet_close(wallet);
    return result;
  }

  // Replaces the wallet with an empty one while changing its password. Null stands for no
  // password, on either side.
  uint32_t save(const char* password, const char* new_password) {
    qvx_wallet* const wallet = qvx_wallet_create();
    const uint32_t result = clsw_SaveWallet2(context, "keys", password, new_password, wallet, error,
                                             sizeof error, CLSW_CHANGE_PASSWORD);
    qvx_wallet_close(wallet);
    return result;
  }

  uint32_t store(const char* alias, const std::string& secret, uint32_t flags = CLSW_CREATE) {
    return clswwlm_ManageWallet(context, "DOLMARDB", "Sales", alias, secret.c_str(), 0, flags, error,
                                sizeof error);
  }

  /// The secret, or the result in decimal.
  std::string secret(const char* alias, uint32_t length = 600) {
    // The extra byte lies beyond the length given to the call. If it is no longer '#', the call
    // wrote too far, for example a terminator after a secret that fills the buffer.
    std::string text(length + 1, '#');
    const uint32_t result = clswwlm_QueryWallet(context, "DOLMARDB", "sales", alias, text.data(), &length,
                                                CLSWWLM_GIVE_SECRET, error, sizeof error);
    // After a query with too little room this holds the length that would be enough.
    needed = length;
    EXPECT_EQ(text.back(), '#');
    return result ? std::to_string(result) : text.substr(0, length);
  }

  TempDir folder;
  clswctx* context = nullptr;
  char error[512] = "";
  uint32_t needed = 0;
};

TEST_F(RegistryWallet, changes_its_password_and_needs_it) {
  EXPECT_EQ(open("keys"), CLSW_NOT_FOUND);
  EXPECT_STREQ(error, "CLSW-9: The wallet or alias does not exist");
  EXPECT_EQ(open("keys", nullptr, CLSW_CREATE), CLSW_OK);
  EXPECT_EQ(open("keys", nullptr, CLSW_CREATE), CLSW_EXISTS);

  EXPECT_EQ(save(nullptr, "first"), CLSW_OK);
  EXPECT_EQ(open("keys"), CLSW_INVALID);
  EXPECT_EQ(open("keys", "First"), CLSW_INVALID);
  EXPECT_EQ(open("keys", "first"), CLSW_OK);
  EXPECT_EQ(save("second", "third"), CLSW_INVALID);
  EXPECT_EQ(clsw_DeleteWallet(context, "keys", "second", error, sizeof error), CLSW_INVALID);
  EXPECT_EQ(save("first", nullptr), CLSW_OK);
  EXPECT_EQ(open("keys"), CLSW_OK);
  EXPECT_EQ(clsw_DeleteWallet(context, "keys", nullptr, error, sizeof error), CLSW_OK);
  EXPECT_EQ(open("keys"), CLSW_NOT_FOUND);
  EXPECT_EQ(save(nullptr, nullptr), CLSW_NOT_FOUND);
}

TEST_F(RegistryWallet, keeps_a_new_password_when_others_save_with_the_old_one) {
  ASSERT_EQ(open("keys", nullptr, CLSW_CREATE), CLSW_OK);
  // A password given for a wallet without one is an error, and the wallet stays as it was.
  EXPECT_EQ(save("any", "any"), CLSW_INVALID) << "it has none";
  EXPECT_EQ(open("keys"), CLSW_OK);
  ASSERT_EQ(save(nullptr, "0"), CLSW_OK);
  for (int i = 0; i < 30; ++i) {
    const std::string old = std::to_string(i), next = std::to_string(i + 1);
    // The other thread keeps saving with the old password while this one changes it. If checking
    // the password and writing were separate steps, a late save could bring the old password back,
    // and the open below would fail.
    std::thread other([&] {
      // The thread needs its own buffer, since the fixture's is in use by the main thread at the
      // same time.
      char why[512];
      qvx_wallet* const wallet = qvx_wallet_create();
      for (int tries = 0; tries < 100; ++tries) {
        // Stops at the first refusal, which is expected once the password has changed.
        if (clsw_SaveWallet(context, "keys", old.c_str(), wallet, why, sizeof why, 0) != CLSW_OK) break;
      }
      qvx_wallet_close(wallet);
    });
    EXPECT_EQ(save(old.c_str(), next.c_str()), CLSW_OK);
    // The check must wait until no save with the old password can still arrive.
    other.join();
    ASSERT_EQ(open("keys", next.c_str()), CLSW_OK) << i;
  }
}

TEST_F(RegistryWallet, refuses_wrong_arguments) {
  // The limits agree with a space counting as three characters towards 255: 85 spaces make 255 and
  // pass, 86 make 258 and do not.
  for (const std::string& name :
       {std::string(), std::string("a.b"), std::string(256, 'a'), std::string(86, ' ')}) {
    EXPECT_EQ(open(name.c_str(), nullptr, CLSW_CREATE), CLSW_INVALID) << name;
  }
  EXPECT_EQ(open(std::string(85, ' ').c_str(), nullptr, CLSW_CREATE), CLSW_OK);
  EXPECT_EQ(open("both", nullptr, CLSW_CREATE | CLSW_GROUP_READ | CLSW_GROUP_WRITE), CLSW_INVALID);
  KeyStore(3).set("SYSTEM.WALLET.text", KeyValue::text("no wallet"));
  EXPECT_EQ(open("text"), CLSW_WRONG_TYPE);
  // The type is right here but the content is not, which gives a different error from the text
  // above.
  KeyStore(3).set("SYSTEM.WALLET.bytes", KeyValue::bytes("no wallet"));
  EXPECT_EQ(open("bytes"), CLSW_WALLET);

  clswctx* other;
  // Without CLSW_OWN_SECURITY the second argument must not be null. The cluster and local flags
  // exclude each other.
  EXPECT_EQ(clsw_Initialize(&other, nullptr, error, sizeof error, CLSW_CLUSTER), CLSW_NULL);
  EXPECT_EQ(clsw_Initialize(&other, this, error, sizeof error, CLSW_CLUSTER | CLSW_LOCAL), CLSW_INVALID);
  ASSERT_EQ(clsw_Initialize(&other, this, error, sizeof error, CLSW_LOCAL), CLSW_OK);
  EXPECT_EQ(clsw_Terminate(other, 0), CLSW_OK);
  EXPECT_EQ(clsw_Terminate(other, 0), CLSW_NO_CONTEXT);
}

TEST_F(RegistryWallet, keeps_secrets_for_another_process) {
  EXPECT_EQ(store("admin", "tiger", 0), CLSW_NOT_FOUND);
  // The longest secret has 511 characters, as the store for "user" below shows.
  EXPECT_EQ(store("admin", std::string(512, 'x')), CLSW_INVALID);
  EXPECT_EQ(clswwlm_ManageWallet(context, "DOLMARDB", "Sales", "admin", nullptr, 0, CLSW_CREATE, error, 512),
            CLSW_NULL);
  // None of the refused calls may leave an empty wallet behind. The database's name is in lower
  // case in the key, so Sales, sales and SALES mean the same wallet.
  EXPECT_FALSE(KeyStore(3).contains("SYSTEM.WALLET.DOLMARDB_sales"));
  ASSERT_EQ(store("admin", "tiger"), CLSW_OK) << error;
  ASSERT_EQ(store("user", std::string(511, 'x')), CLSW_OK);
  const auto value = KeyStore(3).read("SYSTEM.WALLET.DOLMARDB_sales");
  ASSERT_TRUE(value);
  // The secret must not be readable in the stored bytes, and others have no rights to the key.
  EXPECT_EQ(value->data.find("tiger"), std::string::npos);
  EXPECT_EQ(KeyStore(3).rights("SYSTEM.WALLET.DOLMARDB_sales").other, 0u);

  const pid_t child = ::fork();
  if (child == 0) {
    clswctx* own;
    clsw_Initialize(&own, nullptr, nullptr, 0, CLSW_CLUSTER | CLSW_OWN_SECURITY);
    // Makes secret() use the context initialised in the child, so the answer comes from what was
    // stored and not from the parent's context. The child then exits at once, without running the
    // fixture's clean-up, which is left to the parent.
    std::swap(context, own);
    ::_exit(secret("admin") == "tiger" ? 0 : 1);
  }
  int status;
  ::waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);

  // "tiger" needs exactly 5 bytes, with no room for a terminator: 4 are too few, and the needed
  // length is reported.
  EXPECT_EQ(secret("admin", 4), std::to_string(CLSW_NO_MEMORY));
  EXPECT_EQ(needed, 5u);
  EXPECT_EQ(secret("admin", 5), "tiger");
  EXPECT_EQ(secret("nobody"), std::to_string(CLSW_NOT_FOUND));

  EXPECT_EQ(store("admin", std::string(512, 'x')), CLSW_INVALID);  // not cut, and the old one stays
  EXPECT_EQ(secret("admin"), "tiger");

  // Deleting one alias keeps the others. Only the call without an alias removes the wallet and its
  // key.
  EXPECT_EQ(clswwlm_DeleteWallet(context, "DOLMARDB", "SALES", "admin", error, sizeof error), CLSW_OK);
  EXPECT_EQ(secret("admin"), std::to_string(CLSW_NOT_FOUND));
  EXPECT_EQ(secret("user").size(), 511u);
  EXPECT_EQ(clswwlm_DeleteWallet(context, "DOLMARDB", "SALES", nullptr, error, sizeof error), CLSW_OK);
  EXPECT_FALSE(KeyStore(3).contains("SYSTEM.WALLET.DOLMARDB_sales"));
}

TEST_F(RegistryWallet, keeps_the_secrets_of_processes_that_store_at_once) {
  constexpr int kProcesses = 3, kSecrets = 10;
  // The wallet exists before the processes start, so they all add to the same one.
  ASSERT_EQ(store("first", "tiger"), CLSW_OK) << error;
  {
    std::vector<std::unique_ptr<Child>> processes;
    for (int process = 0; process < kProcesses; ++process) {
      processes.push_back(std::make_unique<Child>([this, process] {
        for (int i = 0; i < kSecrets; ++i) {
          // The aliases run from 0-0 to 2-9, so no process overwrites another's secret. Any of the
          // 30 that is absent at the end was lost to a simultaneous store.
          if (store(format("%d-%d", process, i).c_str(), "tiger") != CLSW_OK) return 1;
        }
        return 0;
      }));
    }
    for (const auto& process : processes) EXPECT_EQ(process->wait(), 0);
  }
  for (int process = 0; process < kProcesses; ++process) {
    for (int i = 0; i < kSecrets; ++i) {
      const std::string alias = format("%d-%d", process, i);
      EXPECT_EQ(secret(alias.c_str()), "tiger") << alias;
    }
  }
}

TEST_F(RegistryWallet, has_a_name_by_its_type) {
  // Only DOLMARDB adds the database to the name, and it then requires one. The other two valid
  // types ignore it.
  const struct {
    const char *type, *database, *name;
    uint32_t result;
  } cases[] = {{"DOLMARADMIN", nullptr, "DOLMARADMIN", 0},  {"DOLMARUSER", "Sales", "DOLMARUSER", 0},
               {"DOLMARDB", "Sales", "DOLMARDB_sales", 0},  {"DOLMARDB", "", "DOLMARDB_", CLSW_NULL},
               {"DOLMAR", "Sales", "DOLMAR", CLSW_INVALID}, {nullptr, "Sales", "", CLSW_INVALID}};
  for (const auto& row : cases) {
    // With neither alias nor secret, the call just creates the wallet, which the next line opens
    // by the expected name.
    EXPECT_EQ(clswwlm_ManageWallet(context, row.type, row.database, nullptr, nullptr, 0, CLSW_CREATE, error,
                                   sizeof error),
              row.result);
    // An empty name stands for a type that yields none, so a name that was never created is tried
    // instead.
    EXPECT_EQ(open(*row.name ? row.name : "none") == CLSW_OK, row.result == 0) << row.name;
  }
}

}  // namespace

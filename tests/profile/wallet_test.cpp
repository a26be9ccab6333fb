// Wallets of the profile service and the keys in them.

#include <gmock/gmock.h>

#include <filesystem>

#include "platform/clock.h"
#include "platform/state_dir.h"
#include "profile/core/context.h"
#include "profile/profile_fixture.h"
#include "qvx/clskiveo_key.h"
#include "qvx/clskiveo_signature.h"
#include "qvx/clsw.h"

namespace qvx::profile_test {
namespace {

struct ProfileKeys : ProfileTest {
  // The base class has already made the context, so the wallets appear after its start.
  ProfileKeys() { home_.add_wallets(); }

  // Opens one of the home's wallets. The caller has to close it or pass it on.
  qvx_wallet* open(const std::string& name = "wallets/peer") {
    qvx_wallet* wallet;
    EXPECT_EQ(clskiveowu_walletfopen(context_, nullptr, home_.folder(name).c_str(), nullptr, 0, &wallet), 0u);
    return wallet;
  }

  /// "kind identity type name", or the name of the failure.
  std::string read(const clskiveokops* operations, clskiveok* provider, uint32_t identity, uint32_t type) {
    clsxsecCK record;
    const uint32_t result = operations->readf(provider, identity, type, &record);
    if (result) return clskiveo_getErrStr(result);
    // The text is put together before the record is disposed of, as the name belongs to the
    // record.
    const std::string text = std::to_string(record.kind) + " " + std::to_string(record.identity) + " " +
                             std::to_string(record.record_type) + " " + (record.name ? record.name : "");
    EXPECT_EQ(clskiveokCKDispose(context_, &record), 0u);
    // Disposing also resets the record, so that it doesn't look as if it still held something.
    EXPECT_EQ(record.record_type, 0u);
    return text;
  }
};

/// Who owns the software may have linked its wallet, and root's tools need that, too.
TEST_F(ProfileKeys, may_lie_behind_links_of_another_account) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can act for two accounts";
  const std::string wallet = home_.folder("wallets/peer") + "/cwallet.sso",
                    elsewhere = home_.folder("wallet");
  std::filesystem::rename(wallet, elsewhere);
  std::filesystem::create_symlink(elsewhere, wallet);
  // lchown changes the owner of the link itself; chown would follow it and change the wallet
  // behind it.
  ASSERT_EQ(::lchown(wallet.c_str(), 1234, 1234), 0);
  // open() itself expects success, so there is nothing left to check but that the wallet can be
  // closed.
  qvx_wallet_close(open());
}

TEST_F(ProfileKeys, come_out_of_wallets_by_type_and_subject) {
  constexpr char kPeer[] = "CN=Kiveo_peer", kAuthority[] = "CN=Kiveo_pa";
  // The type says what is wanted from the wallet and the subject whose it is. The peer's wallet
  // has a certificate of the authority (type 2) but not its private key (type 1). Subjects are
  // compared with regard to case. On failure the kind must be 0.
  const struct {
    uint32_t type;
    const char* subject;
    uint32_t result, kind;
  } cases[] = {
      {0, kPeer, 0, 0},
      {1, nullptr, 0, 1},
      {1, kPeer, 0, 1},
      {1, kAuthority, CLSKIVEO_WALLET_VKEY, 0},
      {2, kPeer, 0, 2},
      {2, kAuthority, 0, 2},
      {2, "CN=KIVEO_PEER", CLSKIVEO_WALLET_CERT, 0},
      {3, nullptr, 0, 5},
      {4, nullptr, CLSKIVEO_WALLET_CERT, 0},
      {4, kAuthority, 0, 2},
      {4, kPeer, CLSKIVEO_WALLET_CERT, 0},
      {5, kAuthority, 0, 5},
      {6, kPeer, 0, 6},
      {6, "CN=nobody", CLSKIVEO_WALLET_CERT, 0},
      {7, "CN=nobody", CLSKIVEO_WALLET_CERT, 0},
      {8, nullptr, CLSKIVEO_UNSUPPORTED, 0},
      {7, kPeer, 0, 8},
  };
  qvx_wallet* wallet = open();
  clsxsecCK record;
  for (const auto& [type, subject, result, kind] : cases) {
    SCOPED_TRACE(testing::Message() << type << " " << (subject ? subject : "any"));
    EXPECT_EQ(clskiveowu_getcertkey(context_, 1, type, nullptr, &wallet, subject, &record, nullptr, nullptr),
              result);
    EXPECT_EQ(record.kind, kind);
    // Success with type 7 moves the wallet into the record and clears the caller's pointer. That's
    // why this case is the last in the table; the failing one with type 7 must leave the wallet
    // usable for those after it.
    EXPECT_EQ(wallet == nullptr, type == 7 && result == 0);
    if (result) {
      EXPECT_EQ(record.data, nullptr);
    }
    // Type 0 succeeds without giving any data, so there is nothing to name or dispose of.
    if (result || !record.data) continue;
    // If no subject was asked for, the name must be null, too: EXPECT_STREQ takes two null
    // pointers as equal.
    EXPECT_STREQ(record.name, subject);
    EXPECT_EQ(clskiveokCKDispose(context_, &record), 0u);
  }

  // The loop gave its wallet away in the last case, so another one is needed.
  wallet = open();
  ASSERT_EQ(clskiveowu_getcertkey(context_, 1, 7, nullptr, &wallet, kAuthority, &record, nullptr, nullptr),
            0u);
  // The same type gives another kind for the authority's subject: this wallet isn't the
  // authority's own, it only trusts it.
  EXPECT_EQ(record.kind, uint32_t(CLSXSEC_TRUSTING_WALLET));
  clsxsecCK copy;
  ASSERT_EQ(clskiveokCKCopy(context_, &record, &copy), 0u);
  // The original is disposed of before the copy is used, so the copy has to own all that it points
  // to.
  EXPECT_EQ(clskiveokCKDispose(context_, &record), 0u);
  EXPECT_EQ(copy.record_type, 7u);
  EXPECT_EQ(clskiveokCKDispose(context_, &copy), 0u);

  const char* call;
  uint32_t code;
  // The 9 is the length of "no wallet" without its terminator. Besides the result, the caller
  // learns which call of the wallet library failed and with what code.
  EXPECT_EQ(clskiveowu_walletcreate(context_, nullptr, "no wallet", 9, nullptr, &wallet, &call, &code),
            uint32_t(CLSKIVEO_WALLET_ERR));
  EXPECT_STREQ(call, "drovaSWB_SetWalletArray");
  EXPECT_NE(code, 0u);
}

TEST_F(ProfileKeys, are_refused_with_the_wallet_s_trouble) {
  const std::string folder = home_.folder("wallets/peer"), file = folder + "/cwallet.sso";
  // Returns only the result. A wallet that did open is closed again at once.
  const auto open_with = [&](const char* password, const std::string& directory) {
    qvx_wallet* wallet;
    const uint32_t result =
        clskiveowu_walletfopen(context_, nullptr, directory.c_str(), password, 0, &wallet);
    if (wallet) clskiveowu_walletterminate(context_, nullptr, &wallet, nullptr, nullptr);
    return result;
  };
  // An empty password counts as none, and the folder may be given with "file:" before it.
  EXPECT_EQ(open_with("", "file:" + folder), 0u);
  // With a password the cwallet.sso in this folder doesn't count, so the wallet is missing rather
  // than wrongly opened.
  EXPECT_EQ(open_with("secret", folder), uint32_t(CLSKIVEO_WALLET_NONE));
  EXPECT_EQ(open_with(nullptr, std::string(261, 'x')), uint32_t(CLSKIVEO_ERR));
  // The limit is 700 KiB, 700 * 1024 = 716800 bytes, and includes its last byte: a file of just
  // that size is still read and fails for its content, while one byte more is refused for its
  // size.
  const std::pair<size_t, uint32_t> sizes[] = {
      {0, CLSKIVEO_WALLET_BAD}, {716800, CLSKIVEO_WALLET_ERR}, {716801, CLSKIVEO_WALLET_BIG}};
  for (const auto& [size, result] : sizes) {
    write_file(file, std::string(size, 'x'));
    EXPECT_EQ(open_with(nullptr, folder), result) << size;
  }
}

TEST_F(ProfileKeys, of_a_node_may_be_those_of_its_producer) {
  const clskiveokops* operations;
  clskiveok* provider;
  ASSERT_EQ(clskiveokWFProviderInit(context_, CLSKIVEO_PEER, nullptr, "w-fs:", &operations, &provider), 0u);
  // Reads as kind 8, identity 1, type 7 and the name, in the order in which read() joins them.
  EXPECT_EQ(read(operations, provider, 1, 7), "8 1 7 CN=Kiveo_peer");
  EXPECT_EQ(read(operations, provider, 1, 4), "2 1 4 CN=Kiveo_pa");
  EXPECT_EQ(operations->settracef(provider, 3), 0u);
  EXPECT_EQ(operations->termf(provider), 0u);
  // Ending a provider marks it, so using it again aborts with the tag that was found. The death
  // test does this in a child process, and the test itself goes on.
  EXPECT_DEATH(operations->termf(provider), "invalid clskiveok context tag c0debeef-f00d9999");

  // Without a folder for the peer the provider falls back on the one named prdr. The wallet in it
  // is the same, so the same record must come out.
  std::filesystem::rename(home_.folder("wallets/peer"), home_.folder("wallets/prdr"));
  ASSERT_EQ(clskiveokWFProviderInit(context_, CLSKIVEO_PEER, nullptr, nullptr, &operations, &provider), 0u);
  EXPECT_EQ(read(operations, provider, 1, 7), "8 1 7 CN=Kiveo_peer");
  operations->termf(provider);

  std::filesystem::remove_all(home_.folder("wallets/prdr"));
  // A missing wallet doesn't stop the provider from starting; it shows only when a key is read.
  ASSERT_EQ(clskiveokWFProviderInit(context_, CLSKIVEO_PEER, nullptr, nullptr, &operations, &provider), 0u);
  EXPECT_EQ(read(operations, provider, 1, 7), "CLSKIVEO_WALLET_NONE");
  operations->termf(provider);

  // This other provider doesn't deal in whole wallets, so type 7 is unsupported, whereas type 1 is
  // accepted and fails only because there is nothing to read.
  ASSERT_EQ(clskiveokFProviderInit(context_, 1, nullptr, nullptr, &operations, &provider), 0u);
  EXPECT_EQ(read(operations, provider, 1, 7), "CLSKIVEO_UNSUPPORTED");
  EXPECT_EQ(read(operations, provider, 1, 1), "CLSKIVEO_ERR");
  operations->termf(provider);
}

/// The first of two homes has the wallet.
TEST_F(ProfileKeys, of_root_lie_below_the_home_with_a_password) {
  // The second home stays empty, so the wallet has to be found in the first.
  const TempDir other;
  ::setenv("QVX_VOREL_HOME", other.path().c_str(), 1);
  qvx_wallet* wallet = open();
  void* image = nullptr;
  uint32_t length = 0;
  // The provider below is given no password, so it must open the file with one that it knows by
  // itself. The image is locked with that one.
  ASSERT_EQ(qvx_wallet_image(wallet, "tarn_quibel7", &image, &length), 0u);
  qvx_wallet_close(wallet);
  std::filesystem::create_directory(home_.folder("wallets/root"));
  // The length is passed along because the image is binary and may contain zero bytes.
  write_file(home_.folder("wallets/root/ewallet.p12"), std::string(static_cast<char*>(image), length));
  ::free(image);

  const clskiveokops* operations;
  clskiveok* provider;
  ASSERT_EQ(clskiveokWFProviderInit(context_, CLSKIVEO_ROOT, nullptr, nullptr, &operations, &provider), 0u);
  EXPECT_EQ(read(operations, provider, CLSKIVEO_PEER, 7), "8 1 7 CN=Kiveo_peer");
  operations->termf(provider);

  // Another password may be set there.
  write_file(state_dir() + "/registry/machine/.importing", "");
  // While the registry is being imported it can't say whether it holds another password. Starting
  // the provider must fail then, instead of going on with the usual one.
  EXPECT_EQ(clskiveokWFProviderInit(context_, CLSKIVEO_ROOT, nullptr, nullptr, &operations, &provider),
            uint32_t(CLSKIVEO_PEGRA_NOSRV));
}

TEST_F(ProfileKeys, lie_in_the_registry_too) {
  const clskiveokops* operations;
  clskiveok* provider;
  ASSERT_EQ(clskiveokWWLProviderInit(context_, 1, nullptr, "cw-lr:", &operations, &provider), 0u);
  // The registry is empty at first, which differs from an identity that the provider doesn't know,
  // such as 16.
  EXPECT_EQ(read(operations, provider, 1, 7), "CLSKIVEO_WALLET_NONE");
  EXPECT_EQ(read(operations, provider, 16, 7), "CLSKIVEO_BAD_ID");
  EXPECT_EQ(clskiveokww_wallet2clsw(provider, 1, nullptr, nullptr), uint32_t(CLSKIVEO_WALLET_ERR));
  qvx_wallet* wallet = open();
  // Storing a wallet doesn't create its entry. As long as there is none the call reports
  // WALLET_NONE, and the same call succeeds once the entry is made below.
  EXPECT_EQ(clskiveokww_wallet2clsw(provider, 1, nullptr, wallet), uint32_t(CLSKIVEO_WALLET_NONE));

  clswctx* registry;
  qvx_wallet* made;
  ASSERT_EQ(clsw_Initialize(&registry, nullptr, nullptr, 0, CLSW_LOCAL | CLSW_OWN_SECURITY), 0u);
  // Creates the entry that the provider looks up for the peer.
  ASSERT_EQ(clsw_OpenWallet(registry, "kiveo_wallet_peer", nullptr, nullptr, &made, nullptr, 0, CLSW_CREATE),
            0u);
  EXPECT_EQ(clskiveokww_wallet2clsw(provider, 1, nullptr, wallet), 0u);
  EXPECT_EQ(read(operations, provider, 1, 7), "8 1 7 CN=Kiveo_peer");
  clsxsecCK* record;
  // The locator "cw-lr:peer" leads to the same entry without a provider.
  ASSERT_EQ(clskiveokRLGetCK(context_, "cw-lr:peer", "", 1, &record), 0u);
  EXPECT_EQ(record->kind, uint32_t(CLSXSEC_OWN_WALLET));
  EXPECT_EQ(clskiveokCKFree(context_, &record), 0u);
  // Unlike clskiveokCKDispose, which empties a record of the caller's, this call frees the record
  // and clears the pointer to it.
  EXPECT_EQ(record, nullptr);
  EXPECT_EQ(clskiveokww_clswdelwallet(provider, 1, nullptr), 0u);
  // Deleting takes effect for the provider that is already running: it finds no wallet any more.
  EXPECT_EQ(clskiveokww_clsw2wallet(provider, 1, nullptr, &made), uint32_t(CLSKIVEO_WALLET_NONE));
  operations->termf(provider);
  clsw_Terminate(registry, 0);
  qvx_wallet_close(wallet);

  // The cluster's registry isn't asked before it's known to be there.
  EXPECT_EQ(clskiveokWWGProviderInit(context_, 1, nullptr, "cw-cr:", &operations, &provider),
            uint32_t(CLSKIVEO_PEGRA_INIT));
  // Although starting it reported PEGRA_INIT, there is a provider to work with. Its reads fail
  // with a code of their own, and it must be ended like any other.
  EXPECT_EQ(read(operations, provider, 1, 7), "CLSKIVEO_PEGRA_NOSRV");
  operations->termf(provider);
}

TEST_F(ProfileKeys, are_found_by_locator) {
  const std::string folder = home_.folder("wallets/pa");
  // A plain folder, "file:" and "w-fs:" all lead to the same wallet. The "cw-" forms name an owner
  // instead of a folder, and for one without a wallet in the file system the peer's serves if it
  // trusts the authority.
  const std::pair<std::string, uint32_t> cases[] = {{"file:" + folder, 0},
                                                    {"w-fs:" + folder, 0},
                                                    {folder, 0},
                                                    {"cw-fs:pa", 0},
                                                    {"cw-fs:nobody", 0},  // the peer trusts it
                                                    {"cw-lr:root", CLSKIVEO_WALLET_NONE},
                                                    {"cw-cr:pa", CLSKIVEO_PEGRA_NOSRV},
                                                    {"/nowhere", CLSKIVEO_WALLET_NONE}};
  for (const auto& [locator, result] : cases) {
    clsxsecCK* record;
    EXPECT_EQ(clskiveokRLGetCK(context_, locator.c_str(), nullptr, CLSKIVEO_AUTHORITY, &record), result)
        << locator;
    // The pointer starts out unset, so on failure the call itself must make it null.
    EXPECT_EQ(record != nullptr, result == 0);
    if (record) clskiveokCKFree(context_, &record);
  }
}

TEST(ProfileSecurity, is_needed_unless_the_caller_can_do_without) {
  ProfileHome home;
  clskiveocx* context;
  // Without wallets a context doesn't start, unless the caller says that it can tolerate this.
  // Then the lack shows only when something is to be signed.
  EXPECT_EQ(clskiveo_Init(&context, CLSKIVEO_NO_DISCOVERY, 1, 0, nullptr), uint32_t(CLSKIVEO_ERR));
  ASSERT_EQ(clskiveo_Init(&context, CLSKIVEO_NO_DISCOVERY | CLSKIVEO_TOLERANT, 1, 0, nullptr), 0u);
  clskiveop* profile;
  ASSERT_EQ(clskiveo_makeProfile(context, &profile), 0u);
  ASSERT_EQ(clskiveo_profileSetXmlText(profile, profile_text().c_str()), 0u);
  EXPECT_EQ(clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, nullptr), CLSKIVEO_NO_KEY);
  home.add_wallets();
  // Wallets aren't looked for again at each call, so the clock is put 3100 ms ahead to make the
  // running context notice the new ones.
  profile::time_source.tick = [] { return tick_ms() + 3100; };
  EXPECT_EQ(clskiveo_profileSign(profile, CLSKIVEO_PEER, 0, nullptr), CLSKIVEO_OK);
  clskiveo_profileDestroy(profile);
  clskiveo_Term(context);

  ASSERT_EQ(clskiveo_Init(&context, CLSKIVEO_NO_DISCOVERY, CLSKIVEO_AUTHORITY, 0, nullptr), 0u);
  clsxsecctx* keys;
  // On a wrong identity the output is cleared, so no earlier pointer is mistaken for a result.
  EXPECT_EQ(clskiveo_GetSecCtx(context, 3, &keys), uint32_t(CLSKIVEO_BAD_ID));
  EXPECT_EQ(keys, nullptr);
  ASSERT_EQ(clskiveo_GetSecCtx(context, CLSKIVEO_PEER, &keys), 0u);
  EXPECT_EQ(clsxsec_CheckCtxDSigReady(keys, CLSXSEC_METHOD, CLSXSEC_VERIFY), 0u);
  // Null arguments take the peer's keys away. The pointer fetched before shows it at once: it
  // leads to the context's own keys, not to a copy of them.
  EXPECT_EQ(clskiveo_setAuthority(context, CLSKIVEO_PEER, nullptr, nullptr), 0u);
  EXPECT_NE(clsxsec_CheckCtxDSigReady(keys, CLSXSEC_METHOD, CLSXSEC_VERIFY), 0u);
  clskiveo_Term(context);

  const uint32_t tolerant = CLSKIVEO_NO_DISCOVERY | CLSKIVEO_TOLERANT;
  ASSERT_EQ(clskiveo_Init(&context, tolerant, CLSKIVEO_PRODUCER, 0, nullptr), 0u);
  clsxsecctx* others_keys;
  // A producer is neither peer nor authority, so each of the two has a key context of its own and
  // may be given keys separately.
  ASSERT_EQ(clskiveo_GetSecCtx(context, CLSKIVEO_PEER, &keys), 0u);
  ASSERT_EQ(clskiveo_GetSecCtx(context, CLSKIVEO_AUTHORITY, &others_keys), 0u);
  EXPECT_NE(keys, others_keys) << "who is neither of them can give keys to both";
  clskiveo_Term(context);
}

TEST(ProfileSecurity, takes_wallets_that_are_renewed_just_after_its_start) {
  ProfileHome home;
  home.add_wallets();
  clskiveocx* context;
  ASSERT_EQ(clskiveo_Init(&context, CLSKIVEO_THREADED | CLSKIVEO_NO_DISCOVERY, CLSKIVEO_PEER, 0, nullptr),
            0u);
  // Each call makes new keys and has a profile signed with them. It can only verify if the context
  // has read the wallets again, as the keys it holds are out of date.
  const auto verify_with_new_wallets = [&] {
    home.add_wallets();
    clskiveop* profile;
    EXPECT_EQ(clskiveo_makeProfile(context, &profile), 0u);
    EXPECT_EQ(clskiveo_profileSetXmlText(profile, home.signed_profile("").c_str()), 0u);
    const uint32_t result = clskiveo_profileVerify(profile, CLSKIVEO_PEER);
    clskiveo_profileDestroy(profile);
    return result;
  };
  // Static, so that the lambdas for the clock can use it without a capture. The time stands still
  // until a test moves it.
  static const uint32_t now = tick_ms();
  profile::time_source.tick = [] { return now; };
  // The first renewal is noticed without any time passing, so the reading at the start doesn't
  // delay the next one. The second comes in the same tick and has to wait; after 3100 ms the
  // wallets are read again.
  EXPECT_EQ(verify_with_new_wallets(), uint32_t(CLSKIVEO_SIG_VALPEER));
  EXPECT_EQ(verify_with_new_wallets(), uint32_t(CLSKIVEO_SIG_INVALID)) << "wallets are read too often";
  profile::time_source.tick = [] { return now + 3100; };
  EXPECT_EQ(verify_with_new_wallets(), uint32_t(CLSKIVEO_SIG_VALPEER));
  clskiveo_Term(context);
}

TEST(ProfileSecurity, tells_once_that_its_wallets_went) {
  ProfileHome home;
  home.add_wallets();
  std::string text = home.signed_profile("honest");
  // Both words have six letters, so only the content changes. The signature never fits, whatever
  // keys are there, and so each verification has a reason to look for newer ones.
  text.replace(text.find("honest"), 6, "forged");
  clskiveocx* context;
  ASSERT_EQ(clskiveo_Init(&context, CLSKIVEO_NO_DISCOVERY | CLSKIVEO_STDERR, CLSKIVEO_PEER, 0, nullptr), 0u);
  clskiveop* forged;
  ASSERT_EQ(clskiveo_makeProfile(context, &forged), 0u);
  ASSERT_EQ(clskiveo_profileSetXmlText(forged, text.c_str()), 0u);

  static uint32_t now;
  now = tick_ms();
  // Each look at the clock moves it on by 3100 ms, so no verification is kept from reading the
  // wallets by coming too soon.
  profile::time_source.tick = [] { return now += 3100; };
  testing::internal::CaptureStderr();
  for (int times = 0; times < 2; ++times) {
    for (const char* folder : {"wallets/peer", "wallets/pa"})
      std::filesystem::remove(home.folder(folder) + "/cwallet.sso");
    // Three failures in a row with the wallets gone may cause one alert only.
    for (int i = 0; i < 3; ++i)
      EXPECT_EQ(clskiveo_profileVerify(forged, CLSKIVEO_PEER), uint32_t(CLSKIVEO_SIG_INVALID));
    home.add_wallets();
    // A check with the wallets back in place ends the trouble, so their next loss is news and is
    // told again.
    EXPECT_EQ(clskiveo_profileVerify(forged, CLSKIVEO_PEER), uint32_t(CLSKIVEO_SIG_INVALID));
  }
  const std::string alerts = testing::internal::GetCapturedStderr();
  size_t count = 0;
  // Moving on by one after each hit keeps find() from returning the same place forever.
  for (size_t at = 0; (at = alerts.find("There are no keys to verify", at)) != std::string::npos; ++at)
    ++count;
  // Two rounds with three checks each give two alerts, one per loss, and not six.
  EXPECT_EQ(count, 2u) << alerts;
  clskiveo_profileDestroy(forged);
  clskiveo_Term(context);
}

}  // namespace
}  // namespace qvx::profile_test

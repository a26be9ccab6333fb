/*
 * Tests signing and verifying with key records of several kinds: plain RSA and DSA keys,
 * certificates, open wallets and wallet images. A record is either passed directly to a call or
 * loaded into the context of the fixture, which then serves the calls that take no key. The tests
 * fix which status each misuse gives, what a failed load leaves behind and who owns copied
 * records. The last tests cover digests and Base64 on the library's buffers, where a helper reads
 * each buffer and releases it in one step.
 */
#include <gtest/gtest.h>
#include <openssl/dsa.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include "platform/keys/crypto_call.h"
#include "qvx/clsxsec.h"
#include "qvx/wallet.h"
#include "support/short_of_memory.h"
#include "support/test_identity.h"

using namespace qvx;

namespace {

constexpr std::string_view kData = "signed bytes";

const TestIdentity& peer() {
  // Made at the first use and then shared by all tests, so that signatures and keys taken in
  // different places belong together.
  static const TestIdentity identity("Kiveo_peer");
  return identity;
}
const TestIdentity& authority() {
  static const TestIdentity identity("Kiveo_pa");
  return identity;
}

// The record only points into the string, which therefore has to outlive it; a temporary is fine
// within a single call such as sign(record(...)).
clsxsecCK record(uint32_t kind, const std::string& data, const char* name = nullptr) {
  clsxsecCK made{};
  made.kind = kind;
  made.data = const_cast<char*>(data.data());
  made.length = uint32_t(data.size());
  made.name = name;
  return made;
}

// For an open wallet the data is the handle itself and the length stays 0.
clsxsecCK record(uint32_t kind, qvx_wallet* wallet, const char* name = nullptr) {
  clsxsecCK made{};
  made.kind = kind;
  made.data = wallet;
  made.name = name;
  return made;
}

/// A wallet of the peer, which trusts the authority.
qvx_wallet* peer_wallet() {
  qvx_wallet* const wallet = qvx_wallet_create();
  const auto& [key, ignored, certificate] = peer();
  EXPECT_EQ(qvx_wallet_put_key(wallet, key.data(), key.size(), certificate.data(), certificate.size()), 0u);
  const std::string& trusted = authority().certificate;
  EXPECT_EQ(qvx_wallet_put_trusted(wallet, trusted.data(), trusted.size()), 0u);
  return wallet;
}

struct Keys : testing::Test {
  Keys() { clsxsec_Init(clskgcbGetDefaultCallbacks(), 0, 0, nullptr, &context); }
  // Ending the context is part of each test, since its status is checked as well.
  ~Keys() override { EXPECT_EQ(clsxsec_Term(&context), 0u); }

  std::string sign(const clsxsecCK& key) {
    char signature[512];
    uint32_t length = 0;
    EXPECT_EQ(clsxsec_CKSign(context, &key, kData.data(), kData.size(), signature, sizeof signature, &length),
              0u);
    // The length is given explicitly because a signature is binary and may contain zero bytes.
    return {signature, length};
  }

  /// The status of a signature, or else the result.
  uint64_t verify(const std::string& signature, std::string_view data = kData) {
    // A call that returned 0 without setting the status would show up as 99.
    uint32_t status = 99;
    const uint64_t result =
        clsxsec_CtxCKVerify(context, data.data(), data.size(), signature.data(), signature.size(), &status);
    // Folds both outcomes into one value: the error if the call failed, otherwise the verdict on
    // the signature.
    return result ? result : status;
  }

  clsxsecctx* context;
};

TEST_F(Keys, verify_what_they_signed_and_nothing_else) {
  const std::string signature = sign(record(CLSXSEC_RSA_PRIVATE, peer().private_key));
  const clsxsecCK certificate = record(CLSXSEC_CERTIFICATE, peer().certificate);
  const clsxsecCK key = record(CLSXSEC_RSA_PUBLIC, peer().public_key);
  // The certificate and the bare public key hold the same key and must give the same answers.
  for (const clsxsecCK* const own : {&certificate, &key}) {
    ASSERT_EQ(clsxsec_SetCtxCK(context, own), 0u);
    // Two kinds of refusal are kept apart. A signature of the right length that does not match
    // gives CLSXSEC_INVALID with a successful call. Empty data, or a signature that is empty or
    // one byte short, makes the call itself fail.
    EXPECT_EQ(verify(signature), CLSXSEC_VALID);
    EXPECT_EQ(verify(signature, "signed Bytes"), CLSXSEC_INVALID);
    EXPECT_EQ(verify(signature, ""), CLSXERR_SEC_BSAFE_ERROR);
    EXPECT_EQ(verify(signature.substr(1)), CLSXERR_SEC_BSAFE_DATA);
    EXPECT_EQ(verify(""), CLSXERR_SEC_BSAFE_DATA);
    // Full length, so it is judged as a signature and not rejected as malformed data.
    EXPECT_EQ(verify(std::string(signature.size(), '\xff')), CLSXSEC_INVALID);
  }
  const clsxsecCK foreign = record(CLSXSEC_CERTIFICATE, authority().certificate);
  ASSERT_EQ(clsxsec_SetCtxCK(context, &foreign), 0u);
  EXPECT_EQ(verify(signature), CLSXSEC_INVALID);
}

TEST_F(Keys, of_dsa_are_taken_directly_only) {
  const CryptoCall call;
  // Parameters have to be generated first, because the context that makes the key pair is built
  // from them.
  const Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> maker(EVP_PKEY_CTX_new_from_name(nullptr, "DSA", nullptr));
  EVP_PKEY *parameters = nullptr, *made = nullptr;
  EVP_PKEY_paramgen_init(maker.get());
  EVP_PKEY_CTX_set_dsa_paramgen_bits(maker.get(), 1024);
  EVP_PKEY_CTX_set_dsa_paramgen_q_bits(maker.get(), 160);
  ASSERT_EQ(EVP_PKEY_paramgen(maker.get(), &parameters), 1);
  const Owned<EVP_PKEY, EVP_PKEY_free> owned_parameters(parameters);
  const Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> generator(
      EVP_PKEY_CTX_new_from_pkey(nullptr, parameters, nullptr));
  EVP_PKEY_keygen_init(generator.get());
  ASSERT_EQ(EVP_PKEY_keygen(generator.get(), &made), 1);
  const Owned<EVP_PKEY, EVP_PKEY_free> pair(made);
  // The private key is written in its own DSA form, the public one as a SubjectPublicKeyInfo.
  const auto private_bytes = encoded<std::string>(call, i2d_PrivateKey, static_cast<const EVP_PKEY*>(made));
  const auto public_bytes = encoded<std::string>(call, i2d_PUBKEY, static_cast<const EVP_PKEY*>(made));

  const clsxsecCK private_key = record(CLSXSEC_DSA_PRIVATE, private_bytes);
  const clsxsecCK public_key = record(CLSXSEC_DSA_PUBLIC, public_bytes);
  // The size is exact for a q of 160 bits. Each of the two integers takes up to 20 bytes, one
  // leading zero and 2 bytes of header, so 23; two of them with the outer header of 2 make 48.
  char signature[48];
  uint32_t length, status;
  ASSERT_EQ(clsxsec_CKSign(context, &private_key, "data", 4, signature, sizeof signature, &length), 0u);
  EXPECT_EQ(clsxsec_CKVerify(context, &public_key, "data", 4, signature, length, &status), 0u);
  EXPECT_EQ(status, uint32_t(CLSXSEC_VALID));
  EXPECT_EQ(clsxsec_CKVerify(context, &public_key, "Data", 4, signature, length, &status), 0u);
  EXPECT_EQ(status, uint32_t(CLSXSEC_INVALID));
  // Bytes that are no encoded signature make the call fail, whereas the wrong data above gave a
  // verdict.
  EXPECT_EQ(clsxsec_CKVerify(context, &public_key, "data", 4, "no signature", 12, &status),
            CLSXERR_SEC_BSAFE_DATA);
  // DSA keys work when passed to the call, but can be neither loaded into a context nor copied.
  EXPECT_EQ(clsxsec_SetCtxCK(context, &public_key), CLSXERR_UNIMPLEMENTED);
  clsxsecCK copy;
  EXPECT_EQ(clsxsec_CopyCK(nullptr, nullptr, &public_key, &copy, nullptr, nullptr), CLSXERR_UNIMPLEMENTED);
}

TEST_F(Keys, are_read_in_each_of_their_encodings) {
  const CryptoCall call;
  // d2i_AutoPrivateKey moves this pointer past what it read, so it needs a variable of its own.
  const auto* begin = reinterpret_cast<const unsigned char*>(peer().private_key.data());
  const Owned<EVP_PKEY, EVP_PKEY_free> key(
      d2i_AutoPrivateKey(nullptr, &begin, long(peer().private_key.size())));
  const Owned<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free> info(EVP_PKEY2PKCS8(key.get()));
  const auto pkcs8 = encoded<std::string>(call, i2d_PKCS8_PRIV_KEY_INFO,
                                          static_cast<const PKCS8_PRIV_KEY_INFO*>(info.get()));
  // For an RSA key i2d_PublicKey writes the bare PKCS#1 structure, without the algorithm around
  // it.
  const auto pkcs1 = encoded<std::string>(call, i2d_PublicKey, static_cast<const EVP_PKEY*>(key.get()));
  const std::string signature = sign(record(CLSXSEC_RSA_PRIVATE, pkcs8));
  // Comparing the bytes works because signing the same data with the same key gives the same
  // signature here.
  EXPECT_EQ(signature, sign(record(CLSXSEC_RSA_PRIVATE, peer().private_key)));
  const clsxsecCK public_key = record(CLSXSEC_RSA_PUBLIC, pkcs1);
  ASSERT_EQ(clsxsec_SetCtxCK(context, &public_key), 0u);
  EXPECT_EQ(verify(signature), CLSXSEC_VALID);
}

TEST_F(Keys, refuse_what_they_are_not_for) {
  const clsxsecCK private_key = record(CLSXSEC_RSA_PRIVATE, peer().private_key);
  const clsxsecCK public_key = record(CLSXSEC_RSA_PUBLIC, peer().public_key);
  char signature[512];
  uint32_t length, status = 99;
  EXPECT_EQ(clsxsec_CKSign(context, &public_key, "data", 4, signature, 512, &length),
            CLSXERR_SEC_NO_PRIVATE_KEY);
  EXPECT_EQ(clsxsec_CKVerify(context, &private_key, "data", 4, signature, 256, &status),
            CLSXERR_SEC_NO_PUBLIC_KEY);
  // A refused call leaves the caller's status untouched.
  EXPECT_EQ(status, 99u);
  // No key has been loaded yet, so the context has nothing to sign with.
  EXPECT_EQ(clsxsec_CtxCKSign(context, "data", 4, signature, 512, &length), CLSXERR_SEC_NO_PRIVATE_KEY);

  ASSERT_EQ(clsxsec_SetCtxCK(context, &private_key), 0u);
  // This key makes signatures of 256 bytes: 255 is one too few, and exactly 256 is accepted below.
  for (const uint32_t size : {63u, 64u, 255u}) {
    EXPECT_EQ(clsxsec_CtxCKSign(context, "data", 4, signature, size, &length), CLSXERR_SEC_BSAFE_ERROR)
        << size;
  }
  EXPECT_EQ(clsxsec_CtxCKSign(context, "data", 0, signature, 512, &length), CLSXERR_SEC_BSAFE_ERROR);
  EXPECT_EQ(clsxsec_CtxCKSign(context, "data", 4, signature, 256, &length), 0u);

  // A key that cannot be read takes the place of the old one.
  const clsxsecCK broken = record(CLSXSEC_RSA_PRIVATE, peer().public_key);
  EXPECT_EQ(clsxsec_SetCtxCK(context, &broken), CLSXERR_SEC_BSAFE_ERROR);
  uint32_t number;
  const char* step;
  // Gives the details behind the general status: the number of the error and the name of the step
  // that failed.
  clsxsec_GetDrovaErrorInfo(context, &number, &step);
  EXPECT_EQ(number, 29232u);
  EXPECT_STREQ(step, "B_SetKeyInfo");
  EXPECT_EQ(clsxsec_CheckCtxDSigReady(context, 1, CLSXSEC_SIGN), CLSXERR_SEC_NO_PRIVATE_KEY);
  // The status differs from the one for a context that was not given any key, which was
  // CLSXERR_SEC_NO_PRIVATE_KEY.
  EXPECT_EQ(clsxsec_CtxCKSign(context, "data", 4, signature, 512, &length), CLSXERR_SEC_BSAFE_ERROR);

  // What failed before is forgotten, also when the next call fails outside of the security functions.
  const clsxsecCK stale = record(CLSXSEC_OWN_WALLET, reinterpret_cast<qvx_wallet*>(8));
  EXPECT_EQ(clsxsec_SetCtxCK(context, &stale), CLSXERR_SEC_NO_WALLET);
  clsxsec_GetDrovaErrorInfo(context, &number, &step);
  EXPECT_EQ(number, 0u);
  EXPECT_EQ(step, nullptr);
}

TEST_F(Keys, are_ready_by_their_kind) {
  constexpr uint64_t kNoPrivate = CLSXERR_SEC_NO_PRIVATE_KEY, kNoPublic = CLSXERR_SEC_NO_PUBLIC_KEY;
  // The place of a row is the kind it describes, from 0 to 10, so rows must not be reordered. The
  // first column is for signing, the second for verifying.
  constexpr uint64_t kExpected[][2] = {{CLSXERR_FAIL, CLSXERR_FAIL},
                                       {0, kNoPublic},
                                       {kNoPrivate, 0},
                                       {0, kNoPublic},
                                       {kNoPrivate, 0},
                                       {CLSXERR_UNIMPLEMENTED, CLSXERR_UNIMPLEMENTED},
                                       {0, 0},
                                       {0, 0},
                                       {0, 0},
                                       {kNoPrivate, 0},
                                       {CLSXERR_UNIMPLEMENTED, CLSXERR_UNIMPLEMENTED}};
  // The key has no data at all, so the answers depend on its kind alone. Even the kinds that are
  // ready for both uses say nothing about whether a key could be loaded.
  clsxsecCK key{};
  for (const auto& [signs, verifies] : kExpected) {
    EXPECT_EQ(clsxsec_CKCheckDSigReady(context, 1, CLSXSEC_SIGN, &key), signs) << key.kind;
    EXPECT_EQ(clsxsec_CKCheckDSigReady(context, 1, CLSXSEC_VERIFY, &key), verifies) << key.kind;
    ++key.kind;
  }
  EXPECT_EQ(clsxsec_CKCheckDSigReady(context, 2, CLSXSEC_SIGN, &key), CLSXERR_UNIMPLEMENTED);
  EXPECT_EQ(clsxsec_CheckCtxDSigReady(context, 1, 3), CLSXERR_FAIL);
}

TEST_F(Keys, come_out_of_wallets) {
  qvx_wallet* const wallet = peer_wallet();
  qvx_wallet* const empty = qvx_wallet_create();
  void* bytes;
  uint32_t length;
  // The image is encrypted under this password and handed over in memory that the caller releases
  // with free, hence the copy into a string.
  ASSERT_EQ(qvx_wallet_image(wallet, "secret", &bytes, &length), 0u);
  const std::string image(static_cast<char*>(bytes), length);
  std::free(bytes);

  const std::string by_peer = sign(record(CLSXSEC_RSA_PRIVATE, peer().private_key));
  const std::string by_authority = sign(record(CLSXSEC_RSA_PRIVATE, authority().private_key));
  // Each row has a key, its password, the status of loading it, the signature it must then verify,
  // if any, and whether it can sign. Names match exactly, including case. Without a name an own
  // wallet gives its identity; an empty wallet has none and fails with a status different from
  // that for an unknown name. A wrong password and a missing one look the same.
  const struct {
    clsxsecCK key;
    const char* password;
    uint64_t result;
    const std::string* verified;
    bool signs;
  } cases[] = {
      {record(CLSXSEC_OWN_WALLET, wallet), nullptr, 0, &by_peer, true},
      {record(CLSXSEC_OWN_WALLET, wallet, "CN=Kiveo_peer"), nullptr, 0, &by_peer, true},
      {record(CLSXSEC_OWN_WALLET, wallet, "CN=Kiveo_Peer"), nullptr, CLSXERR_SEC_NO_IDENTITY, nullptr, false},
      {record(CLSXSEC_OWN_WALLET, empty), nullptr, CLSXERR_SEC_NO_PERSONA, nullptr, false},
      {record(CLSXSEC_TRUSTING_WALLET, wallet, "CN=Kiveo_pa"), nullptr, 0, &by_authority, false},
      {record(CLSXSEC_TRUSTING_WALLET, wallet, "CN=Kiveo_peer"), nullptr, CLSXERR_SEC_NO_CERTIFICATE, nullptr,
       false},
      {record(CLSXSEC_TRUSTING_WALLET, wallet, ""), nullptr, CLSXERR_SEC_NO_CERTIFICATE, nullptr, false},
      {record(CLSXSEC_WALLET_IMAGE, image, "CN=Kiveo_pa"), "secret", 0, &by_authority, false},
      {record(CLSXSEC_WALLET_IMAGE, image, "CN=Kiveo_pa"), "Secret", CLSXERR_SEC_NO_WALLET, nullptr, false},
      {record(CLSXSEC_WALLET_IMAGE, image, "CN=Kiveo_pa"), nullptr, CLSXERR_SEC_NO_WALLET, nullptr, false},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(&row - cases);
    clsxsecCK key = row.key;
    key.password = row.password;
    // Otherwise the key of the previous row could answer for one that failed to load.
    clsxsec_ClearCtxCK(context, 1, 1);
    EXPECT_EQ(clsxsec_SetCtxCK(context, &key), row.result);
    if (row.verified) {
      EXPECT_EQ(verify(*row.verified), CLSXSEC_VALID);
    }
    // Trusted certificates load and verify, but are not ready to sign; neither is a context whose
    // load failed.
    EXPECT_EQ(clsxsec_CheckCtxDSigReady(context, 1, CLSXSEC_SIGN) == 0, row.signs);
  }
  qvx_wallet_close(wallet);
  qvx_wallet_close(empty);
}

TEST_F(Keys, are_copied_with_memory_of_their_own) {
  const std::string data = "12345";
  clsxsecCK source = record(CLSXSEC_RSA_PUBLIC, data, "CN=Kiveo_pa"), copy{};
  // Values that neither copying nor disposing may change; their sum of 6 is checked at the end of
  // each round.
  copy.identity = copy.record_type = 3;
  for (const uint32_t length : {5u, 0u}) {
    source.length = length;
    ASSERT_EQ(clsxsec_CopyCK(nullptr, nullptr, &source, &copy, nullptr, nullptr), 0u);
    EXPECT_NE(copy.data, source.data);
    EXPECT_EQ(copy.length, length);
    // Reads up to a zero byte, which the source did not count in its length. The copy must
    // therefore end its data with one, even when the length is 0.
    EXPECT_EQ(std::string(static_cast<char*>(copy.data)), data.substr(0, length));
    EXPECT_STREQ(copy.name, source.name);
    EXPECT_EQ(clsxsec_DisposeCK(nullptr, nullptr, &copy, nullptr, nullptr), 0u);
    EXPECT_EQ(copy.name, nullptr);
    EXPECT_EQ(copy.identity + copy.record_type, 6u);  // these are not the copy's
  }

  const clsxsecCK own = record(CLSXSEC_OWN_WALLET, peer_wallet());
  ASSERT_EQ(clsxsec_CopyCK(nullptr, nullptr, &own, &copy, nullptr, nullptr), 0u);
  // The copy holds the wallet open for itself. Closing the original makes the first record stale,
  // while the copy can still be loaded.
  ASSERT_EQ(qvx_wallet_close(static_cast<qvx_wallet*>(own.data)), 0u);
  EXPECT_EQ(clsxsec_SetCtxCK(context, &own), CLSXERR_SEC_NO_WALLET);
  EXPECT_EQ(clsxsec_SetCtxCK(context, &copy), 0u);
  EXPECT_EQ(clsxsec_DisposeCK(nullptr, nullptr, &copy, nullptr, nullptr), 0u);
  EXPECT_EQ(clsxsec_CheckCtxDSigReady(context, 1, CLSXSEC_SIGN), 0u);  // the context keeps what it loaded
}

// Releases the buffer after copying its text, so the caller must not use it again. Some tests call
// this just to free a buffer.
std::string text_of(clsxbuf* buf) {
  std::string text(buf->buf_clsxbuf, buf->curlen_clsxbuf);
  // The zero byte after the text is not part of its length, but has to be there.
  EXPECT_EQ(buf->buf_clsxbuf[buf->curlen_clsxbuf], '\0');
  clsxbuf_FreePtr(&buf);
  return text;
}

// The caller owns the result and gives it back through text_of.
clsxbuf* buffer_of(const std::string& text, uint64_t capacity = 4096) {
  clsxbuf* buf;
  clsxbuf_CreatePtr(clskgcbGetDefaultCallbacks(), capacity, 1, &buf);
  clsxbuf_AppendTextN(buf, text.data(), text.size());
  return buf;
}

TEST(Digests, fit_into_any_buffer) {
  // None of the 20 bytes is zero, so the literal converts to a string in full.
  const std::string sha1_of_nothing =
      "\xda\x39\xa3\xee\x5e\x6b\x4b\x0d\x32\x55\xbf\xef\x95\x60\x18\x90\xaf\xd8\x07\x09";
  // The digest replaces the text in the same buffer, which may have to grow: 1 and 8 are too
  // small, 20 has no room for the final zero, and 21 is just enough.
  for (const uint64_t capacity : {1, 8, 20, 21, 64}) {
    clsxbuf* const buf = buffer_of("", capacity);
    EXPECT_EQ(clsxsec_DigestSha1(buf), 0u);
    EXPECT_EQ(text_of(buf), sha1_of_nothing);
  }
  clsxbuf *const source = buffer_of("abc"), *made;
  ASSERT_EQ(clsxsec_CreateDigestMD5(source, &made), 0u);
  EXPECT_EQ(text_of(made), "\x90\x01\x50\x98\x3c\xd2\x4f\xb0\xd6\x96\x3f\x7d\x28\xe1\x7f\x72");
  // Creating a digest makes a new buffer and leaves the source, which still has to be released.
  text_of(source);
}

TEST(Base64, has_newlines_between_full_lines_only) {
  for (const size_t size : {0, 1, 3, 47, 48, 49, 96, 97, 1000}) {
    SCOPED_TRACE(size);
    const std::string bytes(size, 'x');
    clsxbuf *const source = buffer_of(bytes), *encoded, *decoded;
    ASSERT_EQ(clsxsec_CreateEncodedBase64(source, 1, &encoded), 0u);
    const std::string_view text(encoded->buf_clsxbuf, encoded->curlen_clsxbuf);
    // Each 3 bytes, or the rest of them, become 4 characters, and a full line holds 48 bytes. For
    // 48 bytes that is 64 and no newline; for 49 it is 68 + 1 = 69. Size 0 is handled apart
    // because size - 1 would wrap around.
    EXPECT_EQ(text.size(), (size + 2) / 3 * 4 + (size ? (size - 1) / 48 : 0));
    // Lines have 64 characters, so newlines stand at 64, 129 and so on.
    for (size_t at = 64; at < text.size(); at += 65) EXPECT_EQ(text[at], '\n');
    ASSERT_EQ(clsxsec_CreateDecodedBase64(encoded, &decoded), 0u);
    EXPECT_EQ(text_of(decoded), bytes);
    // Only now, because text is a view into this buffer.
    text_of(encoded);
    text_of(source);
  }
  clsxbuf *const nonsense = buffer_of("?!"), *decoded;
  EXPECT_EQ(clsxsec_CreateDecodedBase64(nonsense, &decoded), CLSXERR_FAIL);
  // On failure the result is set to null, so there is nothing to release.
  EXPECT_EQ(decoded, nullptr);
  text_of(nonsense);
}

}  // namespace

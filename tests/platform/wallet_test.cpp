/*
 * Makes PKCS #12 images, sound and broken ones, and checks what Wallet reads from them. The first
 * functions put bags together as DER by hand, and with() has a wallet write them into an image.
 * slow_image() and image_of() use libcrypto instead and overwrite numbers of rounds before the
 * image is encoded. The tests then expect the same values back or a CryptoError, where time
 * matters within five seconds. One test exchanges images with the openssl program and is skipped
 * where there is none.
 */
#include "platform/wallet/wallet.h"

#include <gtest/gtest.h>
#include <openssl/pkcs12.h>

#include <chrono>
#include <cstdlib>

#include "support/temp_dir.h"
#include "support/test_identity.h"

using namespace qvx;

namespace {

/// One element of a DER text.
std::string der(char tag, const std::string& content) {
  // The bytes of the length, highest first, are used from 128 on: 300 gives 01 2c, so the element
  // begins with the tag, 82, 01 and 2c. A shorter content, also an empty one, has its size in a
  // single byte.
  std::string length;
  for (size_t rest = content.size(); rest; rest >>= 8) length.insert(0, 1, char(rest));
  if (content.size() < 128) return std::string{tag, char(content.size())} + content;
  return std::string{tag, char(0x80 | length.size())} + length + content;
}

// In ASN.1 these are SEQUENCE, SET, INTEGER, OCTET STRING, OBJECT IDENTIFIER and BMPString.
constexpr char kSequence = 0x30, kSet = 0x31, kNumber = 2, kOctets = 4, kName = 6, kText = 30;
// The constructed context tag [0], which wraps the value of a bag.
constexpr char kIn = char(0xa0);

/// The last numbers of names below 1.2.840.113549.1, which is that of the PKCS.
std::string pkcs_name(const std::string& last) { return der(kName, "\x2a\x86\x48\x86\xf7\x0d\x01" + last); }

/// Bags of PKCS #12 are numbered from 1: key, shrouded key, certificate, revocation list, secret, contents.
std::string bag(int kind, const std::string& value, char alias = 0) {
  // A BMPString has two bytes per character, the high one first, hence the zero before the alias.
  // Without an alias this attribute is built but not added.
  const std::string name =
      der(kSequence, pkcs_name("\x09\x14") + der(kSet, der(kText, std::string{'\0', alias})));
  return der(kSequence, pkcs_name(std::string("\x0c\x0a\x01") + char(kind)) + der(kIn, value) +
                            (alias ? der(kSet, name) : ""));
}

// Certificates, revocation lists and secrets have the same form within their bags: a type, then
// the value as octets under [0].
std::string typed(const std::string& type, const std::string& value) {
  return der(kSequence, pkcs_name(type) + der(kIn, der(kOctets, value)));
}

std::string with(const std::vector<std::string>& bags, const char* password = "secret") {
  Wallet wallet;
  for (const std::string& bytes : bags) wallet.others.emplace_back(bytes.begin(), bytes.end());
  return wallet.image(password);
}

TEST(Wallet, keeps_what_other_programs_put_into_its_image) {
  const std::string revoked = bag(4, typed("\x09\x17\x01", "a revocation list"));
  const std::string secret = bag(5, typed("\x07\x01", "of somebody"), 'a');
  // The secret lies one level deeper, in a bag of contents. It has to come out under its alias,
  // while the revocation list stays among the others as it was.
  Wallet wallet = Wallet::open(with({revoked, bag(6, der(kSequence, secret))}), "secret");
  // The first pass checks the image made by hand, the second what the wallet itself wrote from it
  // under another password.
  for (int i = 0; i < 2; ++i) {
    ASSERT_EQ(wallet.others.size(), 1u);
    EXPECT_EQ(view(wallet.others[0]), revoked);
    ASSERT_EQ(wallet.secrets.count("a"), 1u);
    EXPECT_EQ(view(wallet.secrets["a"]), "of somebody");
    wallet = Wallet::open(wallet.image("other"), "other");
  }
}

TEST(Wallet, keeps_secrets_under_every_alias_or_refuses_it) {
  Wallet wallet;
  const std::string names[] = {
      "", "plain", "caf\xc3\xa9", "\xe6\x97\xa5\xe6\x9c\xac", "\xf0\x9f\x94\x91", std::string(300, 'x')};
  for (const std::string& name : names) {
    // The secrets pile up, so each image also has to keep the aliases of the rounds before apart.
    wallet.secrets[name] = Secret(name.begin(), name.end());
    EXPECT_EQ(Wallet::open(wallet.image(nullptr), nullptr).secrets, wallet.secrets) << name;
  }
  // This is no UTF-8: the last byte announces a longer sequence, but nothing follows.
  wallet.secrets["caf\xe9"] = {};
  EXPECT_THROW(wallet.image(nullptr), CryptoError);
}

/// What a hostile image asks for.
enum class Where { mac, contents, old_contents, key };
// The largest number that a signed 32-bit integer holds, 2147483647.
constexpr long kMany = 0x7fffffff;

void ask_for_many_rounds(X509_ALGOR* encryption) {
  // The older schemes have the number of rounds directly in their parameter. PBES2 has it one
  // level deeper, in the parameter of its key derivation.
  if (OBJ_obj2nid(encryption->algorithm) != NID_pbes2) {
    const ASN1_ITEM* const form = ASN1_ITEM_rptr(PBEPARAM);
    auto* const found = static_cast<PBEPARAM*>(ASN1_TYPE_unpack_sequence(form, encryption->parameter));
    ASN1_INTEGER_set(found->iter, kMany);
    ASN1_TYPE_pack_sequence(form, found, &encryption->parameter);
    return PBEPARAM_free(found);
  }
  const ASN1_ITEM* const form = ASN1_ITEM_rptr(PBE2PARAM);
  const ASN1_ITEM* const key_form = ASN1_ITEM_rptr(PBKDF2PARAM);
  auto* const scheme = static_cast<PBE2PARAM*>(ASN1_TYPE_unpack_sequence(form, encryption->parameter));
  auto* const found =
      static_cast<PBKDF2PARAM*>(ASN1_TYPE_unpack_sequence(key_form, scheme->keyfunc->parameter));
  ASN1_INTEGER_set(found->iter, kMany);
  // Unpacking gave copies, so the changes must be packed again from the inside out: the outer
  // sequence takes in the key derivation's parameter as it is at that moment.
  ASN1_TYPE_pack_sequence(key_form, found, &scheme->keyfunc->parameter);
  ASN1_TYPE_pack_sequence(form, scheme, &encryption->parameter);
  PBKDF2PARAM_free(found);
  PBE2PARAM_free(scheme);
}

std::string image_of(STACK_OF(PKCS7) * safes, const char* password, long rounds = 2) {
  const CryptoCall call;
  const Owned<PKCS12, PKCS12_free> file(PKCS12_add_safes(safes, 0));
  // The MAC is computed with two rounds, not one: libcrypto leaves out a count of one as the
  // default, and then there would be no number to overwrite below.
  PKCS12_set_mac(file.get(), password, -1, nullptr, 0, 2, nullptr);
  const ASN1_INTEGER* stored;
  PKCS12_get0_mac(nullptr, nullptr, nullptr, &stored, file.get());
  // With the usual 2 the MAC stays valid, so a reader gets past it to the contents. With another
  // number it no longer fits, but a reader would only learn that after doing all the rounds.
  ASN1_INTEGER_set(const_cast<ASN1_INTEGER*>(stored), rounds);
  return encoded<std::string>(call, i2d_PKCS12, static_cast<const PKCS12*>(file.get()));
}

std::string slow_image(Where where, const char* password) {
  const TestIdentity peer("Kiveo_peer");
  const Key key = Key::decode(KeyKind::rsa_private, peer.private_key);
  STACK_OF(PKCS12_SAFEBAG)* bags = nullptr;
  STACK_OF(PKCS7)* safes = nullptr;
  // The bag belongs to the list, and the pointer only serves to change it in place. That has to
  // happen before PKCS12_add_safe(), which encodes and encrypts the bags.
  PKCS12_SAFEBAG* const made = PKCS12_add_key(&bags, key.get(), 0, 1, NID_aes_256_cbc, password);
  if (where == Where::key) {
    X509_ALGOR* encryption;
    X509_SIG_getm(const_cast<X509_SIG*>(PKCS12_SAFEBAG_get0_pkcs8(made)), &encryption, nullptr);
    ask_for_many_rounds(encryption);
  }
  // The old kind leads to the branch for PBEPARAM in ask_for_many_rounds(), AES to the one for
  // PBES2.
  const int kind = where == Where::old_contents ? NID_pbe_WithSHA1And3_Key_TripleDES_CBC : NID_aes_256_cbc;
  PKCS12_add_safe(&safes, bags, kind, 1, password);
  if (where == Where::contents || where == Where::old_contents) {
    // The algorithm of the contents exists only once the safe is made. Changing it leaves the
    // encrypted bytes as they are.
    ask_for_many_rounds(sk_PKCS7_value(safes, 0)->d.encrypted->enc_data->algorithm);
  }
  const std::string image = image_of(safes, password, where == Where::mac ? kMany : 2);
  sk_PKCS7_pop_free(safes, PKCS7_free);
  sk_PKCS12_SAFEBAG_pop_free(bags, PKCS12_SAFEBAG_free);
  return image;
}

void expect_refused_at_once(const std::string& image, const char* password) {
  // The exception alone proves little, since a wrong MAC or key would also end in one after all
  // the rounds. The time tells whether they were done.
  const auto begin = std::chrono::steady_clock::now();
  EXPECT_THROW(Wallet::open(image, password), CryptoError);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));
}

TEST(Wallet, refuses_an_image_that_would_take_hours) {
  const std::string password(32, 'p');
  for (const Where where : {Where::mac, Where::contents, Where::old_contents, Where::key}) {
    SCOPED_TRACE(int(where));
    const std::string image = slow_image(where, password.c_str());
    expect_refused_at_once(image, password.c_str());
    // In this form the password stands in the text itself, right before the image, so none is
    // passed.
    expect_refused_at_once("QVX-AUTO-LOGIN-1\n" + password + image, nullptr);
  }
}

TEST(Wallet, refuses_keys_that_would_take_hours) {
  // A private DSA key is a number; its public part is a power modulo p.
  const std::string p = '\x7f' + std::string(100'000, '\x7f');
  const std::string numbers = der(kSequence, der(kNumber, p) + der(kNumber, p) + der(kNumber, p));
  const std::string dsa = der(kSequence, der(kName, "\x2a\x86\x48\xce\x38\x04\x01") + numbers);
  // This is an unencrypted PKCS #8 key: version 0, the algorithm with its numbers, and the private
  // number within octets.
  const std::string key =
      der(kSequence, der(kNumber, std::string(1, '\0')) + dsa + der(kOctets, der(kNumber, p)));
  expect_refused_at_once(with({bag(1, key)}), "secret");
}

TEST(Wallet, refuses_an_image_whose_contents_are_left_out) {
  STACK_OF(PKCS12_SAFEBAG)* const bags = sk_PKCS12_SAFEBAG_new_null();
  STACK_OF(PKCS7)* safes = nullptr;
  ASSERT_EQ(PKCS12_add_safe(&safes, bags, NID_aes_256_cbc, 1, "secret"), 1);
  PKCS7* const safe = sk_PKCS7_value(safes, 0);
  // The encrypted bytes are optional in the format, so the image can still be encoded. The null
  // also keeps the freeing at the end from touching them again.
  ASN1_OCTET_STRING_free(std::exchange(safe->d.encrypted->enc_data->enc_data, nullptr));
  // image_of() computes the MAC over the safes as they are now, so it is right and the refusal has
  // to come from the contents.
  EXPECT_THROW(Wallet::open(image_of(safes, "secret"), "secret"), CryptoError);
  PKCS7_ENCRYPT_free(std::exchange(safe->d.encrypted, nullptr));
  EXPECT_THROW(Wallet::open(image_of(safes, "secret"), "secret"), CryptoError);
  sk_PKCS7_pop_free(safes, PKCS7_free);
  sk_PKCS12_SAFEBAG_free(bags);
}

TEST(Wallet, does_not_take_one_kind_of_value_for_another) {
  // Old versions of libcrypto take the four bytes of such a "certificate" for the place of a secret.
  const std::string odd = bag(5, typed("\x09\x16\x01", "\x01\x02\x03\x04"), 'a');
  // The bag says secret, but the type within it is not the one that the secret in the first test
  // has. It must be kept among the others, not read.
  const Wallet read = Wallet::open(with({odd}), "secret");
  EXPECT_TRUE(read.secrets.empty());
  EXPECT_EQ(read.others.size(), 1u);
}

TEST(Wallet, has_an_image_that_openssl_reads_and_writes) {
  if (std::system("openssl version >/dev/null 2>&1") != 0) GTEST_SKIP() << "no openssl program";
  const TempDir folder;
  const TestIdentity peer("Kiveo_peer"), authority("Kiveo_pa");
  Wallet wallet;
  wallet.put({Certificate::decode(peer.certificate), Key::decode(KeyKind::rsa_private, peer.private_key)});
  wallet.put_trusted(Certificate::decode(authority.certificate));
  wallet.secrets["alias"] = Secret(3, 's');
  write_file(folder.file("ours.p12"), wallet.image("secret"));

  const auto run = [&](const std::string& command) {
    return std::system(
        ("cd " + folder.path() + " && openssl pkcs12 " + command + " >/dev/null 2>&1").c_str());
  };
  ASSERT_EQ(run("-in ours.p12 -passin pass:secret -nodes -out all.pem"), 0);
  EXPECT_NE(run("-in ours.p12 -passin pass:Secret -nodes -out no.pem"), 0);
  ASSERT_EQ(run("-in ours.p12 -passin pass:secret -cacerts -nokeys -out trusted.pem"), 0);
  // openssl tells own certificates from others by the key ID they share with a key, so -clcerts
  // and -cacerts only separate the two if the image has it.
  ASSERT_EQ(run("-in ours.p12 -passin pass:secret -clcerts -nodes -out own.pem"), 0);
  ASSERT_EQ(run("-export -in own.pem -certfile trusted.pem -passout pass:other -name us -caname them -out "
                "theirs.p12"),
            0);

  const Wallet read = Wallet::open(read_file(folder.file("theirs.p12")), "other");
  ASSERT_EQ(read.identities.size(), 1u);
  EXPECT_EQ(read.identities[0].certificate.subject(), "CN=Kiveo_peer");
  // The certificate that verifies is the original one, which shows that the key came through both
  // programs unchanged.
  const std::string signature = read.identities[0].key.sign("data");
  EXPECT_EQ(Certificate::decode(peer.certificate).public_key().verify("data", signature), Verdict::valid);
  EXPECT_NE(read.find_trusted("CN=Kiveo_pa"), nullptr);

  // The names stay: two for the key and its certificate, one for the other.
  write_file(folder.file("back.p12"), read.image("third"));
  ASSERT_EQ(run("-in back.p12 -passin pass:third -nodes -out back.pem"), 0);
  const std::string text = read_file(folder.file("back.pem"));
  // If the first search fails, first + 1 wraps around to 0 and the second fails too, so checking
  // the second is enough.
  const size_t first = text.find("friendlyName: us"), second = text.find("friendlyName: us", first + 1);
  EXPECT_NE(second, text.npos);
  EXPECT_NE(text.find("friendlyName: them"), text.npos);
}

TEST(Wallet, refuses_a_damaged_image) {
  const TestIdentity peer("Kiveo_peer");
  Wallet wallet;
  wallet.put_trusted(Certificate::decode(peer.certificate));
  for (const char* const password : {"secret", static_cast<const char*>(nullptr)}) {
    const std::string image = wallet.image(password);
    for (size_t at = 0; at < image.size(); at += 7) {
      // The image is cut to its first bytes, from none on, and is never whole here.
      EXPECT_THROW(Wallet::open(image.substr(0, at), password), CryptoError) << at;
      std::string changed = image;
      // Flipping two bits makes the byte differ whatever it was.
      changed[at] = char(changed[at] ^ 0x41);
      try {
        // Some bytes don't matter, so opening may succeed, but then the certificate must be there.
        // Any exception other than CryptoError fails the test.
        EXPECT_EQ(Wallet::open(changed, password).trusted.size(), 1u) << at;
      } catch (const CryptoError&) {
      }
    }
  }
}

}  // namespace

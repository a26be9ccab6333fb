#include <openssl/err.h>
#include <openssl/pkcs12.h>

#include <algorithm>

#include "platform/keys/digest.h"
#include "platform/random.h"
#include "platform/text.h"
#include "platform/wallet/wallet.h"

// The image of a wallet is a PKCS #12 file. An auto-login image has its password before that:
// "QVX-AUTO-LOGIN-1\n" and 32 hexadecimal digits.

namespace qvx {

namespace {

constexpr std::string_view kAutoLogin = "QVX-AUTO-LOGIN-1\n";
constexpr size_t kAutoLoginPassword = 32;

constexpr int kIterations = 10'000;
/// An image that asks for more would keep whoever opens it busy for minutes.
constexpr long kMostIterations = 10'000'000;

constexpr char kRead[] = "read a wallet";
constexpr char kWrite[] = "write a wallet";

void free_bags(STACK_OF(PKCS12_SAFEBAG) * bags) { sk_PKCS12_SAFEBAG_pop_free(bags, PKCS12_SAFEBAG_free); }
void free_safes(STACK_OF(PKCS7) * safes) { sk_PKCS7_pop_free(safes, PKCS7_free); }

using Image = Owned<PKCS12, PKCS12_free>;
using Bags = Owned<STACK_OF(PKCS12_SAFEBAG), free_bags>;
using Safes = Owned<STACK_OF(PKCS7), free_safes>;

std::string octets(const ASN1_TYPE* value) {
  if (!value || value->type != V_ASN1_OCTET_STRING) return {};
  const ASN1_OCTET_STRING* const text = value->value.octet_string;
  return {reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)), size_t(ASN1_STRING_length(text))};
}

/// Gathers what the bags of an image hold and puts keys and certificates together.
class Reader {
 public:
  Reader(const CryptoCall& call, const char* password) : call_(call), password_(password) {}

  void add(const PKCS7* safe) {
    const int kind = OBJ_obj2nid(safe->type);
    const Bags bags(kind == NID_pkcs7_data ? PKCS12_unpack_p7data(const_cast<PKCS7*>(safe))
                    : kind == NID_pkcs7_encrypted
                        ? PKCS12_unpack_p7encdata(const_cast<PKCS7*>(safe), password_, -1)
                        : nullptr);
    call_.must(bags.get(), kRead);
    for (int i = 0; i < sk_PKCS12_SAFEBAG_num(bags.get()); ++i) add(sk_PKCS12_SAFEBAG_value(bags.get(), i));
  }

  Wallet wallet() {
    for (const auto& key : keys_) {
      const auto own = std::find_if(certificates_.begin(), certificates_.end(), [&](const auto& item) {
        return !key.first.empty() && item.first == key.first;
      });
      if (own == certificates_.end()) call_.fail("find the certificate of a wallet's key");
      wallet_.identities.push_back({std::move(own->second), key.second});
      certificates_.erase(own);
    }
    for (auto& [id, certificate] : certificates_) wallet_.trusted.push_back(std::move(certificate));
    return std::move(wallet_);
  }

 private:
  void add(const PKCS12_SAFEBAG* bag) {
    const std::string id = octets(PKCS12_SAFEBAG_get0_attr(bag, NID_localKeyID));
    switch (PKCS12_SAFEBAG_get_nid(bag)) {
      case NID_keyBag:
        add_key(id, PKCS12_SAFEBAG_get0_p8inf(bag));
        break;
      case NID_pkcs8ShroudedKeyBag: {
        const Owned<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free> key(
            PKCS12_decrypt_skey(bag, password_, -1));
        add_key(id, key.get());
        break;
      }
      case NID_certBag:
        if (PKCS12_SAFEBAG_get_bag_nid(bag) == NID_x509Certificate) {
          Owned<X509, X509_free> found(call_.must(PKCS12_SAFEBAG_get1_cert(bag), kRead));
          certificates_.emplace_back(id, Certificate(std::move(found)));
        }
        break;
      case NID_secretBag:
        add_secret(bag);
        break;
    }
  }

  void add_key(const std::string& id, const PKCS8_PRIV_KEY_INFO* info) {
    Owned<EVP_PKEY, EVP_PKEY_free> key(call_.must(EVP_PKCS82PKEY(call_.must(info, kRead)), kRead));
    keys_.emplace_back(id, Key(std::move(key)));
  }

  void add_secret(const PKCS12_SAFEBAG* bag) {
    const ASN1_TYPE* const value = PKCS12_SAFEBAG_get0_bag_obj(bag);
    char* const alias = PKCS12_get_friendlyname(const_cast<PKCS12_SAFEBAG*>(bag));
    if (!value || value->type != V_ASN1_OCTET_STRING || !alias) return;
    const std::unique_ptr<char, Releaser<release>> owned(alias);
    const auto* const text = reinterpret_cast<const char*>(ASN1_STRING_get0_data(value->value.octet_string));
    wallet_.secrets[alias] = Secret(text, text + ASN1_STRING_length(value->value.octet_string));
  }

  static void release(char* text) { OPENSSL_free(text); }

  const CryptoCall& call_;
  const char* const password_;
  Wallet wallet_;
  std::vector<std::pair<std::string, Key>> keys_;
  std::vector<std::pair<std::string, Certificate>> certificates_;
};

void check_password(const CryptoCall& call, PKCS12* image, const char* password) {
  const ASN1_INTEGER* iterations = nullptr;
  PKCS12_get0_mac(nullptr, nullptr, nullptr, &iterations, image);
  if (iterations && (ASN1_INTEGER_get(iterations) < 1 || ASN1_INTEGER_get(iterations) > kMostIterations)) {
    call.fail(kRead);
  }
  if (PKCS12_verify_mac(image, password, -1)) return;
  // libcrypto notes an error for everything but a password that doesn't fit.
  if (ERR_peek_error()) call.fail(kRead);
  throw WrongPassword();
}

/// Fills bags and packs them.
class Writer {
 public:
  Writer(const CryptoCall& call, const char* password) : call_(call), password_(password) {
    call.must(bags_ = sk_PKCS12_SAFEBAG_new_null(), kWrite);
  }
  ~Writer() { free_bags(bags_); }
  Writer(const Writer&) = delete;
  Writer& operator=(const Writer&) = delete;

  void add(const Identity& identity) {
    std::string id = digest(Digest::sha1, identity.certificate.bytes());
    PKCS12_SAFEBAG* const key =
        PKCS12_add_key(&bags_, identity.key.get(), 0, kIterations, NID_aes_256_cbc, password_);
    for (PKCS12_SAFEBAG* const bag : {add(identity.certificate), call_.must(key, kWrite)}) {
      call_.must(PKCS12_add_localkeyid(bag, reinterpret_cast<unsigned char*>(id.data()), int(id.size())),
                 kWrite);
    }
  }

  PKCS12_SAFEBAG* add(const Certificate& certificate) {
    return call_.must(PKCS12_add_cert(&bags_, certificate.get()), kWrite);
  }

  void add(const std::string& alias, const Secret& secret) {
    PKCS12_SAFEBAG* const bag =
        PKCS12_add_secret(&bags_, NID_pkcs7_data, bytes_of(view(secret)), int(secret.size()));
    call_.must(PKCS12_add_friendlyname_utf8(call_.must(bag, kWrite), alias.data(), int(alias.size())),
               kWrite);
  }

  std::string image() const {
    STACK_OF(PKCS7)* made = nullptr;
    const int packed = PKCS12_add_safe(&made, bags_, NID_aes_256_cbc, kIterations, password_);
    const Safes safes(made);
    call_.must(packed, kWrite);
    const Image image(call_.must(PKCS12_add_safes(made, 0), kWrite));
    call_.must(PKCS12_set_mac(image.get(), password_, -1, nullptr, 0, kIterations, EVP_sha256()), kWrite);
    return encoded<std::string>(call_, i2d_PKCS12, static_cast<const PKCS12*>(image.get()));
  }

 private:
  const CryptoCall& call_;
  const char* const password_;
  STACK_OF(PKCS12_SAFEBAG) * bags_;
};

std::string random_password() {
  std::string password;
  while (password.size() < kAutoLoginPassword) password += format("%08x", random_number<uint32_t>());
  return password;
}

}  // namespace

Wallet Wallet::open(std::string_view image, const char* password) {
  std::string auto_login;
  if (image.starts_with(kAutoLogin)) {
    image.remove_prefix(kAutoLogin.size());
    auto_login = image.substr(0, kAutoLoginPassword);
    image.remove_prefix(auto_login.size());
    password = auto_login.c_str();
  }

  const CryptoCall call;
  const unsigned char* end = bytes_of(image);
  const Image file(call.must(d2i_PKCS12(nullptr, &end, long(image.size())), kRead));
  if (!password) throw WrongPassword();
  check_password(call, file.get(), password);

  const Safes safes(call.must(PKCS12_unpack_authsafes(file.get()), kRead));
  Reader reader(call, password);
  for (int i = 0; i < sk_PKCS7_num(safes.get()); ++i) reader.add(sk_PKCS7_value(safes.get(), i));
  return reader.wallet();
}

std::string Wallet::image(const char* password) const {
  const std::string auto_login = password ? "" : random_password();
  const CryptoCall call;
  Writer writer(call, password ? password : auto_login.c_str());
  for (const Identity& identity : identities) writer.add(identity);
  for (const Certificate& certificate : trusted) writer.add(certificate);
  for (const auto& [alias, secret] : secrets) writer.add(alias, secret);
  return (password ? "" : std::string(kAutoLogin) + auto_login) + writer.image();
}

}  // namespace qvx

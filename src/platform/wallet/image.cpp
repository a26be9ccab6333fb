/*
 * Turns the bytes of a PKCS #12 file into a Wallet and back. Wallet::open takes the password from
 * an auto-login image or from the caller, has Reader check the MAC, unpacks each safe, and only at
 * the end joins keys with certificates by their local key ids. Key derivations and large keys are
 * first paid from one budget of rounds. Wallet::image goes the other way: Writer gathers bags,
 * encrypts them as one safe and adds the MAC. Bags that Reader has no place for travel through
 * Wallet::others in their encoded form.
 */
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

constexpr int kRounds = 10'000;
/// Of all that an image holds together. One that asks for more would keep whoever opens it busy for minutes.
constexpr long kMostRounds = 10'000'000;
constexpr long kLargestKey = 16'384;  // bytes

constexpr char kRead[] = "read a wallet";
constexpr char kWrite[] = "write a wallet";

/// The text of a secret bag as the library writes it; null for any other bag.
ASN1_OCTET_STRING* secret_in(const PKCS12_SAFEBAG* bag) {
  if (PKCS12_SAFEBAG_get_nid(bag) != NID_secretBag) return nullptr;
  // For some other types, old versions of libcrypto give a pointer to something else.
  if (PKCS12_SAFEBAG_get_bag_nid(bag) != NID_pkcs7_data) return nullptr;
  const ASN1_TYPE* const value = PKCS12_SAFEBAG_get0_bag_obj(bag);
  return value && value->type == V_ASN1_OCTET_STRING ? value->value.octet_string : nullptr;
}

/// Libcrypto would leave the secrets in the memory that it releases.
void wipe(const STACK_OF(PKCS12_SAFEBAG) * bags) {
  for (int i = 0; i < sk_PKCS12_SAFEBAG_num(bags); ++i) {
    const PKCS12_SAFEBAG* const bag = sk_PKCS12_SAFEBAG_value(bags, i);
    // Only a bag of nested bags has these. For others libcrypto gives null, and it counts -1 in a
    // null stack, so the recursion ends.
    wipe(PKCS12_SAFEBAG_get0_safes(bag));
    if (ASN1_OCTET_STRING* const secret = secret_in(bag)) {
      OPENSSL_cleanse(secret->data, size_t(secret->length));
    }
  }
}

void free_bags(STACK_OF(PKCS12_SAFEBAG) * bags) {
  wipe(bags);
  sk_PKCS12_SAFEBAG_pop_free(bags, PKCS12_SAFEBAG_free);
}
void free_safes(STACK_OF(PKCS7) * safes) { sk_PKCS7_pop_free(safes, PKCS7_free); }

using Image = Owned<PKCS12, PKCS12_free>;
using Bags = Owned<STACK_OF(PKCS12_SAFEBAG), free_bags>;
using Safes = Owned<STACK_OF(PKCS7), free_safes>;

std::string octets(const ASN1_TYPE* value) {
  if (!value || value->type != V_ASN1_OCTET_STRING) return {};
  const ASN1_OCTET_STRING* const text = value->value.octet_string;
  return {reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)), size_t(ASN1_STRING_length(text))};
}

void free_text(void* text) { OPENSSL_free(text); }
using Name = Owned<char, free_text>;

/// In UTF-8; null for a bag without a name.
Name friendly_name(const PKCS12_SAFEBAG* bag) {
  const ASN1_TYPE* const name = PKCS12_SAFEBAG_get0_attr(bag, NID_friendlyName);
  if (!name || name->type != V_ASN1_BMPSTRING) return Name(nullptr);
  const ASN1_STRING* const units = name->value.bmpstring;
  std::string text(reinterpret_cast<const char*>(ASN1_STRING_get0_data(units)),
                   size_t(ASN1_STRING_length(units)));
  text.append(2, '\0');  // else libcrypto has no room for a last character that takes three bytes
  return Name(OPENSSL_uni2utf8(bytes_of(text), int(text.size())));
}

template <class Parameters, auto free>
Owned<Parameters, free> parameters_of(const X509_ALGOR* algorithm, const ASN1_ITEM* form) {
  return Owned<Parameters, free>(
      static_cast<Parameters*>(ASN1_TYPE_unpack_sequence(form, algorithm->parameter)));
}

/// How many rounds an encryption's key takes; 0 when that cannot be told.
long rounds_of(const X509_ALGOR* encryption) {
  // The older schemes name their rounds directly. PBES2 wraps a key function of its own, whose
  // parameters hold them; any function but PBKDF2 counts as unknown.
  if (OBJ_obj2nid(encryption->algorithm) != NID_pbes2) {
    const auto found = parameters_of<PBEPARAM, PBEPARAM_free>(encryption, ASN1_ITEM_rptr(PBEPARAM));
    return found ? ASN1_INTEGER_get(found->iter) : 0;
  }
  const auto scheme = parameters_of<PBE2PARAM, PBE2PARAM_free>(encryption, ASN1_ITEM_rptr(PBE2PARAM));
  if (!scheme || OBJ_obj2nid(scheme->keyfunc->algorithm) != NID_id_pbkdf2) return 0;
  const auto found =
      parameters_of<PBKDF2PARAM, PBKDF2PARAM_free>(scheme->keyfunc, ASN1_ITEM_rptr(PBKDF2PARAM));
  return found ? ASN1_INTEGER_get(found->iter) : 0;
}

/// Gathers what the bags of an image hold and puts keys and certificates together.
class Reader {
 public:
  Reader(const CryptoCall& call, const char* password) : call_(call), password_(password) {}

  void check_password(PKCS12* image) {
    const ASN1_INTEGER* rounds = nullptr;
    PKCS12_get0_mac(nullptr, nullptr, nullptr, &rounds, image);
    // A file may leave the count out, which stands for one round. It is spent before
    // PKCS12_verify_mac runs, since the check itself is what takes the time.
    spend(rounds ? ASN1_INTEGER_get(rounds) : 1);
    if (PKCS12_verify_mac(image, password_, -1)) return;
    // libcrypto notes an error for everything but a password that doesn't fit.
    if (ERR_peek_error()) call_.fail(kRead);
    throw WrongPassword();
  }

  void add(const PKCS7* safe) {
    const int kind = OBJ_obj2nid(safe->type);
    // What it holds may be left out, and old versions of libcrypto don't look.
    call_.must(safe->d.ptr, kRead);
    if (kind == NID_pkcs7_encrypted) {
      const PKCS7_ENC_CONTENT& content = *safe->d.encrypted->enc_data;
      call_.must(content.enc_data, kRead);
      spend(rounds_of(content.algorithm));
    }
    const Bags bags(kind == NID_pkcs7_data ? PKCS12_unpack_p7data(const_cast<PKCS7*>(safe))
                    : kind == NID_pkcs7_encrypted
                        ? PKCS12_unpack_p7encdata(const_cast<PKCS7*>(safe), password_, -1)
                        : nullptr);
    add(call_.must(bags.get(), kRead));
  }

  // Called once, after the last safe: an image may bring a certificate before or after its key,
  // and the members are moved out.
  Wallet wallet() {
    for (const auto& key : keys_) {
      const auto own = std::find_if(certificates_.begin(), certificates_.end(), [&](const auto& item) {
        // Two missing ids are both empty and would otherwise match, pairing a key with an
        // unrelated certificate.
        return !key.first.empty() && item.first == key.first;
      });
      if (own == certificates_.end()) call_.fail("find the certificate of a wallet's key");
      wallet_.identities.emplace_back(std::move(own->second), key.second);
      // What is left afterwards has no key here and counts as trusted. A second key with the same
      // id finds nothing any more, so the image is refused.
      certificates_.erase(own);
    }
    for (auto& [id, certificate] : certificates_) wallet_.trusted.push_back(std::move(certificate));
    return std::move(wallet_);
  }

 private:
  // Takes rounds from what all parts of the image share. The 0 of rounds_of and the -1 that
  // libcrypto gives for a number too large for a long are refused here too. With 30,000 rounds
  // spent, the next part may ask for 9,970,000 but not for one more.
  void spend(long rounds) {
    if (rounds < 1 || rounds > rounds_left_) call_.fail(kRead);
    rounds_left_ -= rounds;
  }

  void add(const STACK_OF(PKCS12_SAFEBAG) * bags) {
    for (int i = 0; i < sk_PKCS12_SAFEBAG_num(bags); ++i) add(sk_PKCS12_SAFEBAG_value(bags, i));
  }

  // Sorts one bag by its type. What breaks out of the switch, such as a certificate that is no
  // X.509 or a secret without an alias, is kept in its encoded form like a type without a case, so
  // that Writer can put it back.
  void add(const PKCS12_SAFEBAG* bag) {
    const std::string id = octets(PKCS12_SAFEBAG_get0_attr(bag, NID_localKeyID));
    switch (PKCS12_SAFEBAG_get_nid(bag)) {
      case NID_keyBag:
        return add_key(id, PKCS12_SAFEBAG_get0_p8inf(bag));
      case NID_pkcs8ShroudedKeyBag: {
        const X509_ALGOR* encryption;
        X509_SIG_get0(PKCS12_SAFEBAG_get0_pkcs8(bag), &encryption, nullptr);
        // Before PKCS12_decrypt_skey, which does the rounds. If that fails it gives null, which
        // add_key refuses.
        spend(rounds_of(encryption));
        const Owned<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free> key(
            PKCS12_decrypt_skey(bag, password_, -1));
        return add_key(id, key.get());
      }
      case NID_certBag:
        if (PKCS12_SAFEBAG_get_bag_nid(bag) == NID_x509Certificate) return add_certificate(id, bag);
        break;
      case NID_secretBag:
        if (add_secret(bag)) return;
        break;
      case NID_safeContentsBag:
        return add(PKCS12_SAFEBAG_get0_safes(bag));
    }
    wallet_.others.push_back(encoded<Secret>(call_, i2d_PKCS12_SAFEBAG, bag));
  }

  void add_key(const std::string& id, const PKCS8_PRIV_KEY_INFO* info) {
    weigh(call_.must(info, kRead));
    Owned<EVP_PKEY, EVP_PKEY_free> key(call_.must(EVP_PKCS82PKEY(info), kRead));
    keys_.emplace_back(id, Key(std::move(key)));
  }

  /// Work with a giant key takes hours. Of all but RSA keys libcrypto makes the public part at once, which
  /// takes as long as so many rounds.
  void weigh(const PKCS8_PRIV_KEY_INFO* info) {
    const long size = call_.must(i2d_PKCS8_PRIV_KEY_INFO(info, nullptr), kRead);
    if (size > kLargestKey) call_.fail(kRead);
    const ASN1_OBJECT* kind = nullptr;
    PKCS8_pkey_get0(&kind, nullptr, nullptr, nullptr, info);
    // A key of 1,000 bytes costs 1 + 1,000,000,000 / 5,000 = 200,001 rounds. One of 4,000 bytes
    // would cost 12,800,001, more than the whole budget, although it is below kLargestKey. The
    // added 1 keeps a tiny key, for which the division gives 0, at the least that spend takes.
    if (OBJ_obj2nid(kind) != NID_rsaEncryption) spend(1 + size * size * size / 5'000);
  }

  void add_certificate(const std::string& id, const PKCS12_SAFEBAG* bag) {
    Owned<X509, X509_free> found(call_.must(PKCS12_SAFEBAG_get1_cert(bag), kRead));
    // Other programs may look for the name that they gave it.
    const Name name(friendly_name(bag));
    if (name) call_.must(X509_alias_set1(found.get(), bytes_of(name.get()), -1), kRead);
    certificates_.emplace_back(id, Certificate(std::move(found)));
  }

  /// Says no when it isn't a text with an alias.
  bool add_secret(const PKCS12_SAFEBAG* bag) {
    const ASN1_OCTET_STRING* const text = secret_in(bag);
    const Name alias(friendly_name(bag));
    if (!text || !alias) return false;
    const auto* const first = reinterpret_cast<const char*>(text->data);
    // Copied, since the bags are wiped and freed as soon as their safe has been read. Of two
    // secrets with the same alias, the later replaces the earlier.
    wallet_.secrets[alias.get()] = Secret(first, first + text->length);
    return true;
  }

  const CryptoCall& call_;
  const char* const password_;
  long rounds_left_ = kMostRounds;
  Wallet wallet_;
  std::vector<std::pair<std::string, Key>> keys_;
  std::vector<std::pair<std::string, Certificate>> certificates_;
};

/// Fills bags and packs them.
class Writer {
 public:
  Writer(const CryptoCall& call, const char* password) : call_(call), password_(password) {
    call.must(bags_ = sk_PKCS12_SAFEBAG_new_null(), kWrite);
  }
  ~Writer() { free_bags(bags_); }
  Writer(const Writer&) = delete;
  Writer& operator=(const Writer&) = delete;

  // Adds the key's bag first, then the certificate's, and gives both the certificate's digest as
  // local key id, by which Reader::wallet brings them together again. The key's bag also takes the
  // certificate's name.
  void add(const Identity& identity) {
    std::string id = digest(Digest::sha1, identity.certificate.bytes());
    PKCS12_SAFEBAG* const key = call_.must(
        PKCS12_add_key(&bags_, identity.key.get(), 0, kRounds, NID_aes_256_cbc, password_), kWrite);
    add_name_of(identity.certificate, key);
    for (PKCS12_SAFEBAG* const bag : {add(identity.certificate), key}) {
      call_.must(PKCS12_add_localkeyid(bag, reinterpret_cast<unsigned char*>(id.data()), int(id.size())),
                 kWrite);
    }
  }

  PKCS12_SAFEBAG* add(const Certificate& certificate) {
    PKCS12_SAFEBAG* const bag = push(PKCS12_SAFEBAG_create_cert(certificate.get()));
    add_name_of(certificate, bag);
    return bag;
  }

  void add(const std::string& alias, const Secret& secret) {
    PKCS12_SAFEBAG* const bag = call_.must(
        PKCS12_add_secret(&bags_, NID_pkcs7_data, bytes_of(view(secret)), int(secret.size())), kWrite);
    add_name(bag, alias);
    // A name that is no UTF-8 is stored as another one, under which nobody would look for the secret.
    if (call_.must(friendly_name(bag), kWrite).get() != alias) throw CryptoError("an alias is no UTF-8 text");
  }

  /// What was kept as it is.
  void add(const Secret& bag) {
    const unsigned char* end = bytes_of(view(bag));
    push(d2i_PKCS12_SAFEBAG(nullptr, &end, long(bag.size())));
  }

  std::string image() const {
    STACK_OF(PKCS7)* made = nullptr;
    const int packed = PKCS12_add_safe(&made, bags_, NID_aes_256_cbc, kRounds, password_);
    // Taken over before the result is checked, so that it is freed also when the check throws.
    const Safes safes(made);
    call_.must(packed, kWrite);
    const Image image(call_.must(PKCS12_add_safes(made, 0), kWrite));
    // Last, since it covers the packed safes. With no salt given, libcrypto makes a random one.
    // Reader::check_password verifies this MAC before anything is decrypted.
    call_.must(PKCS12_set_mac(image.get(), password_, -1, nullptr, 0, kRounds, EVP_sha256()), kWrite);
    return encoded<std::string>(call_, i2d_PKCS12, static_cast<const PKCS12*>(image.get()));
  }

 private:
  PKCS12_SAFEBAG* push(PKCS12_SAFEBAG* bag) {
    // Owned until the stack has it: if the push fails the bag is freed here, and afterwards bags_
    // frees it, so the release must come last.
    Owned<PKCS12_SAFEBAG, PKCS12_SAFEBAG_free> owned(call_.must(bag, kWrite));
    call_.must(sk_PKCS12_SAFEBAG_push(bags_, bag), kWrite);
    return owned.release();
  }

  void add_name(PKCS12_SAFEBAG* bag, std::string_view name) {
    unsigned char* text;
    int size;  // with a terminator of two bytes
    call_.must(OPENSSL_utf82uni(name.data(), int(name.size()), &text, &size), kWrite);
    const Owned<unsigned char, free_text> owned(text);
    call_.must(PKCS12_add_friendlyname_uni(bag, text, size - 2), kWrite);
  }

  void add_name_of(const Certificate& certificate, PKCS12_SAFEBAG* bag) {
    int length;
    const unsigned char* const name = X509_alias_get0(certificate.get(), &length);
    if (name) add_name(bag, {reinterpret_cast<const char*>(name), size_t(length)});
  }

  const CryptoCall& call_;
  const char* const password_;
  STACK_OF(PKCS12_SAFEBAG) * bags_;
};

// Four numbers of eight digits. The padding with zeros matters: open cuts off exactly 32
// characters, so 0x2a has to become 0000002a.
std::string random_password() {
  std::string password;
  while (password.size() < kAutoLoginPassword) password += format("%08x", random_number<uint32_t>());
  return password;
}

}  // namespace

bool Wallet::is_auto_login(std::string_view image) { return image.starts_with(kAutoLogin); }

// An auto-login image brings its own password, which replaces the caller's. Without any password
// the file is still parsed first, so a damaged one is reported as such and only one that can be
// parsed asks for a password.
Wallet Wallet::open(std::string_view image, const char* password) {
  std::string auto_login;
  if (is_auto_login(image)) {
    image.remove_prefix(kAutoLogin.size());
    auto_login = image.substr(0, kAutoLoginPassword);
    // By the length of what was there, not by kAutoLoginPassword: of a truncated image substr
    // gives fewer characters, and no more than these can be removed.
    image.remove_prefix(auto_login.size());
    password = auto_login.c_str();
  }

  const CryptoCall call;
  const unsigned char* end = bytes_of(image);
  const Image file(call.must(d2i_PKCS12(nullptr, &end, long(image.size())), kRead));
  if (!password) throw WrongPassword();
  Reader reader(call, password);
  reader.check_password(file.get());

  const Safes safes(call.must(PKCS12_unpack_authsafes(file.get()), kRead));
  for (int i = 0; i < sk_PKCS7_num(safes.get()); ++i) reader.add(sk_PKCS7_value(safes.get(), i));
  return reader.wallet();
}

std::string Wallet::image(const char* password) const {
  // 10,000,000 / 10,000 - 1 is 999, so 998 keys are the most. Their encryption, the safe's and the
  // MAC together take 1,000 times 10,000 rounds, exactly what a Reader may spend.
  if (long(identities.size()) >= kMostRounds / kRounds - 1) throw CryptoError("a wallet has too many keys");
  const std::string auto_login = password ? "" : random_password();
  const CryptoCall call;
  Writer writer(call, password ? password : auto_login.c_str());
  for (const Identity& identity : identities) writer.add(identity);
  for (const Certificate& certificate : trusted) writer.add(certificate);
  for (const auto& [alias, secret] : secrets) writer.add(alias, secret);
  for (const Secret& bag : others) writer.add(bag);
  return (password ? "" : std::string(kAutoLogin) + auto_login) + writer.image();
}

}  // namespace qvx

#include "platform/keys/key.h"

#include <openssl/evp.h>
#include <openssl/x509.h>

#include "platform/keys/crypto_call.h"

namespace qvx {

namespace {

using DigestContext = Owned<EVP_MD_CTX, EVP_MD_CTX_free>;

EVP_PKEY* read_key(KeyKind kind, std::string_view bytes, const unsigned char** end) {
  const auto read = [&](auto function, auto... type) {
    *end = bytes_of(bytes);
    return function(type..., nullptr, end, long(bytes.size()));
  };
  switch (kind) {
    case KeyKind::rsa_private:
      return read(d2i_PrivateKey, EVP_PKEY_RSA);
    case KeyKind::dsa_private:
      return read(d2i_PrivateKey, EVP_PKEY_DSA);
    case KeyKind::rsa_public:
      if (EVP_PKEY* const key = read(d2i_PUBKEY)) return key;
      return read(d2i_PublicKey, EVP_PKEY_RSA);
    case KeyKind::dsa_public:
      return read(d2i_PUBKEY);
  }
  return nullptr;
}

}  // namespace

Key Key::decode(KeyKind kind, std::string_view bytes) {
  const CryptoCall call;
  const unsigned char* end = nullptr;
  Owned<EVP_PKEY, EVP_PKEY_free> key(read_key(kind, bytes, &end));
  const bool rsa = kind == KeyKind::rsa_private || kind == KeyKind::rsa_public;
  if (!key || end != bytes_of(bytes) + bytes.size() ||
      EVP_PKEY_get_base_id(key.get()) != (rsa ? EVP_PKEY_RSA : EVP_PKEY_DSA)) {
    call.fail("read a key");
  }
  return Key(std::move(key));
}

bool Key::is_rsa() const { return EVP_PKEY_get_base_id(get()) == EVP_PKEY_RSA; }

Secret Key::private_bytes() const {
  const CryptoCall call;
  return encoded<Secret>(call, i2d_PrivateKey, get());
}

std::string Key::public_bytes() const {
  const CryptoCall call;
  return encoded<std::string>(call, i2d_PUBKEY, get());
}

std::string Key::sign(std::string_view data) const {
  const CryptoCall call;
  const DigestContext context(call.must(EVP_MD_CTX_new(), "sign"));
  call.must(EVP_DigestSignInit(context.get(), nullptr, EVP_sha1(), nullptr, get()), "sign");
  std::string signature(size_t(call.must(EVP_PKEY_get_size(get()), "sign")), '\0');
  size_t length = signature.size();
  call.must(EVP_DigestSign(context.get(), reinterpret_cast<unsigned char*>(signature.data()), &length,
                           bytes_of(data), data.size()),
            "sign");
  signature.resize(length);
  return signature;
}

Verdict Key::verify(std::string_view data, std::string_view signature) const {
  const Verdict verdict = look_at(data, signature);
  if (verdict == Verdict::valid) return verdict;
  check_for_memory();
  return look_at(data, signature);
}

Verdict Key::look_at(std::string_view data, std::string_view signature) const {
  const CryptoCall call;
  const DigestContext context(call.must(EVP_MD_CTX_new(), "verify a signature"));
  call.must(EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha1(), nullptr, get()), "verify a signature");
  const int result =
      EVP_DigestVerify(context.get(), bytes_of(signature), signature.size(), bytes_of(data), data.size());
  if (result == 1) return Verdict::valid;
  call.check_memory();
  const bool formed = is_rsa() ? signature.size() == size_t(EVP_PKEY_get_size(get())) : result == 0;
  return formed ? Verdict::invalid : Verdict::malformed;
}

}  // namespace qvx

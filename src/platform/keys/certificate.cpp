#include "platform/keys/certificate.h"

#include <openssl/bio.h>
#include <openssl/x509.h>

#include "platform/keys/crypto_call.h"

namespace qvx {

namespace {

std::string subject_of(const X509* certificate) {
  const CryptoCall call;
  const Owned<BIO, BIO_free> out(call.must(BIO_new(BIO_s_mem()), "read a name"));
  // An empty name has no characters, which is no failure.
  if (X509_NAME_print_ex(out.get(), X509_get_subject_name(certificate), 0, XN_FLAG_RFC2253) < 0) {
    call.fail("read a name");
  }
  char* text;
  const long length = BIO_get_mem_data(out.get(), &text);
  return {text, size_t(length)};
}

}  // namespace

Certificate::Certificate(std::shared_ptr<x509_st> certificate)
    : certificate_(std::move(certificate)), subject_(subject_of(get())) {}

Certificate Certificate::decode(std::string_view bytes) {
  const CryptoCall call;
  const unsigned char* end = bytes_of(bytes);
  Owned<X509, X509_free> certificate(d2i_X509(nullptr, &end, long(bytes.size())));
  if (!certificate || end != bytes_of(bytes) + bytes.size()) call.fail("read a certificate");
  return Certificate(std::move(certificate));
}

std::string Certificate::bytes() const {
  const CryptoCall call;
  return encoded<std::string>(call, i2d_X509, static_cast<const X509*>(get()));
}

Key Certificate::public_key() const {
  const CryptoCall call;
  Owned<EVP_PKEY, EVP_PKEY_free> key(X509_get_pubkey(get()));
  // One that was read while memory was short stays without a key.
  if (!key) key.reset(X509_get_pubkey(decode(bytes()).get()));
  return Key(call.must(std::move(key), "read a certificate's key"));
}

}  // namespace qvx

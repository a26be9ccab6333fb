/*
 * Makes a 2048-bit RSA key and a certificate for it with OpenSSL, then stores both in encoded
 * form, so that the OpenSSL objects live only as long as the constructor.
 */
#include "support/test_identity.h"

#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "platform/keys/crypto_call.h"

namespace qvx {

TestIdentity::TestIdentity(const std::string& name) {
  const CryptoCall call;
  const Owned<EVP_PKEY, EVP_PKEY_free> key(EVP_RSA_gen(2048));
  const Owned<X509, X509_free> made(X509_new());
  X509_set_version(made.get(), X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(made.get()), 1);
  // Valid from now on for 3600 seconds, one hour.
  X509_gmtime_adj(X509_getm_notBefore(made.get()), 0);
  X509_gmtime_adj(X509_getm_notAfter(made.get()), 3600);
  X509_NAME* const subject = X509_get_subject_name(made.get());
  X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_UTF8, bytes_of(name), int(name.size()), -1, 0);
  // Issuer and subject are the same, as a self-signed certificate needs.
  X509_set_issuer_name(made.get(), subject);
  X509_set_pubkey(made.get(), key.get());
  // Signed last, because the signature covers all fields set above.
  call.must(X509_sign(made.get(), key.get(), EVP_sha256()), "sign a certificate");

  private_key = encoded<std::string>(call, i2d_PrivateKey, static_cast<const EVP_PKEY*>(key.get()));
  public_key = encoded<std::string>(call, i2d_PUBKEY, static_cast<const EVP_PKEY*>(key.get()));
  certificate = encoded<std::string>(call, i2d_X509, static_cast<const X509*>(made.get()));
}

}  // namespace qvx

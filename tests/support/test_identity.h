#pragma once

#include <string>

namespace qvx {

/// A new RSA key with a certificate that it signed itself.
struct TestIdentity {
  /// The certificate is for "CN=name".
  explicit TestIdentity(const std::string& name);

  std::string private_key;  ///< PKCS #1
  std::string public_key;   ///< SubjectPublicKeyInfo
  std::string certificate;  ///< DER
};

}  // namespace qvx

#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "platform/keys/certificate.h"
#include "platform/keys/crypto_call.h"

namespace qvx {

struct WrongPassword : CryptoError {
  WrongPassword() : CryptoError("the password does not fit the wallet") {}
};

/// A certificate together with its private key.
struct Identity {
  /// Throws CryptoError when the key is not the certificate's.
  Identity(Certificate certificate, Key key);

  Certificate certificate;
  Key key;
};

/// Keys, certificates and secrets that are kept together. One thread at a time may use a wallet.
struct Wallet {
  /// Opens the image of a wallet: PKCS #12 or, made without a password, an auto-login image, which opens
  /// with any. Throws WrongPassword, and CryptoError when the bytes are no such image.
  static Wallet open(std::string_view image, const char* password);
  static bool is_auto_login(std::string_view image);

  /// The image that opens with this password. An auto-login image, when there is none, opens for everybody
  /// who can read it.
  std::string image(const char* password) const;

  /// Null when there is none of that name.
  const Certificate* find_trusted(std::string_view subject) const;

  // These replace what the wallet has under the certificate's name.

  void put(Identity identity);
  void put_trusted(Certificate certificate);

  std::vector<Identity> identities;  ///< the first one is the wallet's own
  std::vector<Certificate> trusted;
  std::map<std::string, Secret, std::less<>> secrets;  ///< by alias
  std::vector<Secret> others;  ///< what else an image held, revocation lists for instance: kept as it was
};

}  // namespace qvx

#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/keys/secret.h"

struct evp_pkey_st;

namespace qvx {

enum class KeyKind { rsa_private, rsa_public, dsa_private, dsa_public };

/// What a signature is to a key and the signed bytes.
enum class Verdict {
  valid,
  invalid,
  malformed,  ///< of a wrong length or form for this key
};

/// A key for signatures with SHA-1. Copies share the key, which never changes.
class Key {
 public:
  explicit Key(std::shared_ptr<evp_pkey_st> key) : key_(std::move(key)) {}

  /// Reads PKCS #8 or the algorithm's own form (private), SubjectPublicKeyInfo or PKCS #1 (public). Throws
  /// CryptoError when the bytes are anything else.
  static Key decode(KeyKind kind, std::string_view bytes);

  Secret private_bytes() const;
  std::string public_bytes() const;

  bool is_rsa() const;

  std::string sign(std::string_view data) const;
  Verdict verify(std::string_view data, std::string_view signature) const;

  evp_pkey_st* get() const { return key_.get(); }

 private:
  /// May say that a signature is wrong when memory was short.
  Verdict look_at(std::string_view data, std::string_view signature) const;

  std::shared_ptr<evp_pkey_st> key_;
};

}  // namespace qvx

#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/keys/key.h"

struct x509_st;

namespace qvx {

/// An X.509 certificate. Copies share it, as it never changes.
class Certificate {
 public:
  explicit Certificate(std::shared_ptr<x509_st> certificate);

  /// Reads the DER form. Throws CryptoError when the bytes are anything else.
  static Certificate decode(std::string_view bytes);

  std::string bytes() const;
  Key public_key() const;

  /// Whom it was made for, in the form of RFC 2253: "CN=Kiveo_peer".
  const std::string& subject() const { return subject_; }

  x509_st* get() const { return certificate_.get(); }

 private:
  std::shared_ptr<x509_st> certificate_;
  std::string subject_;
};

}  // namespace qvx

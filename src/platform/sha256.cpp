#include "platform/sha256.h"

#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/sha.h>

namespace qvx {

/// Libcrypto's newer functions take locks, which a forked process may find taken for ever.
std::array<uint8_t, 32> sha256(std::string_view bytes) {
  std::array<uint8_t, SHA256_DIGEST_LENGTH> hash;
  SHA256_CTX work;
  ::SHA256_Init(&work);
  ::SHA256_Update(&work, bytes.data(), bytes.size());
  ::SHA256_Final(hash.data(), &work);
  return hash;
}

}  // namespace qvx

#include "platform/keys/digest.h"

#include <openssl/evp.h>

#include <new>

#include "platform/fork.h"

namespace qvx {

std::string digest(Digest kind, std::string_view bytes) {
  char result[EVP_MAX_MD_SIZE];
  unsigned length;
  const NoFork no_fork(ForeignLibrary::crypto);
  // Only memory can be missing here.
  if (!EVP_Digest(bytes.data(), bytes.size(), reinterpret_cast<unsigned char*>(result), &length,
                  kind == Digest::sha1 ? EVP_sha1() : EVP_md5(), nullptr)) {
    throw std::bad_alloc();
  }
  return {result, length};
}

}  // namespace qvx

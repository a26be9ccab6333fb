#include "platform/keys/digest.h"

#include <openssl/evp.h>

#include <new>

#include "platform/keys/crypto_call.h"

namespace qvx {
namespace {

const EVP_MD* method_of(Digest kind) {
  switch (kind) {  // without a default, so that the compiler names what is missing
    case Digest::sha1:
      return EVP_sha1();
    case Digest::md5:
      return EVP_md5();
  }
  return nullptr;
}

}  // namespace

std::string digest(Digest kind, std::string_view bytes) {
  char result[EVP_MAX_MD_SIZE];
  unsigned length;
  const CryptoUse use;  // the caller keeps the errors of his own calls
  // Only memory can be missing here.
  if (!EVP_Digest(bytes.data(), bytes.size(), reinterpret_cast<unsigned char*>(result), &length,
                  method_of(kind), nullptr)) {
    throw std::bad_alloc();
  }
  return {result, length};
}

}  // namespace qvx

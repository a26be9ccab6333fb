#include "platform/keys/crypto_call.h"

#include <openssl/crypto.h>
#include <openssl/err.h>

#include <new>

namespace qvx {

void check_for_memory() { ::operator delete(::operator new(size_t(1) << 20)); }

CryptoUse::CryptoUse() {
  // Else exit() would take away what other threads and the caller's static objects still work with.
  OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
}

CryptoCall::CryptoCall() { ERR_clear_error(); }

CryptoCall::~CryptoCall() { ERR_clear_error(); }

void CryptoCall::check_memory() const {
  while (const unsigned long error = ERR_get_error()) {
    if (ERR_GET_REASON(error) == ERR_R_MALLOC_FAILURE) throw std::bad_alloc();
  }
}

void CryptoCall::fail(const char* what) const {
  check_memory();
  throw CryptoError(what);
}

}  // namespace qvx

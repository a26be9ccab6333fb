#include <cstdlib>
#include <cstring>
#include <system_error>

#include "xml/failure.h"
#include "xml/open_wallets.h"

using namespace qvx;

namespace {

std::string_view bytes(const void* data, uint32_t length) {
  return {static_cast<const char*>(data), data ? length : 0};
}

/// Does the work; `refused` is the result when libcrypto refuses its input.
template <class Work>
auto with_result(uint64_t refused, const Work& work) try {
  return with_second_look(work);
} catch (const CryptoError&) {
  throw Failure(refused);
} catch (const std::system_error&) {
  throw Failure(CLSXERR_IO);
}

std::shared_ptr<Wallet> find(const qvx_wallet* handle) {
  auto wallet = open_wallets().find(handle);
  if (!wallet) throw Failure(CLSXERR_SEC_NO_WALLET);
  return wallet;
}

Certificate certificate_from(const void* data, uint32_t length) {
  return with_result(CLSXERR_SEC_NO_CERTIFICATE, [&] { return Certificate::decode(bytes(data, length)); });
}

}  // namespace

qvx_wallet* qvx_wallet_create() {
  qvx_wallet* wallet = nullptr;
  result_of([&] { wallet = open_wallets().add(std::make_shared<Wallet>()); });
  return wallet;
}

uint64_t qvx_wallet_open(const void* image, uint32_t length, const char* password, qvx_wallet** wallet) {
  if (!wallet) return CLSXERR_NULL;
  *wallet = nullptr;
  return result_of([&] {
    *wallet = with_result(CLSXERR_SEC_NO_WALLET, [&] {
      return open_wallets().add(std::make_shared<Wallet>(Wallet::open(bytes(image, length), password)));
    });
  });
}

uint64_t qvx_wallet_put_key(qvx_wallet* wallet, const void* key, uint32_t key_length, const void* certificate,
                            uint32_t certificate_length) {
  return result_of([&] {
    const auto found = find(wallet);
    const Certificate own = certificate_from(certificate, certificate_length);
    with_result(CLSXERR_SEC_NO_PRIVATE_KEY, [&] {
      found->put({own, Key::decode(KeyKind::rsa_private, bytes(key, key_length))});
    });
  });
}

uint64_t qvx_wallet_put_trusted(qvx_wallet* wallet, const void* certificate, uint32_t length) {
  return result_of([&] { find(wallet)->put_trusted(certificate_from(certificate, length)); });
}

uint64_t qvx_wallet_image(qvx_wallet* wallet, const char* password, void** image, uint32_t* length) {
  if (!image || !length) return CLSXERR_NULL;
  *image = nullptr;
  *length = 0;
  return result_of([&] {
    const std::string made = with_result(CLSXERR_FAIL, [&] { return find(wallet)->image(password); });
    *image = std::malloc(made.size());
    if (!*image) throw std::bad_alloc();
    std::memcpy(*image, made.data(), made.size());
    *length = uint32_t(made.size());
  });
}

uint64_t qvx_wallet_close(qvx_wallet* wallet) {
  return open_wallets().remove(wallet) ? CLSXERR_OK : CLSXERR_SEC_NO_WALLET;
}

#pragma once

#include <utility>

#include "platform/wallet/wallet.h"
#include "profile/core/context.h"
#include "qvx/clskiveo_key.h"

namespace qvx::profile {

// Calls throw Failure.

inline constexpr uint32_t kLargestWallet = 716'800;  ///< bytes

/// A failed step of the security functions, with the name and number that callers get to see.
struct WalletStepFailure : Failure {
  WalletStepFailure(uint32_t status, const char* step, uint32_t number)
      : Failure(status), step(step), number(number) {}

  const char* const step;
  const uint32_t number;
};

/// A key record that owns what is in it.
class KeyRecord {
 public:
  KeyRecord() = default;
  explicit KeyRecord(const clsxsecCK& record) : record_(record) {}
  KeyRecord(KeyRecord&& other) noexcept : record_(other.release()) {}
  KeyRecord& operator=(KeyRecord&& other) noexcept {
    reset();
    record_ = other.release();
    return *this;
  }
  ~KeyRecord() { reset(); }

  clsxsecCK* get() { return &record_; }
  clsxsecCK release() { return std::exchange(record_, {}); }
  void reset();

 private:
  clsxsecCK record_ = {};
};

std::shared_ptr<Wallet> open_wallet(std::string_view image, const char* password);

/// Opens the wallet in a directory: the one that needs this password or, without one (null or empty), the one
/// that needs none.
std::shared_ptr<Wallet> open_wallet_in(const Context& context, std::string_view directory,
                                       const char* password);

/// The file that is opened there.
std::string wallet_file(std::string_view directory, const char* password);

/// Takes what `type` (CLSKIVEO_KEY_...) names out of a wallet. A record of the wallet itself shares it.
KeyRecord take_key(const std::shared_ptr<Wallet>& wallet, uint32_t identity, uint32_t type,
                   const char* subject);

}  // namespace qvx::profile

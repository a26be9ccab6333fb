#pragma once

#include <exception>
#include <memory>
#include <string>
#include <system_error>

#include "platform/handle_table.h"
#include "platform/key_store.h"
#include "platform/text.h"
#include "platform/wallet/wallet.h"
#include "qvx/clsd_component.h"
#include "qvx/clsw.h"

namespace qvx {

/// A result of the `clsw` functions on its way to them.
struct WalletFailure : std::exception {
  explicit WalletFailure(uint32_t code, std::string about = {}) : code(code), about(std::move(about)) {}

  /// "CLSW-9: The wallet or alias does not exist"
  std::string text() const;

  const uint32_t code;
  const std::string about;  ///< what else there is to say
};

/// Wallets as values of registry keys. Calls throw WalletFailure, and CryptoError for a wallet that cannot
/// be written.
class RegistryWallets {
 public:
  /// Level 3 or 7 is the cluster's registry, 0x30000 or 0x70000 the node's own.
  RegistryWallets(uint32_t level, clsdcid* component);

  /// Opens a wallet and says whether it was there; with CLSW_CREATE it's made if it wasn't.
  bool open(const char* name, const char* password, const char* group, uint32_t flags, Wallet& wallet) const;
  void save(const char* name, const char* password, const char* new_password, const Wallet& wallet) const;
  void remove(const char* name, const char* password) const;

  clsdcid* component() const { return component_; }

 private:
  std::shared_ptr<const Wallet> read(const char* call, const char* name, const char* password) const;
  [[noreturn]] void fail(const char* call, const KeyStoreError& error) const;

  KeyStore store_;
  clsdcid* component_;
  std::string user_;
};

/// What callers hold as `clswctx*`.
inline auto& wallet_contexts() { return HandleTable<clswctx, const RegistryWallets>::only(); }

/// Does the work and returns its result, or why it failed; then the error buffer is filled, if there is one.
template <class Work>
uint32_t wallet_result(char* error, uint64_t error_size, const Work& work) {
  const auto refuse = [&](const WalletFailure& failure) {
    if (error) put(error, error_size, failure.text());
    return failure.code;
  };
  try {
    try {
      return work();
    } catch (const WalletFailure& failure) {
      return refuse(failure);
    } catch (const CryptoError&) {
      return refuse(WalletFailure(CLSW_WALLET));
    } catch (const std::system_error& failure) {
      return refuse(WalletFailure(CLSW_SYSTEM, failure.what()));
    }
  } catch (const std::bad_alloc&) {
    if (error) put(error, error_size, "CLSW-2");
    return CLSW_NO_MEMORY;
  }
}

/// The same for a call with a context.
template <class Work>
uint32_t on_wallets(const clswctx* context, char* error, uint64_t error_size, const Work& work) {
  if (!context) return CLSW_NULL;
  return wallet_result(error, error_size, [&] {
    const auto wallets = wallet_contexts().find(context);
    if (!wallets) throw WalletFailure(CLSW_NO_CONTEXT);
    return work(*wallets);
  });
}

}  // namespace qvx

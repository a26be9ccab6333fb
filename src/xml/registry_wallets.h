#pragma once

#include <exception>
#include <functional>
#include <optional>
#include <string>
#include <system_error>

#include "platform/handle_table.h"
#include "platform/registry/key_store.h"
#include "platform/wallet/wallet.h"
#include "qvx/clsd_component.h"
#include "qvx/clsw.h"

namespace qvx {

/// A result of the `clsw` functions on its way to them.
struct WalletFailure : std::exception {
  explicit WalletFailure(uint32_t code, std::string about = {}) : code(code), about(std::move(about)) {}

  /// "CLSW-9: The wallet or alias does not exist"
  void print(char* out, size_t size) const;
  std::string text() const;

  const uint32_t code;
  const std::string about;  ///< what else there is to say
};

/// Wallets as values of registry keys. Calls throw WalletFailure, and CryptoError for a wallet that cannot
/// be written.
class RegistryWallets {
 public:
  /// Level 3 or 7 is the cluster's registry, 0x30000 or 0x70000 the node's own. Throws std::system_error when
  /// the accounts cannot be read.
  RegistryWallets(uint32_t level, clsdcid* component);

  /// Opens a wallet and says whether it was there; with CLSW_CREATE it's made if it wasn't.
  bool open(const char* name, const char* password, const char* group, uint32_t flags, Wallet& wallet) const;
  void save(const char* name, const char* password, const char* new_password, const Wallet& wallet) const;
  /// Changes a wallet without a password. What others change at the same time stays too.
  void change(const char* name, const std::function<void(Wallet&)>& work) const;
  void remove(const char* name, const char* password) const;

  clsdcid* component() const { return component_; }

 private:
  std::string key_of(const char* call, const char* name) const;
  std::optional<KeyValue> read(const char* call, const char* name,
                               uint32_t without_right = CLSW_NO_RIGHT) const;
  Wallet decode(const char* call, const char* name, const char* password, const KeyValue& value) const;
  std::string image_of(const char* call, const Wallet& wallet, const char* password) const;

  /// Does one step of a call; `without_right` is its result when the registry says that the right is missing.
  template <class Work>
  auto step(const char* call, const char* name, const Work& work,
            uint32_t without_right = CLSW_NO_RIGHT) const;

  KeyStore store_;
  std::string user_;  ///< whom new wallets belong to
  clsdcid* component_;
};

/// What callers hold as `clswctx*`.
inline auto& wallet_contexts() { return HandleTable<clswctx, const RegistryWallets>::only(); }

/// Fills the error buffer, if there is one, and answers the result.
uint32_t refuse(const WalletFailure& failure, char* error, uint64_t error_size);

/// Notes that a call was given a context that was terminated; returns what to throw.
WalletFailure no_context(const char* call);

/// Does the work and returns its result, or why it failed.
template <class Work>
uint32_t wallet_result(char* error, uint64_t error_size, const Work& work) try {
  try {
    return work();
  } catch (const WalletFailure& failure) {
    return refuse(failure, error, error_size);
  } catch (const CryptoError&) {
    return refuse(WalletFailure(CLSW_WALLET), error, error_size);
  } catch (const std::system_error& failure) {
    return refuse(WalletFailure(CLSW_SYSTEM, failure.what()), error, error_size);
  }
} catch (const std::bad_alloc&) {
  return refuse(WalletFailure(CLSW_NO_MEMORY), error, error_size);
}

/// The same for a call with a context. `call` begins the line that says that the context is none.
template <class Work>
uint32_t on_wallets(const char* call, const clswctx* context, char* error, uint64_t error_size,
                    const Work& work) {
  return wallet_result(error, error_size, [&] {
    if (!context) throw WalletFailure(CLSW_NULL);
    const auto wallets = wallet_contexts().find(context);
    if (!wallets) throw no_context(call);
    return work(*wallets);
  });
}

}  // namespace qvx

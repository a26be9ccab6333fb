#include <algorithm>
#include <cstring>

#include "base/message_table.h"
#include "diag/tracer.h"
#include "platform/terminal.h"
#include "platform/text.h"
#include "qvx/clswwlm.h"
#include "xml/registry_wallets.h"

using namespace qvx;

namespace {

constexpr std::string_view kDatabaseType = "DOLMARDB";
constexpr std::string_view kTypes[] = {"DOLMARADMIN", "DOLMARUSER", kDatabaseType};
constexpr size_t kLongestSecret = 511;

std::string wallet_name(const RegistryWallets& wallets, const char* type, const char* database) {
  if (!type || std::find(std::begin(kTypes), std::end(kTypes), type) == std::end(kTypes)) {
    QVX_TRACE(wallets.component(), 1, "invalid wallet type specified");
    throw WalletFailure(CLSW_INVALID, type ? type : "");
  }
  if (type != kDatabaseType) {
    if (database) {
      QVX_TRACE(wallets.component(), 5, "clswwlm_ConstructWrl: wrlName ignored while creating wrl");
    }
    return type;
  }
  if (!database || !*database) {
    QVX_TRACE(wallets.component(), 1, "clswwlm_ConstructWrl: name is null for db wallet");
    throw WalletFailure(CLSW_NULL);
  }
  return std::string(type) + "_" + lower(database);
}

/// Does the work on the wallet of that type; the error buffer is empty unless it fails.
template <class Work>
uint32_t on_wallet(const clswctx* context, const char* type, const char* database, char* error,
                   uint32_t error_size, const Work& work) {
  if (!context) return CLSW_NULL;
  if (error && error_size) *error = '\0';
  return on_wallets("clsw_OpenWallet:", context, error, error_size, [&](auto& wallets) -> uint32_t {
    work(wallets, wallet_name(wallets, type, database));
    return CLSW_OK;
  });
}

/// Opens a wallet without a password and says whether it was there. `call`, `action` and `step` are for the
/// line about a failure.
bool open_wallet(const RegistryWallets& wallets, const std::string& name, uint32_t flags, Wallet& wallet,
                 const char* call, const char* action = "create", const char* step = "clsw_openwallet") {
  try {
    return wallets.open(name.c_str(), nullptr, nullptr, flags, wallet);
  } catch (const WalletFailure& failure) {
    QVX_TRACE(wallets.component(), 1, "%s: Wallet [%s] %s error [%u] [%s] from %s", call, name.c_str(),
              action, failure.code, failure.text().c_str(), step);
    throw;
  }
}

void check_length(size_t length) {
  // Nobody could use one that was cut.
  if (length > kLongestSecret) throw WalletFailure(CLSW_INVALID);
}

Secret ask_for_secret(const RegistryWallets& wallets) {
  try {
    const std::string prompt = std::string(find_messages("ruvo", "CLSW")->find(1000)->text) + ": ";
    return ask_secret(prompt.c_str());
  } catch (const std::system_error& failure) {
    QVX_TRACE(wallets.component(), 1, "Error while getting password");
    throw WalletFailure(CLSW_INVALID, failure.what());
  }
}

void change(const RegistryWallets& wallets, const std::string& name,
            const std::function<void(Wallet&)>& work) {
  wallets.change(name.c_str(), work);
  QVX_TRACE(wallets.component(), 5, "Wallet saved");
}

/// Fails when there is no such wallet, or when that can't be told.
void check_existence(const RegistryWallets& wallets, const std::string& name) {
  try {
    Wallet wallet;
    wallets.open(name.c_str(), nullptr, nullptr, 0, wallet);
  } catch (const WalletFailure& failure) {
    if (failure.code == CLSW_NOT_FOUND) {
      QVX_TRACE(wallets.component(), 5,
                "clswwlm_QueryWallet: wallet [%s] doesn't exist [%u] [%s] from querywallet", name.c_str(),
                failure.code, failure.text().c_str());
    }
    throw;
  }
}

void remove(const RegistryWallets& wallets, const std::string& name) {
  clsdcid* const component = wallets.component();
  try {
    wallets.remove(name.c_str(), nullptr);
    QVX_TRACE(component, 5, "Wallet [%s] has been deleted.", name.c_str());
  } catch (const WalletFailure& failure) {
    QVX_TRACE(component, 1, "Wallet [%s] deletion failed [%s] error code %u.", name.c_str(),
              failure.text().c_str(), failure.code);
    if (failure.code == CLSW_NOT_FOUND) QVX_TRACE(component, 1, "Wallet does not exist");
    if (failure.code == CLSW_NO_RIGHT) QVX_TRACE(component, 1, "No authentication to access wallet");
    throw;
  }
}

}  // namespace

uint32_t clswwlm_QueryWallet(clswctx* context, const char* type, const char* database, const char* alias,
                             char* secret, uint32_t* length, uint32_t flags, char* error,
                             uint32_t error_size) {
  return on_wallet(context, type, database, error, error_size, [&](auto& wallets, const std::string& name) {
    if (!alias) return check_existence(wallets, name);
    Wallet wallet;
    open_wallet(wallets, name, 0, wallet, "clswwlm_QueryWallet", "query", "clsw_querywallet");
    const auto found = wallet.secrets.find(alias);
    if (found == wallet.secrets.end()) throw WalletFailure(CLSW_NOT_FOUND);
    if (!(flags & CLSWWLM_GIVE_SECRET)) return;
    if (!length || (!secret && *length)) throw WalletFailure(CLSW_NULL);
    const std::string_view text = view(found->second);
    const uint32_t room = std::exchange(*length, uint32_t(text.size()));
    if (text.size() > room) {
      QVX_TRACE(wallets.component(), 1,
                "insufficent allocate memory [%u] bytes instead of [%u] for getting secret for [%s] from "
                "wallet [%s].",
                room, *length, alias, name.c_str());
      throw WalletFailure(CLSW_NO_MEMORY);
    }
    std::copy(text.begin(), text.end(), secret);
    if (text.size() < room) secret[text.size()] = '\0';
  });
}

uint32_t clswwlm_ManageWallet(clswctx* context, const char* type, const char* database, const char* alias,
                              const char* secret, uint32_t, uint32_t flags, char* error,
                              uint32_t error_size) {
  return on_wallet(context, type, database, error, error_size, [&](auto& wallets, const std::string& name) {
    const bool asks = flags & CLSWWLM_ASK;
    if (alias && !asks) {
      if (!secret) throw WalletFailure(CLSW_NULL);
      check_length(::strnlen(secret, kLongestSecret + 1));
    }
    const uint32_t group_reads = type == kDatabaseType ? CLSW_GROUP_READ : 0;
    Wallet wallet;
    const bool existed =
        open_wallet(wallets, name, (flags & CLSW_CREATE) | group_reads, wallet, "clswwlm_ManageWallet");
    QVX_TRACE(wallets.component(), 5, "%s",
              existed ? "Found an existing one and we are just modifying" : "created a new wallet");
    if (!alias) return;
    Secret text = asks ? ask_for_secret(wallets) : Secret(secret, secret + std::strlen(secret));
    check_length(text.size());
    try {
      change(wallets, name, [&](Wallet& now) { now.secrets.insert_or_assign(alias, std::move(text)); });
    } catch (...) {
      QVX_TRACE(wallets.component(), 1, "Cannot set secret for alias [%s] to wallet [%s].", alias,
                name.c_str());
      throw;
    }
  });
}

uint32_t clswwlm_DeleteWallet(clswctx* context, const char* type, const char* database, const char* alias,
                              char* error, uint32_t error_size) {
  return on_wallet(context, type, database, error, error_size, [&](auto& wallets, const std::string& name) {
    if (!alias) return remove(wallets, name);
    Wallet wallet;
    open_wallet(wallets, name, 0, wallet, "clswwlm_DeleteWallet");
    change(wallets, name, [&](Wallet& now) {
      if (now.secrets.erase(alias)) return;
      QVX_TRACE(wallets.component(), 1, "Cannot delete alias for alias [%s] to wallet [%s].", alias,
                name.c_str());
      throw WalletFailure(CLSW_WALLET);
    });
  });
}

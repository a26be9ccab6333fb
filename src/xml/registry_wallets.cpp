#include "xml/registry_wallets.h"

#include <unistd.h>

#include <cstring>

#include "base/message_table.h"
#include "diag/tracer.h"
#include "platform/accounts.h"
#include "platform/text.h"

namespace qvx {

namespace {

std::string key_of(const char* call, const char* name, clsdcid* component) {
  const size_t length = std::strlen(name);
  if (length < 1 || length > 255 || std::strchr(name, '.')) {
    QVX_TRACE(component, 1, "%s: Invalid wrl [%s] passed", call, name);
    throw WalletFailure(CLSW_INVALID);
  }
  return std::string("SYSTEM.WALLET.") + name;
}

uint32_t result_for(KeyTrouble trouble) {
  switch (trouble) {
    case KeyTrouble::no_such_key:
      return CLSW_NOT_FOUND;
    case KeyTrouble::no_right:
      return CLSW_NO_RIGHT;
    case KeyTrouble::bad_name:
      return CLSW_INVALID;
    default:
      return CLSW_REGISTRY;
  }
}

}  // namespace

std::string WalletFailure::text() const {
  const MessageRow* const row = find_messages("ruvo", "CLSW")->find(int(code));
  return format("CLSW-%u: %s%s%s", code, row ? row->text : "", about.empty() ? "" : ": ", about.c_str());
}

RegistryWallets::RegistryWallets(uint32_t level, clsdcid* component)
    : store_(level), component_(component), user_(user_name(::geteuid())) {}

void RegistryWallets::fail(const char* call, const KeyStoreError& error) const {
  QVX_TRACE(component_, 1, "%s: prpegra_get_last_error [%s] [%u]", call, error.what(), error.code());
  throw WalletFailure(result_for(error.trouble()), format("%u, %s", error.code(), error.what()));
}

std::shared_ptr<const Wallet> RegistryWallets::read(const char* call, const char* name,
                                                    const char* password) const {
  const std::string key = key_of(call, name, component_);
  std::optional<KeyValue> value;
  try {
    value = store_.read(key);
  } catch (const KeyStoreError& error) {
    fail(call, error);
  }
  if (!value) return nullptr;
  if (value->type != KeyType::bytes) {
    QVX_TRACE(component_, 1, "%s: Data type for key [%s] is [%u]", call, key.c_str(), uint32_t(value->type));
    throw WalletFailure(CLSW_WRONG_TYPE);
  }
  try {
    return std::make_shared<const Wallet>(Wallet::open(value->data, password));
  } catch (const WrongPassword&) {
    QVX_TRACE(component_, 1, "%s: Could not open wallet [%s] with pwd", call, name);
    throw WalletFailure(CLSW_INVALID);
  } catch (const CryptoError&) {
    QVX_TRACE(component_, 1, "%s: Failed to convert blob in registry to wallet [%s]", call, name);
    throw WalletFailure(CLSW_WALLET);
  }
}

bool RegistryWallets::open(const char* name, const char* password, const char* group, uint32_t flags,
                           Wallet& wallet) const {
  constexpr char kCall[] = "clsw_OpenWallet";
  const uint32_t group_flags = flags & (CLSW_GROUP_READ | CLSW_GROUP_WRITE);
  const std::string key = key_of(kCall, name, component_);
  if (group_flags == (CLSW_GROUP_READ | CLSW_GROUP_WRITE)) {
    QVX_TRACE(component_, 1, "%s: GROUP_READ and GROUP_WRITE flags set.", kCall);
    throw WalletFailure(CLSW_INVALID);
  }
  for (;;) {
    if (const auto found = read(kCall, name, password)) {
      wallet = *found;
      return true;
    }
    if (!(flags & CLSW_CREATE)) throw WalletFailure(CLSW_NOT_FOUND);

    KeyRights rights{.user = KeyRights::kAll, .owner = user_};
    if (group_flags && group && *group) {
      rights.group = group_flags == CLSW_GROUP_READ ? KeyRights::kRead : KeyRights::kWrite;
      rights.owner_group = group;
    }
    try {
      wallet = {};
      // When it says no, somebody else was faster: open that wallet.
      if (store_.create(key, KeyValue::bytes(wallet.image(password)), rights)) return false;
    } catch (const KeyStoreError& error) {
      QVX_TRACE(component_, 1, "%s: Error [%u] from prpegra_create_n_set_key", kCall, error.code());
      fail(kCall, error);
    }
  }
}

void RegistryWallets::save(const char* name, const char* password, const char* new_password,
                           const Wallet& wallet) const {
  constexpr char kCall[] = "clsw_SaveWallet";
  // Only to prove the password.
  if (!read(kCall, name, password)) throw WalletFailure(CLSW_NOT_FOUND);
  try {
    store_.write(key_of(kCall, name, component_), KeyValue::bytes(wallet.image(new_password)));
  } catch (const KeyStoreError& error) {
    QVX_TRACE(component_, 1, "%s: Error [%u] from prpegra_set_value", kCall, error.code());
    fail(kCall, error);
  }
}

void RegistryWallets::remove(const char* name, const char* password) const {
  constexpr char kCall[] = "clsw_DeleteWallet";
  if (!read(kCall, name, password)) throw WalletFailure(CLSW_NOT_FOUND);
  try {
    if (!store_.remove(key_of(kCall, name, component_))) throw WalletFailure(CLSW_NOT_FOUND);
  } catch (const KeyStoreError& error) {
    QVX_TRACE(component_, 1, "%s: Error [%u] from prpegra_delete_key", kCall, error.code());
    fail(kCall, error);
  }
}

}  // namespace qvx

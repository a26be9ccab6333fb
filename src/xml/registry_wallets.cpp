#include "xml/registry_wallets.h"

#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "base/message_table.h"
#include "diag/tracer.h"
#include "platform/accounts.h"
#include "platform/text.h"
#include "xml/security_error_text.h"

namespace qvx {

namespace {

constexpr char kAllWallets[] = "SYSTEM.WALLET";
constexpr char kSave[] = "clsw_SaveWallet";

uint32_t result_for(KeyTrouble trouble, uint32_t without_right) {
  switch (trouble) {
    case KeyTrouble::no_such_key:
      return CLSW_NOT_FOUND;
    case KeyTrouble::no_right:
      return without_right;
    case KeyTrouble::bad_name:
      return CLSW_INVALID;
    default:
      return CLSW_REGISTRY;
  }
}

}  // namespace

void WalletFailure::print(char* out, size_t size) const {
  const MessageRow* const row = find_messages("ruvo", "CLSW")->find(int(code));
  std::snprintf(out, size, "CLSW-%u: %s%s%s", code, row ? row->text : "", about.empty() ? "" : ": ",
                about.c_str());
}

std::string WalletFailure::text() const {
  char text[1024];
  print(text, sizeof text);
  return text;
}

uint32_t refuse(const WalletFailure& failure, char* error, uint64_t error_size) {
  if (error && error_size) {
    failure.print(error, error_size);
  } else {
    QVX_TRACE(clsdgetcompid("CLWAL"), 1, "clsw_fill_error: errorbuf or errorbuf_sz was NULL");
  }
  return failure.code;
}

WalletFailure no_context(const char* call) {
  QVX_TRACE(clsdgetcompid("CLWAL"), 1, "%s CLSW tag is not correct", call);
  return WalletFailure(CLSW_NO_CONTEXT);
}

RegistryWallets::RegistryWallets(uint32_t level, clsdcid* component)
    : store_(level), user_(user_name(::geteuid())), component_(component) {}

template <class Work>
auto RegistryWallets::step(const char* call, const char* name, const Work& work,
                           uint32_t without_right) const {
  try {
    return work();
  } catch (const KeyStoreError& error) {
    QVX_TRACE(component_, 1, "%s: Error [%u] from %s", call, error.code(), name);
    QVX_TRACE(component_, 1, "%s: prpegra_get_last_error [%s] [%u]", call, error.what(), error.code());
    throw WalletFailure(result_for(error.trouble(), without_right),
                        format("%u, %s", error.code(), error.what()));
  }
}

std::string RegistryWallets::key_of(const char* call, const char* name) const {
  const size_t length = std::strlen(name);
  if (length < 1 || length > 255 || std::strchr(name, '.')) {
    QVX_TRACE(component_, 1, "%s: Invalid wrl [%s] passed", call, name);
    throw WalletFailure(CLSW_INVALID);
  }
  return std::string(kAllWallets) + "." + name;
}

std::optional<KeyValue> RegistryWallets::read(const char* call, const char* name,
                                              uint32_t without_right) const {
  const std::string key = key_of(call, name);
  const auto read_key = [&] {
    try {
      return store_.read(key);
    } catch (const KeyStoreError& error) {
      if (error.trouble() == KeyTrouble::no_right) {
        QVX_TRACE(component_, 1, "%s: No permission to open key [%s]", call, key.c_str());
      }
      throw;
    }
  };
  const std::string step_name =
      std::string_view(call) == kSave ? format("prpegra_open_key [%s]", name) : "prpegra_open_key";
  return step(call, step_name.c_str(), read_key, without_right);
}

Wallet RegistryWallets::decode(const char* call, const char* name, const char* password,
                               const KeyValue& value) const {
  if (value.type != KeyType::bytes) {
    QVX_TRACE(component_, 1, "%s: Data type for key [%s] is [%u]", call, key_of(call, name).c_str(),
              uint32_t(value.type));
    throw WalletFailure(CLSW_WRONG_TYPE);
  }
  const auto refuse_image = [&](SecurityError error) {
    QVX_TRACE(component_, 1, "%s: Error [%u] from drovaSWB_SetWalletArray", call, uint32_t(error));
  };
  const bool is_saved = std::string_view(call) == kSave;
  try {
    // One without a password opens with any, but whoever saves it with one would lock out all others.
    if (is_saved && password && Wallet::is_auto_login(value.data)) throw WrongPassword();
    return with_second_look([&] { return Wallet::open(value.data, password); });
  } catch (const WrongPassword&) {
    refuse_image(SecurityError::wrong_password);
    const char* const which = is_saved ? "current " : "";
    QVX_TRACE(component_, 1, "%s: Could not open %swallet [%s] with pwd", call, which, name);
    throw WalletFailure(CLSW_INVALID);
  } catch (const CryptoError&) {
    refuse_image(SecurityError::bad_wallet);
    QVX_TRACE(component_, 1, "%s: Failed to convert blob in registry to wallet [%s]", call, name);
    throw WalletFailure(CLSW_WALLET);
  }
}

std::string RegistryWallets::image_of(const char* call, const Wallet& wallet, const char* password) const {
  try {
    return with_second_look([&] { return wallet.image(password); });
  } catch (const CryptoError&) {
    QVX_TRACE(component_, 1, "%s: Error [%u] from drovaGWB_GetWalletArray", call,
              uint32_t(SecurityError::bad_wallet));
    throw;
  }
}

bool RegistryWallets::open(const char* name, const char* password, const char* group, uint32_t flags,
                           Wallet& wallet) const {
  constexpr char kCall[] = "clsw_OpenWallet";
  const uint32_t group_flags = flags & (CLSW_GROUP_READ | CLSW_GROUP_WRITE);
  const std::string key = key_of(kCall, name);
  if (group_flags == (CLSW_GROUP_READ | CLSW_GROUP_WRITE)) {
    QVX_TRACE(component_, 1, "%s: GROUP_READ and GROUP_WRITE flags set.", kCall);
    throw WalletFailure(CLSW_INVALID);
  }
  const auto open_existing = [&] {
    const auto found = read(kCall, name, flags & CLSW_CREATE ? CLSW_REGISTRY : CLSW_NO_RIGHT);
    if (found) wallet = decode(kCall, name, password, *found);
    return found.has_value();
  };
  if (open_existing()) return true;
  if (!(flags & CLSW_CREATE)) throw WalletFailure(CLSW_NOT_FOUND);

  KeyRights rights{.user = KeyRights::kAll, .owner = user_};
  if (group_flags && group && *group) {
    rights.group = group_flags == CLSW_GROUP_READ ? KeyRights::kRead : KeyRights::kWrite;
    rights.owner_group = group;
  }
  wallet = {};
  const std::string image = image_of(kCall, wallet, password);
  const bool created = step(kCall, "prpegra_create_n_set_key", [&] {
    if (!store_.contains(kAllWallets)) {
      throw KeyStoreError(KeyTrouble::unreachable, std::string("there is no key ") + kAllWallets);
    }
    return store_.create(key, KeyValue::bytes(image), rights);
  });
  if (created) return false;
  if (open_existing()) return true;  // somebody else was faster
  throw WalletFailure(CLSW_REGISTRY, "something that is no key has its name");
}

void RegistryWallets::save(const char* name, const char* password, const char* new_password,
                           const Wallet& wallet) const {
  const std::string key = key_of(kSave, name);
  const auto proven = read(kSave, name);
  if (!proven) {
    QVX_TRACE(component_, 1, "%s: Error [%u] from prpegra_open_key [%s]. Wallet does not exist", kSave,
              uint32_t(KeyTrouble::no_such_key), name);
    throw WalletFailure(CLSW_NOT_FOUND);
  }
  decode(kSave, name, password, *proven);
  const std::string image = image_of(kSave, wallet, new_password);
  step(kSave, "prpegra_set_value", [&] {
    store_.change(key, [&](const KeyValue& value) {
      if (value != *proven) decode(kSave, name, password, value);  // others may have changed the password
      return KeyValue::bytes(image);
    });
  });
}

void RegistryWallets::change(const char* name, const std::function<void(Wallet&)>& work) const {
  const std::string key = key_of(kSave, name);
  step(kSave, "prpegra_set_value", [&] {
    store_.change(key, [&](const KeyValue& value) {
      Wallet wallet = decode(kSave, name, nullptr, value);
      work(wallet);
      return KeyValue::bytes(image_of(kSave, wallet, nullptr));
    });
  });
}

void RegistryWallets::remove(const char* name, const char* password) const {
  constexpr char kCall[] = "clsw_DeleteWallet";
  const std::string key = key_of(kCall, name);
  const auto found = read(kCall, name);
  if (!found) {
    QVX_TRACE(component_, 1, "%s: Error [%u] from prpegra_open_key. Wallet [%s] does not exist", kCall,
              uint32_t(KeyTrouble::no_such_key), name);
    throw WalletFailure(CLSW_NOT_FOUND);
  }
  decode(kCall, name, password, *found);
  if (!step(kCall, "prpegra_delete_key", [&] { return store_.remove(key); })) {
    QVX_TRACE(component_, 1, "%s: Wallet [%s] does not exist", kCall, name);
    throw WalletFailure(CLSW_NOT_FOUND);
  }
}

}  // namespace qvx

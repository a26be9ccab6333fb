#include "profile/keys/key_provider.h"

#include <algorithm>
#include <filesystem>

#include "profile/core/tools.h"
#include "profile/core/trace.h"
#include "qvx/clse.h"

namespace qvx::profile {
namespace {

constexpr char kPeer[] = "CN=Kiveo_peer", kAuthority[] = "CN=Kiveo_pa";

struct IdentityRow {
  uint32_t identity;
  const char* name;
  const char* subject;
  const char* trusted;  ///< the other side; the same for who has none
};

constexpr IdentityRow kIdentities[] = {
    {CLSKIVEO_PEER, "peer", kPeer, kAuthority},
    {CLSKIVEO_AUTHORITY, "pa", kAuthority, kPeer},
    {CLSKIVEO_PRODUCER, "prdr", kPeer, kPeer},
    {CLSKIVEO_ROOT, "root", "CN=Kiveo_root", "CN=Kiveo_root"},
};

const IdentityRow* row_of(uint32_t identity) {
  const IdentityRow* const row = std::ranges::find(kIdentities, identity, &IdentityRow::identity);
  return row == std::end(kIdentities) ? nullptr : row;
}

/// The homes below which wallets may lie, in this order.
std::vector<std::string> homes(const Context& context) {
  std::vector<std::string> found{context.home};
  clseCtx environment{};
  char home[1024];
  size_t size = sizeof home;
  if (clse_init(&environment) != CLSE_SUCCESS) return found;
  if (clse_get_vorel_home(&environment, home, &size) == CLSE_SUCCESS) found.emplace_back(home);
  clse_close(&environment);
  return found;
}

/// What a result of wallets in registries means here.
uint32_t status_of_wallets(uint32_t result) {
  switch (result) {
    case CLSW_NO_MEMORY:
      return CLSKIVEO_MEMORY;
    case CLSW_REGISTRY:
      return CLSKIVEO_PEGRA_ERR;
    case CLSW_WALLET:
      return CLSKIVEO_CRYPTO_ERR;
    case CLSW_NULL:
    case CLSW_NO_CONTEXT:
    case CLSW_INVALID:
      return CLSKIVEO_BAD_VALUE;
    case CLSW_EXISTS:
      return CLSKIVEO_WALLET_ERR;
    case CLSW_NOT_FOUND:
      return CLSKIVEO_WALLET_NONE;
    case CLSW_LANGUAGE:
      return CLSKIVEO_UNSUPPORTED;
    case CLSW_WRONG_TYPE:
      return CLSKIVEO_WALLET_BAD;
    case CLSW_NO_RIGHT:
      return CLSKIVEO_PERMS;
    default:
      return CLSKIVEO_ERR;
  }
}

}  // namespace

std::string default_password(uint32_t identity) {
  if (identity != CLSKIVEO_ROOT) return {};
  try {
    const auto setting = KeyStore::machine().read("SOFTWARE\\QUARVEX\\root_wallet_password");
    if (setting && setting->type == KeyType::text) return setting->data;
  } catch (const KeyStoreError& error) {
    if (!error.says_none()) throw Failure(status_of_registry(error));
  }
  return "tarn_quibel7";
}

const char* identity_name(uint32_t identity) {
  const IdentityRow* const row = row_of(identity);
  return row ? row->name : nullptr;
}

const char* subject_of(uint32_t identity, uint32_t type) {
  const IdentityRow* const row = row_of(identity);
  if (!row) return nullptr;
  const bool is_trusted = type == CLSKIVEO_KEY_TRUSTED_PUBLIC || type == CLSKIVEO_KEY_TRUSTED_CERTIFICATE;
  return is_trusted ? row->trusted : row->subject;
}

KeyRecord KeyFiles::read(uint32_t, uint32_t type) {
  throw Failure(type == CLSKIVEO_KEY_IMAGE || type == CLSKIVEO_KEY_WALLET ? CLSKIVEO_UNSUPPORTED
                                                                          : CLSKIVEO_ERR);
}

std::unique_ptr<WalletFiles> WalletFiles::at_home(const Context& context, uint32_t identity,
                                                  const std::string& password) {
  const char* const name = identity_name(identity);
  std::vector<std::string> names{name ? name : "."};
  if (identity == CLSKIVEO_PEER) names.emplace_back(identity_name(CLSKIVEO_PRODUCER));
  const std::vector<std::string> places = homes(context);
  std::vector<std::string> folders;
  for (const std::string& one : names) {
    for (const std::string& home : places) {
      folders.push_back(node_folder(context, home, "wallets", one.c_str()));
    }
  }
  auto wallets = std::make_unique<WalletFiles>(context, folders, password);
  const auto has_wallet = [&](const std::string& folder) { return wallets->has_wallet(folder); };
  if (places.size() < 2 && std::ranges::none_of(folders, has_wallet)) {
    KIVEO_FAIL(context, CLSKIVEO_WALLET_NONE,
               "Failed to find %s wallet dir in either PEGRA_VOREL_HOME, or QUARVEX_HOME locations.",
               names.back().c_str());
  }
  return wallets;
}

bool WalletFiles::has_wallet(const std::string& directory) const {
  KIVEO_TRACE(context_, 1, "Using FS Wallet Location : %s", directory.c_str());
  std::error_code ignored;
  if (std::filesystem::exists(wallet_file(directory, password_.c_str()), ignored)) return true;
  KIVEO_TRACE(context_, 3, "FSWallet home: '%s' not found or not accessible. ", directory.c_str());
  return false;
}

KeyRecord WalletFiles::read(uint32_t identity, uint32_t type) {
  size_t chosen = 0;
  while (chosen + 1 < directories_.size() && !has_wallet(directories_[chosen])) ++chosen;
  const std::string& directory = directories_[chosen];
  KIVEO_TRACE(context_, 3, "req_id=%u wallet path: %s", identity, directory.c_str());
  std::shared_ptr<Wallet> wallet;
  try {
    wallet = open_wallet_in(context_, directory, password_.c_str());
  } catch (const Failure& failure) {
    trace_status(context_, "clskiveowu_walletfopen", failure.status);
    throw Failure(failure.status == CLSKIVEO_MEMORY ? failure.status : uint32_t(CLSKIVEO_WALLET_NONE));
  }
  return take_key(wallet, identity, type, subject_of(identity, type));
}

uint32_t WalletsInRegistry::open() {
  last_attempt_ = time_source.tick();
  const bool is_local = registry_ == Registry::local;
  if (!is_local && !context_.has_registry()) {
    KIVEO_TRACE(context_, 3, "PEGRA is not ready yet - not trying to open CLSW at DEFAULT level");
    return CLSKIVEO_PEGRA_INIT;
  }
  constexpr uint32_t kLocal = 0x30000, kCluster = 3;
  try {
    wallets_.emplace(is_local ? kLocal : kCluster, context_.component);
  } catch (const KeyStoreError& error) {
    KIVEO_TRACE(context_, 0, "Failed to init CLSW-%s context. CLSW Error (%d): %s",
                is_local ? "NIVET" : "PEGRA", int(CLSW_REGISTRY), error.what());
    return CLSKIVEO_PEGRA_INIT;
  }
  KIVEO_TRACE(context_, 4, "CLSW Initialized");
  return CLSKIVEO_OK;
}

/// Does the work on the wallet of an identity, after the registry was opened again if need be.
template <class Work>
void WalletsInRegistry::use(uint32_t identity, const char* action, const char* done, const Work& work) {
  constexpr uint32_t kLaterPause = 2000;
  const char* const identity_text = identity_name(identity);
  if (!identity_text) throw Failure(CLSKIVEO_BAD_ID);
  const std::string name = std::string("kiveo_wallet_") + identity_text;
  if (!wallets_) {
    if (time_source.tick() - last_attempt_ <= pause_) throw Failure(CLSKIVEO_PEGRA_NOSRV);
    pause_ = kLaterPause;
    const uint32_t status = open();
    if (!wallets_) throw Failure(status == CLSKIVEO_PEGRA_INIT ? uint32_t(CLSKIVEO_PEGRA_NOSRV) : status);
  }
  try {
    work(*wallets_, name.c_str());
  } catch (const WalletFailure& failure) {
    KIVEO_TRACE(context_, 0, "Failed to %s wallet \"%s\". CLSW Error (%d): %s", action, name.c_str(),
                int(failure.code), failure.text().c_str());
    if (failure.code == CLSW_REGISTRY) wallets_.reset();
    throw Failure(status_of_wallets(failure.code));
  } catch (const CryptoError&) {
    throw Failure(CLSKIVEO_CRYPTO_ERR);
  }
  KIVEO_TRACE(context_, 3, "CLSW - wallet \"%s\" %s", name.c_str(), done);
}

std::shared_ptr<Wallet> WalletsInRegistry::open_wallet(uint32_t identity, const char* password) {
  auto wallet = std::make_shared<Wallet>();
  use(identity, "open", "opened", [&](const RegistryWallets& wallets, const char* name) {
    wallets.open(name, password, nullptr, 0, *wallet);
  });
  return wallet;
}

void WalletsInRegistry::save_wallet(uint32_t identity, const char* password, const Wallet& wallet) {
  use(identity, "save", "saved", [&](const RegistryWallets& wallets, const char* name) {
    wallets.save(name, password, password, wallet);
  });
}

void WalletsInRegistry::remove_wallet(uint32_t identity, const char* password) {
  use(identity, "delete", "deleted",
      [&](const RegistryWallets& wallets, const char* name) { wallets.remove(name, password); });
}

KeyRecord WalletsInRegistry::read(uint32_t identity, uint32_t type) {
  return take_key(open_wallet(identity, nullptr), identity, type, subject_of(identity, type));
}

}  // namespace qvx::profile

#pragma once

#include "profile/core/registry_client.h"
#include "profile/keys/wallets.h"
#include "xml/registry_wallets.h"

namespace qvx::profile {

/// Knows where the wallets of one kind lie. Calls throw Failure.
class KeyProvider {
 public:
  static constexpr char kName[] = "clskiveok";
  virtual ~KeyProvider() = default;

  /// Says whether the provider can be used: if CLSKIVEO_PEGRA_INIT, perhaps later.
  virtual uint32_t open() { return CLSKIVEO_OK; }

  /// Gives what `type` (CLSKIVEO_KEY_...) names out of an identity's wallet.
  virtual KeyRecord read(uint32_t identity, uint32_t type) = 0;
};

/// "peer" for CLSKIVEO_PEER; null for what is no identity.
const char* identity_name(uint32_t identity);

/// Whose certificate is meant: that of the identity, or of the other side whom it trusts. Null for any.
const char* subject_of(uint32_t identity, uint32_t type);

/// The password of an identity's wallet when nobody gives one; empty for none. The machine's registry can
/// name another for root.
std::string default_password(uint32_t identity);

/// Keys in files: there are none.
class KeyFiles : public KeyProvider {
 public:
  static constexpr uint32_t kTag = 0xf00d8888;

  KeyRecord read(uint32_t identity, uint32_t type) override;
};

/// The wallet in a directory, or in the first one that has any. It's looked for and opened anew for each key.
class WalletFiles : public KeyProvider {
 public:
  static constexpr uint32_t kTag = 0xf00d9999;

  WalletFiles(const Context& context, std::vector<std::string> directories, std::string password)
      : context_(context), directories_(std::move(directories)), password_(std::move(password)) {}

  /// The wallet of an identity below the home of the profile service, or else of the resource services.
  static std::unique_ptr<WalletFiles> at_home(const Context& context, uint32_t identity,
                                              const std::string& password);

  KeyRecord read(uint32_t identity, uint32_t type) override;

 private:
  bool has_wallet(const std::string& directory) const;

  const Context& context_;
  const std::vector<std::string> directories_;
  const std::string password_;
};

/// Wallets in a registry, which may be out of reach for a while.
class WalletsInRegistry : public KeyProvider {
 public:
  static constexpr uint32_t kTag = 0xf00daaaa;

  WalletsInRegistry(const Context& context, Registry registry) : context_(context), registry_(registry) {}

  uint32_t open() override;
  KeyRecord read(uint32_t identity, uint32_t type) override;

  std::shared_ptr<Wallet> open_wallet(uint32_t identity, const char* password);
  void save_wallet(uint32_t identity, const char* password, const Wallet& wallet);
  void remove_wallet(uint32_t identity, const char* password);

 private:
  template <class Work>
  void use(uint32_t identity, const char* action, const char* done, const Work& work);

  const Context& context_;
  const Registry registry_;
  std::optional<RegistryWallets> wallets_;
  uint32_t last_attempt_ = 0;
  uint32_t pause_ = 3000;
};

}  // namespace qvx::profile

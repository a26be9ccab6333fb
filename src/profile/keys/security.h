#pragma once

#include <mutex>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "profile/keys/key_provider.h"

namespace qvx::profile {

/// The keys with which a context signs and verifies, and the providers that they come from. Threads may share
/// it as long as no caller changes the keys. Calls throw Failure.
class Security {
 public:
  explicit Security(const Context& context) : context_(context) {}

  /// Opens the wallets and loads the keys of the context's identity and of the other side.
  void start();

  /// Asks the providers in turn.
  KeyRecord find_key(uint32_t identity, uint32_t type) { return find_key(identity, type, true); }

  /// The keys of CLSKIVEO_PEER or CLSKIVEO_AUTHORITY.
  std::shared_ptr<clsxsecctx> keys_of(uint32_t identity) const;

  /// The same for a caller, who may change them: from now on they stay the context's.
  clsxsecctx& give_keys(uint32_t identity);

  /// Counts how often keys were loaded.
  uint32_t generation() const { return generation_; }

  /// Says whether there are other keys than those of that generation, which didn't fit: wallets are renewed,
  /// and made after the context. They are looked for at most every three seconds.
  bool renew(uint32_t generation);

 private:
  using Keys = std::shared_ptr<clsxsecctx>;

  void open_providers();
  KeyRecord find_key(uint32_t identity, uint32_t type, bool tells);
  KeyRecord find_for_loading(uint32_t identity, uint32_t type);
  void load_keys();
  Keys load(uint32_t identity, KeyRecord record, const char* label) const;
  KeyRecord find_key_of_other(uint32_t own, uint32_t other);

  const Context& context_;
  std::mutex loading_;                    ///< held while keys are loaded; comes before the other
  std::optional<uint32_t> last_renewal_;  ///< the start is none: wallets may be renewed just then
  bool are_callers_ = false;
  // What the last loading missed. It was told then: a node without keys looks for them again and again.
  bool lacks_wallets_ = false;
  std::set<std::pair<uint32_t, uint32_t>> missing_;  ///< identities and types of keys
  std::atomic<uint32_t> generation_ = 0;
  mutable std::mutex mutex_;  ///< guards what follows, also while a provider is used
  std::vector<std::unique_ptr<KeyProvider>> providers_;
  Keys peer_, authority_;
};

/// Gives a caller a record of his own.
clsxsecCK* hand_out(const Context& context, KeyRecord record);

}  // namespace qvx::profile

#pragma once

#include <mutex>
#include <vector>

#include "profile/key_provider.h"

namespace qvx::profile {

/// The keys with which a context signs and verifies, and the providers that they come from. Threads may share
/// it as long as nobody changes the keys. Calls throw Failure.
class Security {
 public:
  explicit Security(const Context& context) : context_(context) {}

  /// Opens the wallets and loads the keys of the context's identity and of the other side.
  void start();

  /// Asks the providers in turn.
  KeyRecord find_key(uint32_t identity, uint32_t type);

  /// The keys of CLSKIVEO_PEER or CLSKIVEO_AUTHORITY, to sign or verify with. When there was no wallet at the
  /// start, one is looked for every three seconds.
  clsxsecctx& keys_of(uint32_t identity);

  /// The same for who may change them: from now on no others are loaded.
  clsxsecctx& give_keys(uint32_t identity);

 private:
  void open_providers();
  void load_keys();
  void load_other_side();
  void load(uint32_t identity, KeyRecord record, const char* label);
  clsxsecctx& place_of(uint32_t identity) const;

  const Context& context_;
  std::mutex mutex_;  ///< held while a provider is used
  std::vector<std::unique_ptr<KeyProvider>> providers_;
  std::mutex loading_;  ///< held while keys are loaded; comes before the other
  std::shared_ptr<clsxsecctx> peer_, authority_;
  std::atomic<bool> are_loaded_ = false;
  uint32_t last_attempt_ = 0;
};

/// Gives a caller a record of his own.
clsxsecCK* hand_out(const Context& context, KeyRecord record);

}  // namespace qvx::profile

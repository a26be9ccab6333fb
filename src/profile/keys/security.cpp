#include "profile/keys/security.h"

#include "profile/core/calls.h"

namespace qvx::profile {
namespace {

constexpr int kNoWallets = 2315, kNoKeys = 2317;

std::shared_ptr<clsxsecctx> make_keys(const Context& context) {
  clsxsecctx* made = nullptr;
  const uint64_t result = clsxsec_Init(&context.callbacks, context.flags & Context::kHandedOn,
                                       context.dependent_trace_level, nullptr, &made);
  must(status_of_xml(result));
  return {made, [](clsxsecctx* keys) { clsxsec_Term(&keys); }};
}

}  // namespace

clsxsecCK* hand_out(const Context& context, KeyRecord record) {
  auto* const copy = static_cast<clsxsecCK*>(context.allocate(sizeof(clsxsecCK)));
  *copy = record.release();
  return copy;
}

void Security::open_providers() {
  KIVEO_TRACE(context_, 3, "Init kiveo local security key providers (2) fatal if both fail");
  std::vector<std::unique_ptr<KeyProvider>> opened;
  const auto open = [&](const char* success, const char* error, const auto& make) {
    try {
      opened.push_back(make());
      KIVEO_TRACE(context_, 3, "%s", success);
    } catch (const Failure& failure) {
      KIVEO_TRACE_RESULT(context_, 0, failure.status, "%s", error);
      if (failure.status == CLSKIVEO_MEMORY) throw;
    }
  };
  open("Init kiveo local security key provider 1 of 2: file wallet (LSKP-FSW) OK",
       "Error initializing kiveo security key provider: file wallet (LSKP-FSW).", [&] {
         return WalletFiles::at_home(context_, context_.identity, default_password(context_.identity));
       });
  open("Init kiveo local security key provider 2 of 2: NIVET wallet (LSKP-CLSW-NIVET) OK",
       "Error initializing kiveo local security key provider 2 of 2: NIVET wallet (LSKP-CLSW-NIVET).", [&] {
         auto wallets = std::make_unique<WalletsInRegistry>(context_, Registry::local);
         must(wallets->open());
         return wallets;
       });
  if (!opened.empty()) {
    const std::lock_guard lock(mutex_);
    providers_ = std::move(opened);
    lacks_wallets_ = false;
    return;
  }
  if (!std::exchange(lacks_wallets_, true)) {
    context_.alert(kNoKeys);
    context_.alert(kNoWallets);
  }
  KIVEO_FAIL(
      context_, CLSKIVEO_WALLET_NONE,
      "Fatal: No kiveo local security key providers available.Can't get a local security keys (wallet) "
      "to verify profiles.");
}

KeyRecord Security::find_key(uint32_t identity, uint32_t type, bool tells) {
  if (identity != CLSKIVEO_PEER && identity != CLSKIVEO_AUTHORITY) throw Failure(CLSKIVEO_BAD_ID);
  uint32_t status = CLSKIVEO_ERR;
  {
    const std::lock_guard lock(mutex_);
    for (const auto& provider : providers_) {
      try {
        return provider->read(identity, type);
      } catch (const Failure& failure) {
        status = failure.status;
        KIVEO_TRACE_RESULT(context_, 3, status, "Get kiveo wallet id:%u,typ:%u", identity, type);
        if (status == CLSKIVEO_MEMORY) break;
      }
    }
  }
  if (context_.flags & CLSKIVEO_TOLERANT) {
    KIVEO_TRACE(context_, 1, "Note: no valid local kiveo security setup detected (no wallet).");
    throw Failure(status);
  }
  if (tells) context_.alert(kNoKeys);
  KIVEO_FAIL(
      context_, status,
      "Fatal error: failed to get local kiveo security keys (wallet). Kiveo profiles cannot be verified. "
      "***LOCAL KIVEO SETUP INVALID***.>");
}

KeyRecord Security::find_for_loading(uint32_t identity, uint32_t type) {
  const auto [key, is_news] = missing_.emplace(identity, type);
  KeyRecord record = find_key(identity, type, is_news);
  missing_.erase(key);
  return record;
}

std::shared_ptr<clsxsecctx> Security::keys_of(uint32_t identity) const {
  if (identity != CLSKIVEO_PEER && identity != CLSKIVEO_AUTHORITY) throw Failure(CLSKIVEO_BAD_ID);
  const std::lock_guard lock(mutex_);
  const Keys& keys = identity == CLSKIVEO_PEER ? peer_ : authority_;
  if (!keys) throw Failure(CLSKIVEO_INIT_FAILED);
  return keys;
}

clsxsecctx& Security::give_keys(uint32_t identity) {
  const std::lock_guard lock(loading_);
  clsxsecctx& keys = *keys_of(identity);
  are_callers_ = true;
  return keys;
}

void Security::start() {
  peer_ = make_keys(context_);
  authority_ = make_keys(context_);
  const std::lock_guard lock(loading_);
  load_keys();
}

bool Security::renew(uint32_t generation) {
  constexpr uint32_t kPause = 3000;
  const std::lock_guard lock(loading_);
  if (generation != generation_) return true;
  const uint32_t now = time_source.tick();
  if (are_callers_ || (last_renewal_ && now - *last_renewal_ <= kPause)) return false;
  last_renewal_ = now;
  return result_of([&] { load_keys(); }) == CLSKIVEO_OK;
}

/// Nobody else may be using keys that are still being loaded, so they are new ones each time.
void Security::load_keys() {
  open_providers();
  const uint32_t own = context_.identity;
  if (own != CLSKIVEO_PEER && own != CLSKIVEO_AUTHORITY) throw Failure(CLSKIVEO_ERR);
  const uint32_t other = own == CLSKIVEO_PEER ? CLSKIVEO_AUTHORITY : CLSKIVEO_PEER;
  Keys own_keys = load(own, find_for_loading(own, CLSKIVEO_KEY_WALLET), "primary");
  Keys other_keys = make_keys(context_);
  const uint32_t status = result_of([&] { other_keys = load(other, find_key_of_other(own, other), "alt"); });
  if (own == CLSKIVEO_AUTHORITY) std::swap(own_keys, other_keys);
  {
    const std::lock_guard lock(mutex_);
    peer_ = std::move(own_keys);
    authority_ = std::move(other_keys);
  }
  ++generation_;
  must(status);
}

std::shared_ptr<clsxsecctx> Security::load(uint32_t identity, KeyRecord record, const char* label) const {
  Keys keys = make_keys(context_);
  const uint64_t result = clsxsec_SetCtxCK(keys.get(), record.get());
  if (result) {
    KIVEO_FAIL(context_, status_of_xml(result), "Cannot set %s certkey for id=%u", label, identity);
  }
  return keys;
}

/// An empty record when there is none.
KeyRecord Security::find_key_of_other(uint32_t own, uint32_t other) {
  try {
    return find_for_loading(own, CLSKIVEO_KEY_TRUSTED_PUBLIC);
  } catch (const Failure&) {
    KIVEO_TRACE(context_, 3, "No TP alt certificate in the wallet of id=%u", own);
  }
  try {
    return find_for_loading(other, CLSKIVEO_KEY_WALLET);
  } catch (const Failure&) {
    KIVEO_TRACE(context_, 3, "Cannot get stored alt wallet for id=%u", other);
    return {};
  }
}

}  // namespace qvx::profile

#include "profile/core/provider_handle.h"
#include "profile/keys/key_provider.h"
#include "profile/keys/security.h"
#include "xml/open_wallets.h"

using namespace qvx;
using namespace qvx::profile;

namespace {

using Providers = ProviderHandle<clskiveok, KeyProvider>;

template <class Provider>
uint32_t read(clskiveok* handle, uint32_t identity, uint32_t type, clsxsecCK* record) {
  *record = {};
  return Providers::use<Provider>(handle, "readf", [&](Provider& provider, const Context&) {
    *record = provider.read(identity, type).release();
  });
}

template <class Provider>
constexpr clskiveokops kOperations{read<Provider>, Providers::set_trace_level<Provider>,
                                   Providers::end<Provider>};

template <class Provider, class Make>
uint32_t open(clskiveocx* context, const char* function, const clskiveokops** operations,
              clskiveok** provider, const Make& make) {
  return Providers::open(context, function, kOperations<Provider>, CLSKIVEO_PEGRA_INIT, operations, provider,
                         make);
}

std::string password_for(uint32_t identity, const char* given) {
  return given ? given : default_password(identity);
}

uint32_t open_registry(clskiveocx* context, const char* function, Registry registry,
                       const clskiveokops** operations, clskiveok** provider) {
  return open<WalletsInRegistry>(context, function, operations, provider, [&](const Context& owner) {
    return std::make_unique<WalletsInRegistry>(owner, registry);
  });
}

/// The identity whose name a text begins with.
uint32_t identity_named(std::string_view text, const Context& context) {
  for (const uint32_t identity : {CLSKIVEO_PEER, CLSKIVEO_AUTHORITY, CLSKIVEO_PRODUCER, CLSKIVEO_ROOT}) {
    if (text.starts_with(identity_name(identity))) return identity;
  }
  return context.identity;
}

std::unique_ptr<KeyProvider> provider_at(const Context& context, std::string_view locator,
                                         const char* password) {
  const auto take = [&](std::string_view prefix) {
    if (!locator.starts_with(prefix)) return false;
    locator.remove_prefix(prefix.size());
    return true;
  };
  if (take("cw-fs:")) {
    const uint32_t identity = identity_named(locator, context);
    return WalletFiles::at_home(context, identity, password_for(identity, password));
  }
  for (const auto& [prefix, registry] :
       {std::pair("cw-cr:", Registry::cluster), std::pair("cw-lr:", Registry::local)}) {
    if (!take(prefix)) continue;
    auto provider = std::make_unique<WalletsInRegistry>(context, registry);
    const uint32_t status = provider->open();
    if (status != CLSKIVEO_PEGRA_INIT) must(status);
    return provider;
  }
  if (!take("file:")) take("w-fs:");
  return std::make_unique<WalletFiles>(context, std::vector{std::string(locator)},
                                       password_for(context.identity, password));
}

}  // namespace

uint32_t clskiveokFProviderInit(clskiveocx* context, uint32_t, const char*, const char*,
                                const clskiveokops** operations, clskiveok** provider) {
  return open<KeyFiles>(context, __func__, operations, provider,
                        [](const Context&) { return std::make_unique<KeyFiles>(); });
}

uint32_t clskiveokWFProviderInit(clskiveocx* context, uint32_t identity, const char* password, const char*,
                                 const clskiveokops** operations, clskiveok** provider) {
  return open<WalletFiles>(context, __func__, operations, provider, [&](const Context& owner) {
    return WalletFiles::at_home(owner, identity, password_for(identity, password));
  });
}

uint32_t clskiveokWFProviderDirInit(clskiveocx* context, const char* password, const char*,
                                    const char* directory, const clskiveokops** operations,
                                    clskiveok** provider) {
  return open<WalletFiles>(context, __func__, operations, provider, [&](const Context& owner) {
    return std::make_unique<WalletFiles>(owner, std::vector<std::string>{directory ? directory : ""},
                                         password_for(owner.identity, password));
  });
}

uint32_t clskiveokWWLProviderInit(clskiveocx* context, uint32_t, const char*, const char*,
                                  const clskiveokops** operations, clskiveok** provider) {
  return open_registry(context, __func__, Registry::local, operations, provider);
}

uint32_t clskiveokWWGProviderInit(clskiveocx* context, uint32_t, const char*, const char*,
                                  const clskiveokops** operations, clskiveok** provider) {
  return open_registry(context, __func__, Registry::cluster, operations, provider);
}

uint32_t clskiveokww_clsw2wallet(clskiveok* provider, uint32_t identity, const char* password,
                                 qvx_wallet** wallet) {
  *wallet = nullptr;
  return Providers::use<WalletsInRegistry>(
      provider, __func__, [&](WalletsInRegistry& wallets, const Context&) {
        *wallet = open_wallets().add(wallets.open_wallet(identity, password));
      });
}

uint32_t clskiveokww_wallet2clsw(clskiveok* provider, uint32_t identity, const char* password,
                                 qvx_wallet* wallet) {
  return Providers::use<WalletsInRegistry>(
      provider, __func__, [&](WalletsInRegistry& wallets, const Context&) {
        const auto found = wallet ? open_wallets().find(wallet) : nullptr;
        if (!found) throw Failure(CLSKIVEO_WALLET_ERR);
        wallets.save_wallet(identity, password, *found);
      });
}

uint32_t clskiveokww_clswdelwallet(clskiveok* provider, uint32_t identity, const char* password) {
  return Providers::use<WalletsInRegistry>(
      provider, __func__,
      [&](WalletsInRegistry& wallets, const Context&) { wallets.remove_wallet(identity, password); });
}

uint32_t clskiveokRLGetCK(clskiveocx* handle, const char* locator, const char* password, uint32_t identity,
                          clsxsecCK** record) {
  *record = nullptr;
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&] {
    if (!locator) throw Failure(CLSKIVEO_ERR);
    const auto provider = provider_at(*context, locator, password && *password ? password : nullptr);
    const uint32_t status =
        result_of([&] { *record = hand_out(*context, provider->read(identity, CLSKIVEO_KEY_WALLET)); });
    if (status != CLSKIVEO_OK) {
      KIVEO_FAIL(*context, status, "Cannot get CK from security key provider, id=%u, cktyp=%u", identity,
                 uint32_t(CLSKIVEO_KEY_WALLET));
    }
  });
}

uint32_t clskiveokCKFree(clskiveocx* context, clsxsecCK** record) {
  if (clsxsecCK* const old = std::exchange(*record, nullptr)) {
    clskiveokCKDispose(context, old);
    look_up<Context>(context)->release(old);
  }
  return CLSKIVEO_OK;
}

uint32_t clskiveokCKDispose(clskiveocx* context, clsxsecCK* record) {
  return clskiveowu_freecertkey(context, nullptr, record, nullptr, nullptr);
}

uint32_t clskiveokCKCopy(clskiveocx* context, const clsxsecCK* source, clsxsecCK* destination) {
  return clskiveowu_copycertkey(context, nullptr, source, destination, nullptr, nullptr);
}

uint32_t clskiveo_getCK(clskiveocx* handle, uint32_t identity, uint32_t type, clsxsecCK** record) {
  *record = nullptr;
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__,
                [&] { *record = hand_out(*context, context->security->find_key(identity, type)); });
}

uint32_t clskiveo_GetSecCtx(clskiveocx* handle, uint32_t identity, clsxsecctx** security) {
  *security = nullptr;
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&] { *security = &context->security->give_keys(identity); });
}

uint32_t clskiveo_setAuthority(clskiveocx* handle, uint32_t identity, const clsxsecCK* private_key,
                               const clsxsecCK* public_key) {
  const auto context = look_up<Context>(handle);
  return traced(*context, __func__, [&] {
    must(status_of_xml(
        clsxsec_SetCtxCKPair(&context->security->give_keys(identity), private_key, public_key)));
  });
}

#include "diag/tracer.h"
#include "osd/error.h"
#include "platform/text.h"
#include "qvx/clsu_slos.h"
#include "xml/open_wallets.h"
#include "xml/registry_wallets.h"

using namespace qvx;

namespace {

/// Refuses flags that exclude each other.
void check_pair(clsdcid* component, uint32_t flags, uint32_t pair, const char* names) {
  if ((flags & pair) != pair) return;
  QVX_TRACE(component, 1, "clsw_Initialize: %s bits cannot be set.", names);
  throw WalletFailure(CLSW_INVALID);
}

[[noreturn]] void refuse_nameless_user(clsdcid* component, const std::system_error& failure) {
  slosError error;
  fail(&error, failure, "GetUserName", "getusrname2");
  char text[1024];
  size_t size = sizeof text;
  clsuSlosFormatDiag(&error, text, &size);
  QVX_TRACE(component, 1, "clsw_Initialize:8: Could not get user name");
  QVX_TRACE(component, 1, "clsw_Initialize: Error [%u] from scls_*", error.oserr);
  QVX_TRACE(component, 1, "clsw_Initialize: SCLS slos [%s]", text);
  throw WalletFailure(CLSW_SYSTEM, format("%u, %s", error.oserr, text));
}

std::shared_ptr<const RegistryWallets> open_registry_of(uint32_t flags) {
  clsdcid* const component = clsdcompreg("Cluster Wallet", "CLWAL", 1024, 1, 1, 0);
  check_pair(component, flags, CLSW_CLUSTER | CLSW_LOCAL, "PEGRA and NIVET");
  check_pair(component, flags, CLSW_UNTHREADED | CLSW_THREADED, "NOTHREADS and THREADED");
  QVX_TRACE(component, 2, "clsw_Initialize:9: No primary group for this OS. Non fatal.");
  const bool local = flags & CLSW_LOCAL;
  const uint32_t level = (flags & CLSW_THREADED ? 7u : 3u) << (local ? 16 : 0);
  QVX_TRACE(component, 0, "clsw_Initialize: %s initlevel [%x]", local ? "NIVET" : "PEGRA", level);
  try {
    return std::make_shared<const RegistryWallets>(level, component);
  } catch (const KeyStoreError& error) {
    QVX_TRACE(component, 1, "clsw_Initialize: Error [%u] from prpegra_init_ext", error.code());
    QVX_TRACE(component, 1, "clsw_Initialize: Error [%s] from prpegra_init_ext", error.what());
    throw WalletFailure(CLSW_REGISTRY, format("%u, %s", error.code(), error.what()));
  } catch (const std::system_error& failure) {
    refuse_nameless_user(component, failure);
  }
}

void log_password_change(clsdcid* component, const char* name, const char* old_one, const char* new_one) {
  const char* const what = old_one   ? new_one ? "Changing password" : "Changing type from PKCS#12 to SSO"
                           : new_one ? "Changing type from SSO to PKCS#12"
                                     : "Saving w/o changing password or type";
  QVX_TRACE(component, old_one || new_one ? 4 : 1, "clsw_SaveWallet: %s for wallet [%s]", what, name);
}

}  // namespace

uint32_t clsw_Initialize(clswctx** context, void* security_context, char* error, uint64_t error_size,
                         uint32_t flags) {
  return wallet_result(error, error_size, [&]() -> uint32_t {
    if (!context) throw WalletFailure(CLSW_NULL);
    *context = nullptr;
    if (!security_context && !(flags & CLSW_OWN_SECURITY)) throw WalletFailure(CLSW_NULL);
    const auto wallets = open_registry_of(flags);
    *context = wallet_contexts().add(wallets);
    QVX_TRACE(wallets->component(), 4, "clsw_Initialize: Successfully initialized context");
    return CLSW_OK;
  });
}

uint32_t clsw_Terminate(clswctx* context, uint32_t) {
  if (!context) return CLSW_NULL;
  const auto wallets = wallet_contexts().remove(context);
  if (!wallets) return no_context("clsw_Terminate:").code;
  QVX_TRACE(wallets->component(), 4, "clsw_Terminate: Successfully Terminated context");
  return CLSW_OK;
}

uint32_t clsw_OpenWallet(clswctx* context, const char* name, const char* password, const char* group,
                         qvx_wallet** wallet, char* error, uint64_t error_size, uint32_t flags) {
  return on_wallets("clsw_OpenWallet:", context, error, error_size, [&](auto& wallets) -> uint32_t {
    if (!name || !wallet) {
      QVX_TRACE(wallets.component(), 1, "clsw_OpenWallet: Parameter is NULL");
      throw WalletFailure(CLSW_NULL);
    }
    *wallet = nullptr;
    const auto opened = std::make_shared<Wallet>();
    const bool existed = wallets.open(name, password, group, flags, *opened);
    *wallet = open_wallets().add(opened);
    const uint32_t result = existed && flags & CLSW_CREATE ? CLSW_EXISTS : CLSW_OK;
    QVX_TRACE(wallets.component(), 4, "clsw_OpenWallet: Successfully %s wallet [%s]. Return [%u]",
              existed ? "opened" : "created an empty", name, result);
    return result;
  });
}

uint32_t clsw_SaveWallet(clswctx* context, const char* name, const char* password, qvx_wallet* wallet,
                         char* error, uint64_t error_size, uint32_t) {
  return clsw_SaveWallet2(context, name, password, password, wallet, error, error_size, 0);
}

uint32_t clsw_SaveWallet2(clswctx* context, const char* name, const char* password, const char* new_password,
                          qvx_wallet* wallet, char* error, uint64_t error_size, uint32_t flags) {
  return on_wallets("clsw_SaveWallet", context, error, error_size, [&](auto& wallets) -> uint32_t {
    clsdcid* const component = wallets.component();
    if (!name || !wallet) {
      QVX_TRACE(component, 1, "clsw_SaveWallet Parameter is NULL");
      throw WalletFailure(CLSW_INVALID);
    }
    const auto found = open_wallets().find(wallet);
    if (!found) throw WalletFailure(CLSW_WALLET);
    const bool changes = flags & CLSW_CHANGE_PASSWORD;
    if (changes) {
      log_password_change(component, name, password, new_password);
    } else {
      QVX_TRACE(component, 4, "clsw_SaveWallet: Saving wallet [%s]", name);
    }
    wallets.save(name, password, changes ? new_password : password, *found);
    QVX_TRACE(component, 4, "clsw_SaveWallet: Successfully saved wallet [%s]. Return [0]", name);
    if (changes) {
      QVX_TRACE(component, 4, "clsw_SaveWallet: Successfully changed password or type for wallet [%s]", name);
    }
    return CLSW_OK;
  });
}

uint32_t clsw_DeleteWallet(clswctx* context, const char* name, const char* password, char* error,
                           uint64_t error_size) {
  if (!context) QVX_TRACE(clsdgetcompid("CLWAL"), 1, "clsw_DeleteWallet CLSW context is NULL");
  return on_wallets("clsw_DeleteWallet", context, error, error_size, [&](auto& wallets) -> uint32_t {
    if (!name) {
      QVX_TRACE(wallets.component(), 1, "clsw_DeleteWallet Parameter is NULL");
      throw WalletFailure(CLSW_NULL);
    }
    wallets.remove(name, password);
    QVX_TRACE(wallets.component(), 4, "clsw_DeleteWallet: Successfully deleted wallet [%s].Return [0]", name);
    return CLSW_OK;
  });
}

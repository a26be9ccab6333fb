/*
 * Offers wallets and key records to callers through plain functions. Wallets are kept in
 * open_wallets() and callers hold handles to them; take_key turns a wallet into a record that the
 * caller then owns. Work runs inside reported, which clears the caller's step and code first and
 * fills them when a WalletStepFailure passes through. The security pointer that
 * clskiveowu_DrovaInit sets is just the context handle, and the other functions don't read it.
 */
#include "profile/core/calls.h"
#include "profile/keys/wallets.h"
#include "qvx/clskiveo_tools.h"
#include "xml/open_wallets.h"

using namespace qvx;
using namespace qvx::profile;

namespace {

/// Where a call reports the step that failed. Each pointer may be null.
struct StepReport {
  // Clears both outputs at once, so that a call that succeeds, or fails outside a step, doesn't
  // leave old values behind.
  StepReport(const char** call, uint32_t* code) : call(call), code(code) { set(nullptr, 0); }
  void set(const char* step, uint32_t number) const {
    if (call) *call = step;
    if (code) *code = number;
  }

  const char** const call;
  uint32_t* const code;
};

template <class Work>
uint32_t reported(clskiveocx* handle, const char* function, const StepReport& report, const Work& work) {
  const auto context = look_up<Context>(handle);
  return traced(*context, function, [&] {
    try {
      return work(*context);
    } catch (const WalletStepFailure& failure) {
      clskiveou_dumpdrovaerr(handle, handle, failure.step, int32_t(failure.number));
      report.set(failure.step, failure.number);
      // Thrown on so that traced still sees the failure; this handler only adds the report.
      throw;
    }
  });
}

/// What the result of an operation on a key record means here.
void must_for_record(uint64_t result) {
  if (result == CLSXERR_OK) return;
  const uint32_t status = status_of_xml(result);
  throw Failure(status == CLSKIVEO_MEMORY || status == CLSKIVEO_IO ? status : uint32_t(CLSKIVEO_CRYPTO_ERR));
}

// A null handle and an unknown one have the same result. The shared pointer keeps the wallet alive
// for the caller even if its handle is removed meanwhile.
std::shared_ptr<Wallet> look_up_wallet(const qvx_wallet* handle) {
  auto wallet = handle ? open_wallets().find(handle) : nullptr;
  if (!wallet) throw Failure(CLSKIVEO_WALLET_NONE);
  return wallet;
}

}  // namespace

uint32_t clskiveowu_DrovaInit(clskiveocx* context, void** security, const char** call, uint32_t* code) {
  return reported(context, __func__, {call, code}, [&](const Context&) { *security = context; });
}

uint32_t clskiveowu_DrovaTerm(clskiveocx* context, void** security, const char** call, uint32_t* code) {
  return reported(context, __func__, {call, code}, [&](const Context&) { *security = nullptr; });
}

uint32_t clskiveowu_walletfopen(clskiveocx* handle, void*, const char* directory, const char* password,
                                uint32_t, qvx_wallet** wallet) {
  *wallet = nullptr;
  return reported(handle, __func__, {nullptr, nullptr}, [&](const Context& context) {
    if (!directory) throw Failure(CLSKIVEO_ERR);
    *wallet = open_wallets().add(open_wallet_in(context, directory, password));
  });
}

uint32_t clskiveowu_walletcreate(clskiveocx* context, void*, const void* image, uint32_t size,
                                 const char* password, qvx_wallet** wallet, const char** call,
                                 uint32_t* code) {
  *wallet = nullptr;
  return reported(context, __func__, {call, code}, [&](const Context&) {
    if (!image || size == 0) throw Failure(CLSKIVEO_WALLET_BAD);
    if (size > kLargestWallet) throw Failure(CLSKIVEO_WALLET_BIG);
    *wallet = open_wallets().add(open_wallet({static_cast<const char*>(image), size}, password));
  });
}

uint32_t clskiveowu_walletterminate(clskiveocx* context, void*, qvx_wallet** wallet, const char** call,
                                    uint32_t* code) {
  return reported(context, __func__, {call, code}, [&](const Context&) {
    // The caller's handle is nulled before the removal is tried, so a second call with the same
    // variable gets WALLET_NONE. WALLET_BAD means that a handle was given but isn't among the open
    // wallets.
    qvx_wallet* const closed = wallet ? std::exchange(*wallet, nullptr) : nullptr;
    if (!closed) throw Failure(CLSKIVEO_WALLET_NONE);
    if (!open_wallets().remove(closed)) throw Failure(CLSKIVEO_WALLET_BAD);
  });
}

uint32_t clskiveowu_getcertkey(clskiveocx* context, uint32_t identity, uint32_t type, void*,
                               qvx_wallet** wallet, const char* subject, clsxsecCK* record, const char** call,
                               uint32_t* code) {
  *record = {};
  return reported(context, __func__, {call, code}, [&](const Context&) {
    *record = take_key(look_up_wallet(wallet ? *wallet : nullptr), identity, type, subject).release();
    // For this type take_key has added the wallet to open_wallets() once more on behalf of the
    // record, so the caller's own handle is given up here. It happens last: if take_key throws,
    // the handle stays usable. The wallet pointer can't be null at this point, because
    // look_up_wallet would have thrown.
    if (type == CLSKIVEO_KEY_WALLET) open_wallets().remove(std::exchange(*wallet, nullptr));
  });
}

// What destination held before is overwritten, not freed, so it should come in empty or already
// disposed of.
uint32_t clskiveowu_copycertkey(clskiveocx* context, void*, const clsxsecCK* source, clsxsecCK* destination,
                                const char** call, uint32_t* code) {
  return reported(context, __func__, {call, code}, [&](const Context&) {
    if (!source || !destination) throw Failure(CLSKIVEO_ERR);
    *destination = {};
    destination->identity = source->identity;
    destination->record_type = source->record_type;
    // The caller's call and code go straight to clsxsec_CopyCK, since must_for_record throws a
    // plain Failure that carries no step.
    must_for_record(clsxsec_CopyCK(nullptr, nullptr, source, destination, call, code));
  });
}

uint32_t clskiveowu_freecertkey(clskiveocx* context, void*, clsxsecCK* record, const char** call,
                                uint32_t* code) {
  return reported(context, __func__, {call, code}, [&](const Context&) {
    const uint64_t result = clsxsec_DisposeCK(nullptr, nullptr, record, call, code);
    // Cleared before the result is examined, so that even a failed disposal leaves no pointers
    // that could be freed twice.
    if (record) *record = {};
    must_for_record(result);
  });
}

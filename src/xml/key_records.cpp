#include <cstdlib>
#include <cstring>

#include "qvx/clsxsec.h"
#include "xml/open_wallets.h"
#include "xml/security_step.h"

using namespace qvx;

namespace {

constexpr char kAllocate[] = "drovaumalloc";

bool is_open_wallet(const clsxsecCK& key) {
  return key.kind == CLSXSEC_OWN_WALLET || key.kind == CLSXSEC_TRUSTING_WALLET;
}

bool is_supported(uint32_t kind) {
  return kind <= CLSXSEC_TRUSTING_WALLET && kind != CLSXSEC_DSA_PRIVATE && kind != CLSXSEC_DSA_PUBLIC;
}

/// A copy with a zero byte behind it, to be released with free().
char* copy(const void* data, size_t length) {
  auto* const made = static_cast<char*>(std::malloc(length + 1));
  if (!made) throw StepFailure(CLSXERR_MEMORY, SecurityError::no_memory, kAllocate);
  if (length) std::memcpy(made, data, length);
  made[length] = '\0';
  return made;
}

qvx_wallet* copy_wallet(const void* data) {
  constexpr char kStep[] = "drovaGWB_GetWalletArray";
  const auto wallet = open_wallets().find(static_cast<const qvx_wallet*>(data));
  if (!wallet) throw StepFailure(CLSXERR_SEC_BSAFE_ERROR, SecurityError::bad_wallet, kStep);
  return security_step(kStep, CLSXERR_SEC_BSAFE_ERROR, SecurityError::bad_wallet,
                       [&] { return open_wallets().add(std::make_shared<Wallet>(*wallet)); });
}

void release(clsxsecCK& key) {
  if (is_open_wallet(key)) {
    if (!open_wallets().remove(static_cast<const qvx_wallet*>(std::exchange(key.data, nullptr)))) {
      throw StepFailure(CLSXERR_SEC_BSAFE_ERROR, SecurityError::bad_wallet, "drovatwCloseWallet");
    }
  } else if (key.kind != CLSXSEC_EMPTY) {
    ::explicit_bzero(key.data, key.length);
    std::free(key.data);
  }
  std::free(const_cast<char*>(key.name));
  key.kind = CLSXSEC_EMPTY;
  key.data = nullptr;
  key.length = 0;
  key.password = nullptr;
  key.name = nullptr;
}

/// Does the work and reports the step that failed, if any.
template <class Work>
uint64_t reported(const char** function, uint32_t* number, const Work& work) {
  if (function) *function = nullptr;
  if (number) *number = 0;
  return result_of([&] {
    try {
      work();
    } catch (const StepFailure& failure) {
      if (function) *function = failure.step;
      if (number) *number = uint32_t(failure.error);
      throw;
    }
  });
}

}  // namespace

uint64_t clsxsec_CopyCK(const clscb*, void*, const clsxsecCK* source, clsxsecCK* destination,
                        const char** function, uint32_t* number) {
  return reported(function, number, [&] {
    if (!source || !destination) throw Failure(CLSXERR_NULL);
    clsxsecCK made = {};
    made.identity = destination->identity;
    made.record_type = destination->record_type;
    *destination = made;
    if (!source->data) return;
    if (source->kind == CLSXSEC_EMPTY) throw Failure(CLSXERR_FAIL);
    if (!is_supported(source->kind)) throw Failure(CLSXERR_UNIMPLEMENTED);

    std::unique_ptr<char, decltype(&std::free)> name(
        source->name ? copy(source->name, std::strlen(source->name)) : nullptr, std::free);
    made.kind = source->kind;
    made.password = source->password;
    if (is_open_wallet(*source)) {
      made.data = copy_wallet(source->data);
    } else {
      made.data = copy(source->data, source->length);
      made.length = source->length;
    }
    made.name = name.release();
    *destination = made;
  });
}

uint64_t clsxsec_DisposeCK(const clscb*, void*, clsxsecCK* key, const char** function, uint32_t* number) {
  return reported(function, number, [&] {
    if (!key || !key->data) return;
    if (!is_supported(key->kind)) throw Failure(CLSXERR_UNIMPLEMENTED);
    release(*key);
  });
}

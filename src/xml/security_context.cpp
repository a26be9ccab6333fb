/*
 * Fills the two key slots of a context, one private and one public, from key records, and tells
 * whether a context or a record can serve for signing or verifying. A record goes through
 * load_record to the loader for its kind; certificates and wallets end in load_public, bare keys
 * in key_of. The loaders throw, and clsxsecctx::attempt turns that into a result code and keeps
 * the failed step for clsxsec_GetDrovaErrorInfo. clsxsec_Init makes the context that the other
 * calls take, and clsxsec_Term deletes it.
 */
#include "xml/security_context.h"

#include <new>
#include <utility>

#include "xml/open_wallets.h"

using namespace qvx;

namespace {

/// Puts a key in its place. One that cannot be used there leaves the place without any.
void load(clsxsecctx::Slot& slot, uint32_t kind, const Key& key) {
  // The slot is emptied before the check, so that a refused key can't leave the previous one in
  // use.
  slot = {.kind = kind, .key = std::nullopt};
  if (!key.is_rsa()) throw StepFailure(CLSXERR_SEC_BSAFE_ERROR, SecurityError::bad_key, "B_SetKeyInfo");
  slot.key = key;
}

void load_public(clsxsecctx& context, const Certificate& certificate) {
  // The key is taken from the certificate before `load` is entered. If that fails, the slot keeps
  // what it had; a key that isn't RSA empties it.
  load(context.public_slot, CLSXSEC_RSA_PUBLIC,
       security_step("drovatiGKC_Get_publicKey_Context", CLSXERR_SEC_NO_PUBLIC_KEY,
                     SecurityError::bad_certificate, [&] { return certificate.public_key(); }));
}

void load_certificate(clsxsecctx& context, std::string_view bytes) {
  load_public(context,
              security_step("drovabd2c_DER_to_cert", CLSXERR_SEC_NO_CERTIFICATE,
                            SecurityError::bad_certificate, [&] { return Certificate::decode(bytes); }));
}

// The shared pointer holds the wallet until load_wallet is done with it, whether it was found
// among the open ones or decoded from an image for this call.
std::shared_ptr<const Wallet> wallet_of(const clsxsecCK& record) {
  if (record.kind == CLSXSEC_OWN_WALLET || record.kind == CLSXSEC_TRUSTING_WALLET) {
    // For these two kinds `data` is a handle, and `length` isn't looked at.
    auto wallet = open_wallets().find(static_cast<const qvx_wallet*>(record.data));
    if (!wallet) throw Failure(CLSXERR_SEC_NO_WALLET);
    return wallet;
  }
  // An image without bytes is refused before decoding. This is a plain Failure, so no step is
  // recorded for it.
  if (!record.length) throw Failure(CLSXERR_SEC_NO_WALLET);
  const std::string_view image(static_cast<const char*>(record.data), record.length);
  return security_step("drovaSWB_SetWalletArray", CLSXERR_SEC_NO_WALLET, SecurityError::bad_wallet,
                       [&] { return std::make_shared<const Wallet>(Wallet::open(image, record.password)); });
}

// Only CLSXSEC_OWN_WALLET yields a private key, that of the first identity. The other kinds that
// get here yield just the public key of a trusted certificate, found by name.
void load_wallet(clsxsecctx& context, const clsxsecCK& record) {
  const auto wallet = wallet_of(record);
  // The slots are cleared after the wallet is at hand: one that can't be opened leaves the old
  // keys in place, while a later failure leaves none of them behind.
  context.private_slot = {};
  context.public_slot = {};
  if (wallet->identities.empty() && wallet->trusted.empty()) throw Failure(CLSXERR_SEC_NO_PERSONA);

  if (record.kind != CLSXSEC_OWN_WALLET) {
    // An empty name finds nothing, just like a missing one.
    const Certificate* const trusted =
        record.name && *record.name ? wallet->find_trusted(record.name) : nullptr;
    if (!trusted) throw Failure(CLSXERR_SEC_NO_CERTIFICATE);
    load_public(context, *trusted);
    return;
  }
  if (wallet->identities.empty()) throw Failure(CLSXERR_SEC_NO_CERTIFICATE);
  const Identity& own = wallet->identities.front();
  // Here the name is a check and not a search: in a wallet with the identities A and B, a record
  // that names B fails, as only A is compared. A null name accepts A.
  if (record.name && own.certificate.subject() != record.name) throw Failure(CLSXERR_SEC_NO_IDENTITY);
  load_public(context, own.certificate);
  load(context.private_slot, CLSXSEC_RSA_PRIVATE, own.key);
}

void load_key(clsxsecctx::Slot& slot, const clsxsecCK& record) {
  // key_of may throw, so the old key has to go first.
  slot = {.kind = record.kind, .key = std::nullopt};
  slot.key = key_of(record.kind, record.data, record.length);
}

void load_record(clsxsecctx& context, const clsxsecCK& record) {
  switch (record.kind) {
    // An empty record succeeds and changes neither slot; clsxsec_ClearCtxCK is what removes keys.
    case CLSXSEC_EMPTY:
      return;
    case CLSXSEC_RSA_PRIVATE:
      return load_key(context.private_slot, record);
    case CLSXSEC_RSA_PUBLIC:
      return load_key(context.public_slot, record);
    case CLSXSEC_CERTIFICATE:
      return load_certificate(context, {static_cast<const char*>(record.data), record.length});
    case CLSXSEC_DSA_PRIVATE:
    case CLSXSEC_DSA_PUBLIC:
      throw Failure(CLSXERR_UNIMPLEMENTED);
    default:
      // This rests on the order of the constants: a kind above CLSXSEC_TRUSTING_WALLET is refused,
      // and whatever is left below it is taken for a wallet.
      if (record.kind > CLSXSEC_TRUSTING_WALLET) throw Failure(CLSXERR_UNIMPLEMENTED);
      return load_wallet(context, record);
  }
}

// Judges by the kind alone and decodes nothing. CLSXERR_OK therefore doesn't promise that loading
// the record yields the key; clsxsec_CheckCtxDSigReady looks at the slots for that.
uint64_t can_serve(uint32_t kind, uint32_t method, uint32_t operation) {
  if (method != CLSXSEC_METHOD) return CLSXERR_UNIMPLEMENTED;
  const bool signs = operation == CLSXSEC_SIGN;
  if (!signs && operation != CLSXSEC_VERIFY) return CLSXERR_FAIL;
  switch (kind) {
    case CLSXSEC_EMPTY:
      return CLSXERR_FAIL;
    case CLSXSEC_RSA_PRIVATE:
    case CLSXSEC_DSA_PRIVATE:
      // Loading an RSA private key fills just the private slot, so nothing would be there to
      // verify with.
      return signs ? CLSXERR_OK : CLSXERR_SEC_NO_PUBLIC_KEY;
    case CLSXSEC_RSA_PUBLIC:
    case CLSXSEC_DSA_PUBLIC:
    case CLSXSEC_TRUSTING_WALLET:
      return signs ? CLSXERR_SEC_NO_PRIVATE_KEY : CLSXERR_OK;
    case CLSXSEC_WALLET_IMAGE:
    case CLSXSEC_WALLET_IMAGE + 1:
    case CLSXSEC_OWN_WALLET:
      return CLSXERR_OK;
    default:
      return CLSXERR_UNIMPLEMENTED;
  }
}

}  // namespace

// The kind isn't checked: it must be one of the four that start at CLSXSEC_RSA_PRIVATE, in the
// order of kKinds. Kind 2, for example, takes index 1, rsa_public.
Key qvx::key_of(uint32_t kind, const void* data, uint32_t length) {
  constexpr KeyKind kKinds[] = {KeyKind::rsa_private, KeyKind::rsa_public, KeyKind::dsa_private,
                                KeyKind::dsa_public};
  // With null data the length is ignored, so nothing is read through the null pointer.
  const std::string_view bytes(static_cast<const char*>(data), data ? length : 0);
  return security_step("B_SetKeyInfo", CLSXERR_SEC_BSAFE_ERROR, SecurityError::bad_key,
                       [&] { return Key::decode(kKinds[kind - CLSXSEC_RSA_PRIVATE], bytes); });
}

uint64_t clsxsec_Init(const clscb* cb, uint32_t, uint32_t level, void* security_context,
                      clsxsecctx** context) {
  if (!context) return CLSXERR_NULL;
  *context = nullptr;
  if (!cb) return CLSXERR_NULL;
  // The callbacks are copied, so the caller's clscb need not outlive the context.
  auto* const made =
      new (std::nothrow) clsxsecctx{.callbacks = *cb, .level = level, .security_context = security_context};
  if (!made) return CLSXERR_MEMORY;
  // Without a security context from the caller, the new context stands for its own, and
  // clsxsec_GetDrovaContext returns that.
  if (!security_context) made->security_context = made;
  made->component = clsdcompreg("ClsX Security Manager", "CLSXSEC", 1024, level, level, 0);
  *context = made;
  return CLSXERR_OK;
}

uint64_t clsxsec_Term(clsxsecctx** context) {
  // The caller's pointer becomes null, so a second call deletes nothing.
  if (context) delete std::exchange(*context, nullptr);
  return CLSXERR_OK;
}

void* clsxsec_GetDrovaContext(const clsxsecctx* context) {
  return context ? context->security_context : nullptr;
}

// Tells about the last call that went through `attempt`. After a success or a plain Failure the
// number is 0 and the function null.
uint64_t clsxsec_GetDrovaErrorInfo(const clsxsecctx* context, uint32_t* number, const char** function) {
  if (!context) return CLSXERR_NULL;
  if (number) *number = uint32_t(context->last_error);
  if (function) *function = context->last_step;
  return CLSXERR_OK;
}

uint64_t clsxsec_SetCtxCK(clsxsecctx* context, const clsxsecCK* key) {
  if (!context || !key) return CLSXERR_FAIL;
  const CallTrace trace(context->trace_target(), "clsxsec_SetCtxCK", "clsxsec", __LINE__);
  // A record without data counts as done: the slots and the last error stay as they are.
  if (!key->data) return trace.exit(CLSXERR_OK, __LINE__);
  return trace.exit(context->attempt([&] { load_record(*context, *key); }), __LINE__);
}

uint64_t clsxsec_SetCtxCKPair(clsxsecctx* context, const clsxsecCK* private_key,
                              const clsxsecCK* public_key) {
  if (!context) return CLSXERR_FAIL;
  const CallTrace trace(context->trace_target(), "clsxsec_SetCtxCKPair", "clsxsec", __LINE__);
  uint64_t result = CLSXERR_OK;
  // A missing half is cleared, not kept.
  if (!private_key || !public_key) result = clsxsec_ClearCtxCK(context, !private_key, !public_key);
  // The private record goes first: an own wallet fills both slots, and a public record given with
  // it then replaces the public key. If the first load fails, the second isn't tried.
  if (private_key) result = clsxsec_SetCtxCK(context, private_key);
  if (public_key && !result) result = clsxsec_SetCtxCK(context, public_key);
  return trace.exit(result, __LINE__);
}

uint64_t clsxsec_ClearCtxCK(clsxsecctx* context, uint32_t clear_private, uint32_t clear_public) {
  if (!context) return CLSXERR_FAIL;
  const CallTrace trace(context->trace_target(), "clsxsec_ClearCtxCK", "clsxsec", __LINE__);
  if (clear_private) context->private_slot = {};
  if (clear_public) context->public_slot = {};
  // The empty work is there to reset the last error and step.
  return trace.exit(context->attempt([] {}), __LINE__);
}

uint64_t clsxsec_CKCheckDSigReady(clsxsecctx* context, uint32_t method, uint32_t operation,
                                  const clsxsecCK* key) {
  if (!context) return CLSXERR_SEC_BSAFE_ERROR;
  const CallTrace trace(context->trace_target(), "clsxsec_CKCheckDSigReady", "clsxsec", __LINE__);
  if (!key) return trace.exit(CLSXERR_FAIL, __LINE__);
  return trace.exit(can_serve(key->kind, method, operation), __LINE__);
}

uint64_t clsxsec_CheckCtxDSigReady(clsxsecctx* context, uint32_t method, uint32_t operation) {
  if (!context) return CLSXERR_SEC_BSAFE_ERROR;
  const CallTrace trace(context->trace_target(), "clsxsec_CheckCtxDSigReady", "clsxsec", __LINE__);
  uint64_t result = CLSXERR_FAIL;
  if (method != CLSXSEC_METHOD) {
    result = CLSXERR_UNIMPLEMENTED;
  } else if (operation == CLSXSEC_SIGN) {
    // The key decides and not the kind, since a failed load leaves a kind behind.
    result = context->private_slot.key ? CLSXERR_OK : CLSXERR_SEC_NO_PRIVATE_KEY;
  } else if (operation == CLSXSEC_VERIFY) {
    result = context->public_slot.key ? CLSXERR_OK : CLSXERR_SEC_NO_PUBLIC_KEY;
  }
  return trace.exit(result, __LINE__);
}

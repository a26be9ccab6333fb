#include <cstring>

#include "platform/text.h"
#include "xml/security_context.h"

using namespace qvx;

namespace {

constexpr bool is_private(uint32_t kind) {
  return kind == CLSXSEC_RSA_PRIVATE || kind == CLSXSEC_DSA_PRIVATE;
}
constexpr bool is_public(uint32_t kind) { return kind == CLSXSEC_RSA_PUBLIC || kind == CLSXSEC_DSA_PUBLIC; }

/// The smallest buffer that is accepted for a signature.
uint32_t smallest_buffer(const Key& key) { return key.is_rsa() ? 64 : 48; }

[[noreturn]] void refuse(SecurityError error, const char* step) {
  throw StepFailure(CLSXERR_SEC_BSAFE_ERROR, error, step);
}

/// Does the work and traces the step at which it failed, if any.
template <class Work>
uint64_t traced(const clsxsecctx& context, const char* function, const char* what, const uint32_t* status,
                const Work& work) {
  SecurityError error = SecurityError::none;
  const uint64_t result = result_of([&] {
    try {
      work();
    } catch (const StepFailure& failure) {
      error = failure.error;
      throw;
    }
  });
  const TraceTarget target = context.trace_target();
  if (result && target.level >= 1) {
    const std::string about_status = status ? format(" vstat=%u", *status) : "";
    clsxutil_Tprintf(target.cb, function, target.component, 1,
                     "[at clsxsec:%d] Result: (%u) %s. Failed to %s: drovaerr=%u%s", __LINE__,
                     unsigned(result), clsxutil_getErrStr(result), what, uint32_t(error),
                     about_status.c_str());
  }
  return result;
}

uint64_t sign(const clsxsecctx& context, const char* function, const std::optional<Key>& key,
              const void* data, uint32_t length, void* signature, uint32_t size, uint32_t* signature_length) {
  return traced(context, function, "sign", nullptr, [&] {
    if (!key) refuse(SecurityError::wrong_key, "B_SignInit");
    if (!data || !length || !signature || !signature_length || size < smallest_buffer(*key)) {
      refuse(SecurityError::bad_call, nullptr);
    }
    const std::string made =
        security_step("B_SignFinal", CLSXERR_SEC_BSAFE_ERROR, SecurityError::not_completed, [&] {
          return key->sign({static_cast<const char*>(data), length});
        });
    if (made.size() > size) refuse(SecurityError::not_completed, "B_SignFinal");
    std::memcpy(signature, made.data(), made.size());
    *signature_length = uint32_t(made.size());
  });
}

uint64_t verify(const clsxsecctx& context, const char* function, const std::optional<Key>& key,
                const void* data, uint32_t length, const void* signature, uint32_t signature_length,
                uint32_t& status) {
  status = CLSXSEC_UNDECIDED;
  return traced(context, function, "verify", &status, [&] {
    if (!key) refuse(SecurityError::wrong_key, "B_VerifyInit");
    if (!data || !length || (!signature && signature_length)) refuse(SecurityError::bad_call, nullptr);
    const Verdict verdict =
        security_step("B_VerifyFinal", CLSXERR_SEC_BSAFE_ERROR, SecurityError::not_completed, [&] {
          return key->verify({static_cast<const char*>(data), length},
                             {static_cast<const char*>(signature), signature_length});
        });
    status = verdict == Verdict::valid ? CLSXSEC_VALID : CLSXSEC_INVALID;
    if (verdict == Verdict::malformed) {
      throw StepFailure(CLSXERR_SEC_BSAFE_DATA, SecurityError::not_completed, "B_VerifyFinal");
    }
  });
}

/// The key of a record, for one call only.
uint64_t make_key(clsxsecctx& context, const clsxsecCK& record, std::optional<Key>& key) {
  return context.attempt([&] { key = key_of(record.kind, record.data, record.length); });
}

}  // namespace

uint64_t clsxsec_CKSign(clsxsecctx* context, const clsxsecCK* key, const void* data, uint32_t length,
                        void* signature, uint32_t size, uint32_t* signature_length) {
  constexpr char kFunction[] = "clsxsec_CKSign";
  if (!context) return CLSXERR_SEC_BSAFE_ERROR;
  if (!key || !is_private(key->kind)) return CLSXERR_SEC_NO_PRIVATE_KEY;
  const CallTrace trace(context->trace_target(), kFunction, "clsxsec", __LINE__);
  std::optional<Key> made;
  uint64_t result = make_key(*context, *key, made);
  if (!result) result = sign(*context, kFunction, made, data, length, signature, size, signature_length);
  return trace.exit(result, __LINE__);
}

uint64_t clsxsec_CtxCKSign(clsxsecctx* context, const void* data, uint32_t length, void* signature,
                           uint32_t size, uint32_t* signature_length) {
  constexpr char kFunction[] = "clsxsec_CtxCKSign";
  if (!context) return CLSXERR_SEC_BSAFE_ERROR;
  if (!is_private(context->private_slot.kind)) return CLSXERR_SEC_NO_PRIVATE_KEY;
  const CallTrace trace(context->trace_target(), kFunction, "clsxsec", __LINE__);
  return trace.exit(
      sign(*context, kFunction, context->private_slot.key, data, length, signature, size, signature_length),
      __LINE__);
}

uint64_t clsxsec_CKVerify(clsxsecctx* context, const clsxsecCK* key, const void* data, uint32_t length,
                          const void* signature, uint32_t signature_length, uint32_t* status) {
  constexpr char kFunction[] = "clsxsec_CKVerify";
  if (!context) return CLSXERR_SEC_BSAFE_ERROR;
  if (!key || !is_public(key->kind)) return CLSXERR_SEC_NO_PUBLIC_KEY;
  if (!status) return CLSXERR_NULL;
  const CallTrace trace(context->trace_target(), kFunction, "clsxsec", __LINE__);
  std::optional<Key> made;
  uint64_t result = make_key(*context, *key, made);
  if (!result) result = verify(*context, kFunction, made, data, length, signature, signature_length, *status);
  return trace.exit(result, __LINE__);
}

uint64_t clsxsec_CtxCKVerify(clsxsecctx* context, const void* data, uint32_t length, const void* signature,
                             uint32_t signature_length, uint32_t* status) {
  constexpr char kFunction[] = "clsxsec_CtxCKVerify";
  if (!context) return CLSXERR_SEC_BSAFE_ERROR;
  if (!is_public(context->public_slot.kind)) return CLSXERR_SEC_NO_PUBLIC_KEY;
  if (!status) return CLSXERR_NULL;
  const CallTrace trace(context->trace_target(), kFunction, "clsxsec", __LINE__);
  return trace.exit(verify(*context, kFunction, context->public_slot.key, data, length, signature,
                           signature_length, *status),
                    __LINE__);
}

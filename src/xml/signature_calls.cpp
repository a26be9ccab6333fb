/*
 * Offers the exported calls that make or check an XML signature, with the keys of a security
 * context or with a single key record. They go through `traced`, which turns failures into result
 * codes and writes the trace, to `process`, which makes sure of the key and runs
 * process_signature. A key record gets a security context of its own for the length of the call.
 * clsxdsig_Init makes the context that these calls need, and clsxdsig_Term deletes it.
 */
#include <memory>
#include <new>
#include <utility>

#include "diag/tracer.h"
#include "qvx/clsd_component.h"
#include "xml/call_trace.h"
#include "xml/context.h"
#include "xml/failure.h"
#include "xml/signature.h"

using namespace qvx;

// own_xml points back at its context, and `xml` may point at own_xml. A context must therefore
// stay where it was allocated: a copy would still refer to the first one.
struct clsxdsigctx {
  clscb callbacks;
  uint32_t flags;
  uint32_t level;
  clsdcid* component = nullptr;  ///< null while the diagnostic service isn't running
  qvx_xml own_xml = {};          ///< for callers who have none
  qvx_xml* xml = nullptr;

  TraceTarget trace_target() const { return {&callbacks, component, log_level_of(component, level)}; }
};

namespace {

// Only the lowest seven bits go on to clsxsec_Init: of 0x181, 0x01 is left.
constexpr uint32_t kFlagsForSecurity = 0x7f;

/// Writes what the parser says about a text inside a document.
void clsxdsig_xmlError(void* context, const char* message, uint32_t error) {
  // `context` must be the clsxdsigctx that clsxdsig_Init stores beside this function in own_xml.
  const auto& signatures = *static_cast<const clsxdsigctx*>(context);
  const bool is_warning = error == 125 || error == 126;
  clsxutil_Tprintf(&signatures.callbacks, "clsxdsig_xmlError", signatures.component, 0,
                   "XML-DSIG XML %s %s (%d): %s\n", is_warning ? "warning" : "error",
                   clsxutil_getXmlErrStr(error), int(error), message);
}

const char* name_of(uint32_t result) {
  return result == CLSXDSIG_VALID ? "valid" : result == CLSXDSIG_INVALID ? "invalid" : "undef";
}

/// An exported call: its name, how its traces call what it does, and the lines by which they are known.
struct Call {
  const char* function;
  const char* action;
  bool signs;
  // These are fixed numbers and not __LINE__, so moving code in this file doesn't change the
  // traces.
  int entry, result, exit;
};
constexpr Call kSign{"clsxdsig_Sign", "sign", true, 4151, 4157, 4158};
constexpr Call kVerify{"clsxdsig_Verify", "verify", false, 4171, 4177, 4181};
constexpr Call kKeySign{"clsxdsig_CKSign", "ck sign", true, 4193, 4199, 4200};
constexpr Call kKeyVerify{"clsxdsig_CKVerify", "ck verify", false, 4213, 4219, 4223};

constexpr uint32_t operation_of(const Call& call) { return call.signs ? CLSXSEC_SIGN : CLSXSEC_VERIFY; }

uint32_t process(const Call& call, const clsxdsigctx& context, clsxsecctx* security,
                 qvx_xml_node& signature) {
  // Checked before the document is touched, so that a missing key is reported with its own code
  // and a signature element isn't left half filled.
  must(clsxsec_CheckCtxDSigReady(security, CLSXSEC_METHOD, operation_of(call)));
  SignatureRun run{.signature = signature, .security = security, .signing = call.signs, .xml = context.xml};
  process_signature(run);
  return run.result;
}

/// The same with a security context that lives only as long.
uint32_t process(const Call& call, const clsxdsigctx& context, const clsxsecCK* key,
                 qvx_xml_node& signature) {
  clsxsecctx* made;
  must(clsxsec_Init(&context.callbacks, context.flags & kFlagsForSecurity, context.trace_target().level,
                    nullptr, &made));
  const auto end = [](clsxsecctx* security) { clsxsec_Term(&security); };
  // Takes over right after clsxsec_Init, so that clsxsec_Term runs also when one of the next steps
  // throws.
  const std::unique_ptr<clsxsecctx, decltype(end)> security(made, end);
  // Refuses a null key or an unsuited kind before anything is decoded. It doesn't replace the
  // check in the other `process`: a record of a fitting kind but without data passes here and in
  // clsxsec_SetCtxCK, and fails there for want of a key.
  must(clsxsec_CKCheckDSigReady(security.get(), CLSXSEC_METHOD, operation_of(call), key));
  must(clsxsec_SetCtxCK(security.get(), key));
  return process(call, context, security.get(), signature);
}

/// `Key` is a security context or a key record.
template <class Key>
uint64_t traced(const Call& call, const clsxdsigctx* context, Key* key, qvx_xml_node* signature,
                uint32_t* found) {
  // Set before the null checks, so that a refused call leaves no old result with the caller.
  if (found) *found = CLSXDSIG_UNDEFINED;
  if (!context || !signature) return CLSXERR_NULL;
  const TraceTarget target = context->trace_target();
  const CallTrace trace(target, call.function, "clsxdsig", call.entry);
  uint32_t status = CLSXDSIG_UNDEFINED;
  // If `process` throws, `status` stays undefined. A digest that differs isn't a failure in this
  // sense: it gives CLSXDSIG_INVALID without throwing, so callers of the verifying calls must look
  // at `found` as well as at the result code.
  const uint64_t result = result_of([&] { status = process(call, *context, key, *signature); });
  if (found) *found = status;
  if (target.level >= 3) {
    // For signing, the last three texts are empty and the line ends with the pointer; for
    // verifying they add, for example, ": invalid."
    clsxutil_Tprintf(target.cb, call.function, target.component, 3,
                     "[at clsxdsig:%d] Result: (%u) %s. XML-DSIG %s %p%s%s%s", call.result, unsigned(result),
                     clsxutil_getErrStr(result), call.action, static_cast<const void*>(signature),
                     call.signs ? "" : ": ", call.signs ? "" : name_of(found ? *found : 0),
                     call.signs ? "" : ".");
  }
  return trace.exit(result, call.exit);
}

}  // namespace

// `cb` and `context` must not be null. The callbacks are copied, but `xml` is kept as a pointer,
// so a caller's own must outlive the context.
uint64_t clsxdsig_Init(const clscb* cb, uint32_t flags, uint32_t level, uint32_t, qvx_xml* xml, void*,
                       clsxdsigctx** context) {
  *context = new (std::nothrow) clsxdsigctx{.callbacks = *cb, .flags = flags, .level = level};
  if (!*context) return CLSXERR_MEMORY;
  (*context)->component = clsdcompreg("ClsX XML-DSIG Digital Signature", "CLSXSIG", 1024, level, level, 0);
  (*context)->own_xml = {clsxdsig_xmlError, *context};
  (*context)->xml = xml ? xml : &(*context)->own_xml;
  return CLSXERR_OK;
}

uint64_t clsxdsig_Term(clsxdsigctx** context) {
  // A caller's qvx_xml isn't freed, since the context only borrowed it.
  if (context) delete std::exchange(*context, nullptr);
  return CLSXERR_OK;
}

uint64_t clsxdsig_SetLevels(clsxdsigctx* context, uint32_t level, uint32_t) {
  if (!context) return CLSXERR_OK;
  if (context->component) clsdset_loglvl(context->component, level);
  // Stored even without a component, as trace_target hands both to log_level_of.
  context->level = level;
  return CLSXERR_OK;
}

const char* clsxdsig_Version() { return "CLSXDSIG 1.0"; }

uint64_t clsxdsig_Sign(clsxdsigctx* context, clsxsecctx* security, qvx_xml_node* signature) {
  // Signing has no outcome beside its result code, so there is no place to pass for one.
  return traced(kSign, context, security, signature, nullptr);
}

uint64_t clsxdsig_Verify(clsxdsigctx* context, clsxsecctx* security, qvx_xml_node* signature,
                         uint32_t* result) {
  return traced(kVerify, context, security, signature, result);
}

uint64_t clsxdsig_CKSign(clsxdsigctx* context, const clsxsecCK* key, qvx_xml_node* signature) {
  // The type of `key` makes `traced` pick the `process` that builds a security context for this
  // call.
  return traced(kKeySign, context, key, signature, nullptr);
}

uint64_t clsxdsig_CKVerify(clsxdsigctx* context, const clsxsecCK* key, qvx_xml_node* signature,
                           uint32_t* result) {
  return traced(kKeyVerify, context, key, signature, result);
}

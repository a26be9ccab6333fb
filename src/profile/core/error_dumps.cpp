/*
 * Writes errors of the libraries below into a context's trace, one line for each fact: which call
 * failed, its code, and the message where there is one. The functions in the namespace serve code
 * that already has a Context; the exported ones look it up by its handle, and those for discovery,
 * the registry and statuses pass on to the former. None of them changes the error or returns a
 * result.
 */
#include "platform/registry/registry.h"
#include "profile/core/calls.h"
#include "profile/core/registry_client.h"
#include "profile/core/tools.h"
#include "qvx/clskiveo_tools.h"
#include "xml/security_error_text.h"

namespace qvx::profile {

// Without a discovery context the code is still traced, but there is no message to add; an empty
// message is left out as well.
void trace_discovery_error(const Context& context, rd_cx* discovery, const char* call, uint32_t code) {
  const char* const text = discovery ? rd_cxGetErrStr(discovery) : nullptr;
  if (call) {
    KIVEO_TRACE(context, 0, "RD api %s failed", call);
  } else {
    KIVEO_TRACE(context, 0, "RD error");
  }
  KIVEO_TRACE(context, 0, "RD error code : %s (%d)", rdret_ToString(code), int(code));
  if (text && *text) KIVEO_TRACE(context, 0, "Error message in RD context: %s", text);
}

void trace_status(const Context& context, const char* call, uint32_t status, uint32_t level) {
  if (call) {
    KIVEO_TRACE(context, level, "Kiveo api %s failed", call);
  } else {
    KIVEO_TRACE(context, level, "Kiveo error occurred");
  }
  KIVEO_TRACE(context, level, "Kiveo error code : %d (%s)", int(status), clskiveo_getErrStr(status));
}

// The label names the store: PEGRA for a cluster store, NIVET for a local one, a question mark for
// another kind, and both names when `store` is null. The boot level needs a store, and the code
// and message need `error`, so each is left out without it.
void trace_registry_error(const Context& context, const KeyStore* store, const KeyStoreError* error,
                          const char* call, const char* key) {
  const char* const label = !store                                ? "PEGRA/NIVET"
                            : store->kind() == StoreKind::cluster ? "PEGRA"
                            : store->kind() == StoreKind::local   ? "NIVET"
                                                                  : "PEGRA?";
  if (!call) {
    KIVEO_TRACE(context, 0, "%s failed", label);
  } else if (key) {
    KIVEO_TRACE(context, 0, "%s api %s failed for key %s", label, call, key);
  } else {
    KIVEO_TRACE(context, 0, "%s api %s failed", label, call);
  }
  if (store) KIVEO_TRACE(context, 0, "%s current boot level : %x", label, store->boot_level());
  if (!error) return;
  KIVEO_TRACE(context, 0, "%s error code    : %d", label, int(error->code()));
  KIVEO_TRACE(context, 0, "%s error message : %s", label, error->what());
}

}  // namespace qvx::profile

using namespace qvx;
using namespace qvx::profile;

void clskiveou_dumpdrovaerr(clskiveocx* handle, const void* security, const char* call, int32_t code) {
  const auto context = look_up<Context>(handle);
  if (call) {
    KIVEO_TRACE(*context, 0, "DROVA security api %s failed", call);
  } else {
    KIVEO_TRACE(*context, 0, "DROVA security failed");
  }
  KIVEO_TRACE(*context, 0, "DROVA error code : %d", int(code));
  // `security` only decides whether a message is wanted; the text itself is found by the code
  // alone.
  const char* const text = security ? security_error_text(uint32_t(code)) : "";
  if (*text) KIVEO_TRACE(*context, 0, "DROVA error message : %s", text);
}

void clskiveou_dumpxmlerr(clskiveocx* handle, qvx_xml*, const char* call, int32_t code) {
  const auto context = look_up<Context>(handle);
  if (call) {
    KIVEO_TRACE(*context, 0, "PRESK api %s failed", call);
  } else {
    KIVEO_TRACE(*context, 0, "PRESK error");
  }
  KIVEO_TRACE(*context, 0, "PRESK error code : %d", int(code));
}

// A null registry leads to a null store, so the trace then has the double label and no boot level.
// There is no error object here, hence no code or message.
void clskiveou_dumppegraerr(clskiveocx* context, qvx_registry* registry, const char* call, const char* key) {
  const auto store = registry ? open_registry(registry) : nullptr;
  trace_registry_error(*look_up<Context>(context), store.get(), nullptr, call, key);
}

void clskiveou_dumprderr(clskiveocx* context, rd_cx* discovery, const char* call, uint32_t code) {
  trace_discovery_error(*look_up<Context>(context), discovery, call, code);
}

// The sign survives the conversion: a status of -1 is passed on unsigned and printed as -1 again.
void clskiveou_dumperrtl(clskiveocx* context, const char* call, int32_t status, uint32_t level) {
  trace_status(*look_up<Context>(context), call, uint32_t(status), level);
}

void clskiveou_dumperr(clskiveocx* context, const char* call, int32_t status) {
  clskiveou_dumperrtl(context, call, status, 3);
}

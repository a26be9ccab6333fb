#include <cstring>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "qvx/clsd_component.h"
#include "qvx/skgxn.h"

using namespace qvx;
using namespace qvx::css;

static_assert(sizeof(clsssfunctions) == 200 && sizeof(clsssinitrec) == 64 && sizeof(slosError) == 216);

namespace {

using Contexts = HandleTable<clsssctx, Context>;

bool needs_daemon(uint32_t flags) {
  if (flags & CLSSS_VENDOR_ONLY) return false;
  return !(flags & CLSSS_MAY_CONNECT) || flags & (CLSSS_CONNECT | CLSSS_CONNECT_ONLY);
}

void use_vendor(slosError* error, Context& context, uint32_t flags) {
  const bool is_needed = flags & CLSSS_VENDOR_ONLY;
  if (!is_needed && !(flags & CLSSS_VENDOR && needs_daemon(flags))) return;
  if (Vendor::is_there()) {
    context.global->use_vendor(error, context.functions, context.record.functions_context);
  } else if (is_needed) {
    throw Failure(CLSSRET_VENDOR);
  }
}

void connect(Context& context, uint32_t flags) {
  const uint32_t code = code_of([&] { context.connect(); });
  if (needs_daemon(flags) || code == CLSSRET_NOMEM)
    return must(code);  // the daemon may be there all the same
  if (code == CLSSRET_SUCCESS) return;
  CSS_TRACE(0,
            "clsssinit: clsssInitNative returned unsuccesfully, but client did not specify native css "
            "connection, rc(%d)",
            int(code));
}

}  // namespace

uint32_t clsssinit(slosError* error, clsssctx** context, const uint16_t*, const clsssinitrec* record,
                   uint32_t flags) {
  if (!context) return CLSSRET_BADARG;
  *context = nullptr;
  if (!record || !record->allocate || !record->release) return CLSSRET_BADARG;
  if (flags & CLSSS_CONNECT_ONLY && flags & CLSSS_VENDOR_ONLY) {
    if (record->functions && record->functions->print) {
      record->functions->print(
          record->functions_context,
          "clsssinit: Serialization services not supported for skgxn only implementation\n");
    }
    return CLSSRET_BADARG;
  }
  slosError unwanted{};
  if (!error) error = &unwanted;
  return code_of([&] {
    const auto made = std::make_shared<Context>(*record, flags);
    use_vendor(error, *made, flags);
    connect(*made, flags);
    *context = hand_out(made);
  });
}

uint32_t clsssterm(slosError*, clsssctx* context) {
  if (!context) return CLSSRET_SUCCESS;
  const auto ending = Contexts::only().remove(context);
  if (!ending) return CLSSRET_BADARG;
  CSS_TRACE(3, "clsssterm: terminating context (%p)", static_cast<void*>(context));
  return ending->end();
}

uint32_t clssstrace(slosError* error, clsssctx* context, uint16_t level, int32_t vendor_level) {
  slosError unwanted{};
  if (!error) error = &unwanted;
  return code_of([&] {
    const auto found = look_up<Context>(context, CLSSRET_FAILURE);
    if (clsdcid* const component = trace_component) clsdset_loglvl(component, level);
    CSS_TRACE(0, "clssstrace: trace level set to %d\n", level);
    Vendor* const vendor = found->global->vendor();
    const uint32_t their_level = uint32_t(vendor_level) >> 16;
    if (their_level == 0 || !vendor) return;
    const std::lock_guard lock(vendor->mutex);
    if (skgxntrace(error, vendor->context(), their_level, nullptr) != 1) throw Failure(CLSSRET_VENDOR);
  });
}

uint32_t clssstracezelk(clsssctx* context, uint16_t level) {
  const uint32_t code = on<Context>(context, [&](Context& found) { found.global->trace_connection(level); });
  return code == CLSSRET_SUCCESS ? code : uint32_t(CLSSRET_FAILURE);
}

uint32_t clsssServerRPC(clsssctx* context, clsssconn* connection, const void* request, uint16_t reply_type,
                        void** reply, uint32_t* length, uint32_t limit) {
  return on<Context>(context, [&](Context& found) {
    uint32_t size = 0;
    if (!request || !reply || !length) throw Failure(CLSSRET_BADARG);
    std::memcpy(&size, request, sizeof size);
    if (connection || size < Request::kHeaderSize) throw Failure(CLSSRET_BADARG);
    const Reply answer = found.global->daemon().call({static_cast<const char*>(request), size}, reply_type,
                                                     deadline_after(limit));
    const std::string_view bytes = answer.all();
    if (*length == 0) {
      *reply = found.copy(bytes);
    } else if (*length < bytes.size()) {
      CSS_FAIL(CLSSRET_FAILURE, "clsssRecvMsg: (%p) failed msg type %d size %d\n",
               static_cast<void*>(context), reply_type, int(bytes.size()));
    } else {
      std::memcpy(*reply, bytes.data(), bytes.size());
    }
    *length = uint32_t(bytes.size());
  });
}

void clsssFreeBuffer(clsssctx* context, void* buffer) {
  on<Context>(context, [&](Context& found) { found.release(buffer); });
}

#include "css/core/context.h"
#include "css/daemon/ask.h"
#include "css/daemon/calls.h"
#include "qvx/clsss_maintenance.h"

using namespace qvx;
using namespace qvx::css;

namespace {

constexpr uint32_t kShutDown = 3, kDebug = 2;  // operations without flags
constexpr uint32_t kAnswered = 6;              // the only one with a reply

/// How the daemon knows an operation.
struct Operation {
  uint32_t group, bits;
};
constexpr Operation kOperations[] = {{0, 0},   {3, 0x2},  {3, 0x4},  {1, 0}, {1, 0x8},
                                     {1, 0x1}, {4, 0x10}, {3, 0x20}, {5, 0}, {5, 0x40}};

/// Sends a request that gets no reply. `function` stands in traces.
void send(const Context& context, Request request, const char* function) {
  const uint16_t type = request.type();
  CSS_TRACE(3, "%s: sending message type %d size %d con %p", function, int(type), int(request.size()),
            static_cast<const void*>(context.global.get()));
  const uint32_t code = code_of([&] { context.global->daemon().send(std::move(request)); });
  if (code != CLSSRET_SUCCESS) {
    CSS_FAIL(CLSSRET_COMM, "%s: send failed with err %d, msg type %d\n", function, int(code), int(type));
  }
}

}  // namespace

uint32_t clsssMaintOperation(clsssctx* handle, uint32_t operation, uint32_t) {
  static constexpr Outcome kOutcomes[] = {{kDone, CLSSRET_SUCCESS}, {kOtherStatus, CLSSRET_FAILURE}};
  static constexpr Question kMaintenance{kMaintain, "clsssMaintOperation: unexpected failure %d in RPC\n",
                                         kOutcomes};

  return code_of([&] {
    const auto context = look_up<Context>(handle, CLSSRET_FAILURE);
    const bool is_known = operation != 0 && operation < std::size(kOperations);
    if (!is_known)
      CSS_TRACE(0, "clsssMaintOperation: requested operation %d is not recognized", int(operation));
    const auto& [group, bits] = kOperations[is_known ? operation : 0];
    Request request(kMaintenance.type);
    request.u32(group).u32(bits);
    if (operation != kAnswered) return send(*context, std::move(request), "clsssMaintOperation");
    ask(context->global->daemon(), kMaintenance, std::move(request));
  });
}

uint32_t clssshutdown(clsssctx* context, uint32_t flags) {
  return clsssMaintOperation(context, flags & 0x1 ? 5 : flags & 0x2 ? 4 : kShutDown, 0);
}

uint32_t clsssdebug(clsssctx* context, uint32_t flags) {
  return clsssMaintOperation(context, flags & 0x1 ? 1 : flags & 0x4 ? 7 : kDebug, 0);
}

uint32_t clsssfaultinject(clsssctx* handle, const clsssfault* fault) {
  constexpr uint32_t kHere = 3, kLoseConnection = 1;
  return code_of([&] {
    const auto context = look_up<Context>(handle, CLSSRET_FAILURE);
    if (!fault) throw Failure(CLSSRET_BADARG);
    if (fault->kind == kHere) {
      if (fault->detail != kLoseConnection) return;
      CSS_TRACE(2, "clsssfaultinject: zelkDestroy %p", static_cast<void*>(context->global.get()));
      return context->global->cut_connections();
    }
    Request request(kInjectFault);
    request.u32(fault->kind).u32(fault->detail);
    request.bytes({reinterpret_cast<const char*>(fault->data), sizeof fault->data});
    send(*context, std::move(request), "clsssfaultinject");
  });
}

uint32_t clsssinvalidate(clsssctx* handle, const uint8_t* nodes, uint32_t flags) {
  static constexpr Outcome kOutcomes[] = {
      {kDone, CLSSRET_SUCCESS, 2, "clsssinvalidate: success\n"},
      {kNodeActive, CLSSRET_BUSY, 1, "clsssinvalidate: failed. target node is active\n"},
      {kNoRight, CLSSRET_NOACCESS, 1, "clsssinvalidate: permission denied. Not superuser\n"},
      {kInternalError, CLSSRET_FAILURE, 1, "clsssinvalidate: internal server error.\n"},
      {kNoMemory, CLSSRET_NOMEM, 1, "clsssinvalidate: server out of memory.\n"},
      {kOtherStatus, CLSSRET_FAILURE, 1, "clsssinvalidate: unexpected code %d from server\n",
       Tell::status_first}};
  static constexpr Question kInvalidate{kInvalidateNodes, "clsssinvalidate: unexpected failure %d in RPC\n",
                                        kOutcomes};

  return on<Context>(handle, [&](const Context& context) {
    constexpr uint32_t kBoth = CLSSS_ADD_NODES | CLSSS_DELETE_NODES;
    if ((flags & kBoth) == kBoth) {
      CSS_TRACE(1, "clsssinvalidate: invalid flags argument %d. ADD/DEL are mutually exclusive\n",
                int(flags));
      throw Failure(CLSSRET_BADARG);
    }
    if (!(flags & CLSSS_INVALIDATE)) return;
    if (!context.global->is_connected()) {
      CSS_TRACE(1, "clsssinvalidate: cannot do server invalidation without connection to the daemon. %p\n",
                static_cast<void*>(handle));
      throw Failure(CLSSRET_BADARG);
    }
    if (!nodes) throw Failure(CLSSRET_BADARG);
    Request request(kInvalidate.type);
    request.u32(flags & kBoth).u32(Global::kNodeLimit);
    request.bytes({reinterpret_cast<const char*>(nodes), Global::kNodeLimit / 8});
    ask(context.global->daemon(), kInvalidate, std::move(request));
  });
}

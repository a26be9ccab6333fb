#include <unistd.h>

#include "css/core/context.h"
#include "css/core/registry_values.h"
#include "css/daemon/calls.h"
#include "css/daemon/daemon_attribute.h"
#include "css/nodes/node_lookup.h"
#include "platform/registry/registry.h"
#include "platform/text.h"
#include "platform/trust.h"
#include "qvx/clssns.h"
#include "qvx/clsu.h"

// What is asked about the node itself.

using namespace qvx;
using namespace qvx::css;

namespace {

/// The connection to the daemon, which is made when there is none yet.
Connection& connected(const Context& context, const char* function) {
  const uint32_t code = code_of([&] {
    if (!context.global->is_connected()) context.connect();
  });
  if (code != CLSSRET_SUCCESS) {
    CSS_FAIL(CLSSRET_FAILURE, "%s: Unable to connect to server, rc %d", function, int(code));
  }
  return context.global->daemon();
}

void must_write(const KeyStore& registry, const char* key, const KeyValue& value) {
  if (!write_key(registry, key, value, "clssns_setkey")) throw Failure(CLSSRET_FAILURE);
}

/// The caller's registry.
std::shared_ptr<const KeyStore> store_of(const qvx_registry* registry) {
  auto store = open_registry(registry);
  if (!store) throw Failure(CLSSRET_BADARG);
  return store;
}

}  // namespace

uint32_t clssnsqlnum(slosError*, clsssctx* handle, uint32_t* node) {
  return on<Context>(handle, [&](const Context& context) {
    if (!node) throw Failure(CLSSRET_BADARG);
    *node = number_of_this_node(*context.global);
  });
}

uint32_t clssnsLocalNodeID(clsssctx* handle, uint32_t* id, uint32_t flags) {
  return on<Context>(handle, [&](const Context& context) {
    if (flags != 0) CSS_FAIL(CLSSRET_BADARG, "clssnsLocalNodeID: no flags supported, flags 0x%x", flags);
    if (!id) throw Failure(CLSSRET_BADARG);
    *id = ask_for(connected(context, "clssnsLocalNodeID"), Attribute::node_id, "clssnsLocalNodeID")
              .u32(kAttributeAt);
  });
}

uint32_t clssnskgzfdone(clsssctx* handle) {
  return on<Context>(handle, [&](const Context& context) {
    ask_for(connected(context, "clssnskgzfdone"), Attribute::fencing_done, "clssnskgzfdone");
  });
}

uint32_t clssnsquerymode(clsssctx* handle, uint32_t* mode) {
  return on<Context>(handle, [&](const Context& context) {
    CSS_TRACE(3, "clssnsquerymode: enter");
    if (!mode) throw Failure(CLSSRET_BADARG);
    const Global& global = *context.global;
    if (!global.is_connected()) CSS_FAIL(CLSSRET_FAILURE, "clssnsquerymode: not connected to CSSD");
    if (global.node_mode == 0) CSS_FAIL(CLSSRET_FAILURE, "clssnsquerymode: node mode init value %d", 0);
    *mode = global.node_mode;
  });
}

uint32_t clssnsqueryfatal(clsssctx* handle, uint32_t* is_fatal) {
  return on<Context>(handle, [&](const Context& context) {
    if (!is_fatal) throw Failure(CLSSRET_BADARG);
    const Global& global = *context.global;
    if (!global.is_connected()) CSS_FAIL(CLSSRET_FAILURE, "clssnsqueryfatal: not connected to CSSD");
    *is_fatal = global.fatal;
    CSS_TRACE(0, "clssnsqueryfatal: css is fatal = %d", int(*is_fatal));
  });
}

uint32_t clssnssethostkeys(clsssctx* handle, qvx_registry* registry) {
  return on<Context>(handle, [&](const Context& context) {
    const auto store = store_of(registry);
    if (!is_administrator(::getuid())) {
      CSS_FAIL(CLSSRET_FAILURE, "clssnssethostkeys: Must be invoked as an HA privileged user\n");
    }
    char host[1024];
    const uint32_t node = context.global->node;
    if (node == Global::kUnknownNode || !clsuhost(host, sizeof host, nullptr)) throw Failure(CLSSRET_FAILURE);
    must_write(*store, format("SYSTEM.css.node_numbers.node%d.hostname", int(node)).c_str(),
               KeyValue::text(host));
    must_write(*store, format("SYSTEM.css.hostnames.%s.nodenum", host).c_str(), KeyValue::number(node));
  });
}

uint32_t clssns_setkey(clsssctx* handle, qvx_registry* registry, const char* key, uint32_t type,
                       const void* value, uint32_t size) {
  return on<Context>(handle, [&](const Context&) {
    const auto store = store_of(registry);
    if (!key || (!value && size > 0)) throw Failure(CLSSRET_BADARG);
    must_write(*store, key, {KeyType(type), std::string(static_cast<const char*>(value), size)});
  });
}

#include <cstring>

#include "css/core/context.h"
#include "css/daemon/calls.h"
#include "css/nodes/node_lookup.h"
#include "platform/text.h"
#include "qvx/clssns.h"
#include "qvx/clsu.h"

using namespace qvx;
using namespace qvx::css;

namespace {

constexpr size_t kNameLimit = 256;

/// Copies a name, with a zero byte behind it where there is room. Says whether it fits.
bool copy_name(std::string_view name, char* buffer, uint32_t size, uint32_t* length) {
  *length = uint32_t(name.size());
  if (!buffer || size < name.size()) return false;
  std::memcpy(buffer, name.data(), name.size());
  if (name.size() < size) buffer[name.size()] = '\0';
  return true;
}

void give(std::string_view name, char* buffer, uint32_t size, uint32_t* length) {
  if (!length) throw Failure(CLSSRET_BADARG);
  if (copy_name(name, buffer, size, length)) return;
  CSS_TRACE(0, "clssnsNameRequest: buffer too small - bufsize(%d) < datasize(%d)\n", int(size),
            int(name.size()));
  throw Failure(CLSSRET_TOOSMALL);
}

std::string name_from_daemon(const Context& context, NameKind kind, uint32_t node, uint32_t size,
                             uint32_t flags = 0) {
  CSS_TRACE(3, "clssnsNameRequest: index(%d) type(%d) flag(0x%0x), bufsz(%d)\n", int(node), int(kind), flags,
            int(size));
  return clssnsNameRequest(context.global->daemon(), kind, node, flags);
}

std::string name_of(const Context& context, NameKind kind, uint32_t node, uint32_t size) {
  return context.global->is_connected() ? name_from_daemon(context, kind, node, size)
                                        : name_of_node(*context.global, kind, node);
}

uint32_t name_by_number(clsssctx* handle, NameKind kind, uint32_t node, char* buffer, uint32_t size,
                        uint32_t* length) {
  return on<Context>(handle, [&](const Context& context) {
    give(name_of(context, kind, node, size), buffer, size, length);
  });
}

uint32_t number_by_name(clsssctx* handle, NameKind kind, const char* name, uint32_t* node) {
  return on<Context>(handle, [&](const Context& context) {
    if (!name || !node) throw Failure(CLSSRET_BADARG);
    *node = number_of_node(*context.global, kind, name);
  });
}

/// From one name of a node to another.
uint32_t name_by_name(clsssctx* handle, NameKind from, const char* name, NameKind to, char* buffer,
                      uint32_t* length) {
  return on<Context>(handle, [&](const Context& context) {
    if (!name || !length) throw Failure(CLSSRET_BADARG);
    const uint32_t size = *length;
    const uint32_t node = number_of_node(*context.global, from, name);
    give(name_of(context, to, node, size), buffer, size, length);
  });
}

void check_node_name(const char* name) {
  if (!name) CSS_FAIL(CLSSRET_BADARG, "clssnsqanum: supplied query name is NULL");
  const size_t length = std::strlen(name);
  if (length < kNameLimit) return;
  CSS_FAIL(CLSSRET_BADARG,
           "clssnsqanum: supplied query name length(%u) is longer than maximum supported name length(%u)",
           unsigned(length), unsigned(kNameLimit));
}

}  // namespace

uint32_t clssnsNameRequest(clsssctx* handle, uint32_t node, uint16_t kind, uint32_t flags, char* buffer,
                           uint32_t size, uint32_t* length) {
  return on<Context>(handle, [&](const Context& context) {
    give(name_from_daemon(context, NameKind(kind), node, size, flags), buffer, size, length);
  });
}

uint32_t clssnsqname(slosError*, clsssctx* context, uint32_t node, char* buffer, uint32_t size,
                     uint32_t* length) {
  return name_by_number(context, NameKind::node, node, buffer, size, length);
}

uint32_t clssnshostbynodenum(clsssctx* context, uint32_t node, char* buffer, uint32_t* length) {
  return name_by_number(context, NameKind::host, node, buffer, length ? *length : 0, length);
}

uint32_t clssnsprivatebynum(clsssctx* context, uint32_t node, char* buffer, uint32_t* length) {
  return name_by_number(context, NameKind::interconnect, node, buffer, length ? *length : 0, length);
}

uint32_t clssnsnodenumbyhost(clsssctx* context, const char* host, uint32_t* node) {
  return number_by_name(context, NameKind::host, host, node);
}

uint32_t clssnsqanum(slosError*, clsssctx* handle, const char* node_name, uint32_t* node) {
  return on<Context>(handle, [&](const Context&) {
    check_node_name(node_name);
    return number_by_name(handle, NameKind::node, node_name, node);
  });
}

uint32_t clssnsnumbyprivate(clsssctx* context, const char* interconnect, uint32_t* node, void*) {
  if (!node) CSS_TRACE(2, "clssnsnumbyprivate: bad nodenum param\n");
  return number_by_name(context, NameKind::interconnect, interconnect, node);
}

uint32_t clssnsnodenamebyhost(clsssctx* context, const char* host, char* buffer, uint32_t* length) {
  return name_by_name(context, NameKind::host, host, NameKind::node, buffer, length);
}

uint32_t clssnshostbynodename(clsssctx* handle, const char* node_name, char* buffer, uint32_t* length) {
  return on<Context>(handle, [&](const Context&) {
    check_node_name(node_name);
    return name_by_name(handle, NameKind::node, node_name, NameKind::host, buffer, length);
  });
}

uint32_t clssnsqclname(slosError*, clsssctx* handle, char* buffer, uint32_t* length) {
  return on<Context>(handle, [&](const Context& context) {
    if (!length || (!buffer && *length > 0)) throw Failure(CLSSRET_BADARG);
    const uint32_t size = std::exchange(*length, 0);
    if (size > 0) *buffer = '\0';
    const Global& global = *context.global;
    if (!global.is_connected()) return;
    try {
      const std::string& known = global.cluster_name;
      if (known.empty()) {
        give(name_from_daemon(context, NameKind::cluster, 0, size), buffer, size, length);
      } else if (!copy_name(known, buffer, size, length)) {
        throw Failure(CLSSRET_TOOSMALL);
      }
    } catch (const Failure& failure) {
      CSS_TRACE(failure.code == CLSSRET_TOOSMALL ? 3 : 0, "clssnsqclname: request failed, rc(%d)\n",
                int(failure.code));
      throw;
    }
  });
}

uint32_t clssnslocalhostname(char* buffer, uint32_t* length) {
  if (!buffer || !length) return CLSSRET_BADARG;
  size_t written = 0;
  if (!clsuhost(buffer, *length, &written)) return CLSSRET_FAILURE;
  *length = uint32_t(written);
  return CLSSRET_SUCCESS;
}

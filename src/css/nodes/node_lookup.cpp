#include "css/nodes/node_lookup.h"

#include "css/core/registry_values.h"
#include "css/daemon/ask.h"
#include "css/daemon/daemon_attribute.h"
#include "platform/text.h"

namespace qvx::css {
namespace {

/// The names of keys say which kind of name they hold or are made of.
struct Keys {
  const char* by_name;
  const char* by_number;
};

Keys keys_of(NameKind kind) {
  switch (kind) {
    case NameKind::host:
      return {"hostnames", "hostname"};
    case NameKind::interconnect:
      return {"privatenames", "privatename"};
    case NameKind::node:
      return {"node_names", "nodename"};
    default:
      throw Failure(CLSSRET_BADARG);
  }
}

uint32_t clssnsNumberRequest(Connection& connection, NameKind kind, const std::string& name) {
  static constexpr Outcome kOutcomes[] = {
      {kNotFound, CLSSRET_NOTFOUND, 3, "clssnsNumberRequest: nametype %d name %s\n"},
      {kNegativeStatus, CLSSRET_COMM, 0, "clssnsNumberRequest: bad response message status (%d)\n",
       Tell::status_first},
      {kOtherStatus, CLSSRET_SUCCESS}};
  static constexpr Question kNumber{kFindNumber, "clssnsNumberRequest: RPC failure, rc %d\n", kOutcomes};

  CSS_TRACE(3, "clssnsNumberRequest: nametype %d, name %s\n", int(kind), name.c_str());
  Request request(kNumber.type);
  request.at(64).u16(uint16_t(kind)).at(72).u16(80).size(name.size() + 1).u16(80).at(80).text(name);
  const uint32_t number =
      ask(connection, kNumber, std::move(request), {uint16_t(kind), name.c_str()}).u32(60);
  CSS_TRACE(3, "clssnsNumberRequest: retrieved number %d for nametype %d name %s\n", int(number), int(kind),
            name.c_str());
  return number;
}

}  // namespace

uint32_t number_of_node(Global& global, NameKind kind, std::string_view name) {
  if (global.is_connected()) return clssnsNumberRequest(global.daemon(), kind, lower(name));
  const std::string looked_up = kind == NameKind::host ? std::string(name) : lower(name);
  const std::string key = format("SYSTEM.css.%s.%s.nodenum", keys_of(kind).by_name, looked_up.c_str());
  if (const auto number = clsssReadPEGRA(global.registry, key.c_str()).as_number()) return *number;
  throw Failure(CLSSRET_REGISTRY);
}

std::string name_of_node(Global& global, NameKind kind, uint32_t node) {
  if (global.is_connected()) {
    const std::string name = clssnsNameRequest(global.daemon(), kind, node);
    return name.substr(0, name.find('\0'));
  }
  const std::string key = format("SYSTEM.css.node_numbers.node%u.%s", node, keys_of(kind).by_number);
  return clsssReadPEGRA(global.registry, key.c_str()).data;
}

uint32_t number_of_this_node(Global& global) {
  if (global.node == Global::kUnknownNode) {
    if (!global.is_connected()) throw Failure(CLSSRET_FAILURE);
    global.node = ask_for(global.daemon(), Attribute::node, "clssnsqlnum").u32(kAttributeAt);
  }
  return global.node;
}

}  // namespace qvx::css

/*
 * Offers last-resort operations and the handlers of the common attributes as module rows, which
 * `base_rows` gives out. Three rows share one table of operations and differ in the type of object
 * and in the attributes. Steps such as create, init and disconnect end here silently, while those
 * that need a real module are refused. Each attribute handler serves both directions: `is_set`
 * tells whether the caller brings a value or wants one.
 */
#include <algorithm>

#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/process.h"
#include "zelk/core/trace.h"
#include "zelk/engine/endpoint.h"
#include "zelk/modules/rows.h"

// The bottom of every stack: it refuses what no module above has taken, knows how names are written, and has
// the attributes that every context and every endpoint has.

namespace qvx::zelk {
namespace {

// Counts the zero at the end: a name of 1023 characters can be split, one of 1024 is refused.
constexpr size_t kMostName = 1024;

// For steps that need nothing done at the bottom, so arriving here is no failure. One template
// serves operations with different parameters.
template <class... Arguments>
void end_here(Work&, Module&, Arguments...) {}

void zelkmodBaseBind(Work& work, Module&, Address&, uint32_t) {
  refuse(work, zelkretFail, "failed to find module for bind");
}
void zelkmodBaseListen(Work& work, Module&, uint32_t) { refuse(work, zelkretFail, "failed to listen"); }
void zelkmodBaseResolve(Work& work, Module&, const char* name, uint32_t flags) {
  refuse(work, zelkretFail, "failed to resolve name '%s', flags 0x%x", shown(name), flags);
}
void zelkmodBaseConnect(Work& work, Module&, Request&) { refuse(work, zelkretFail, "failed to connect"); }
void zelkmodBaseAccept(Work& work, Module&, Request&) { refuse(work, zelkretFail, "failed to accept"); }
void zelkmodBaseSend(Work& work, Module&, Request&) { refuse(work, zelkretFail, "failed to send"); }
void zelkmodBaseRecv(Work& work, Module&, Request&) { refuse(work, zelkretFail, "failed to recv"); }
// Its text names the request, since a completion that comes down this far was taken by no module
// above.
void zelkmodBaseCompleteRequest(Work& work, Module&, Request& request) {
  refuse(work, zelkretFail, "base module cannot complete request req %s", request_text(request).c_str());
}

void zelkmodBaseMemAlloc(Work& work, Module&, uint64_t&, void*&, uint64_t) {
  refuse(work, zelkretFail, "failed to alloc");
}
void zelkmodBaseMemFree(Work& work, Module&, uint64_t) { refuse(work, zelkretFail, "failed to free"); }
void zelkmodBaseMidToPtr(Work& work, Module&, uint64_t, void*&) {
  refuse(work, zelkretFail, "failed to translate memory id to ptr");
}
void zelkmodBasePtrToMid(Work& work, Module&, const void*, uint64_t&) {
  refuse(work, zelkretFail, "failed to translate memory id to ptr");
}

/// "HOST:PORT": the last colon counts, unless it is one of an address in brackets.
void zelkmodBaseSplitName(Work& work, Module&, const char* rest, const char*, NameParts& parts) {
  // Emptied first, so a null name leaves no host and no port from an earlier use.
  parts = {};
  if (!rest) return;
  const std::string_view text = rest;
  if (text.size() + 1 > kMostName) {
    refuse(work, zelkretMoreData, "not enough space to split name '%s', szlen %u, buflen %u", rest,
           uint32_t(text.size() + 1), uint32_t(kMostName));
  }
  // "[fe80::1]:2000" has no bracket after its last colon, so the port is "2000". In "[fe80::1]"
  // one follows, so all of it is the host. An address without brackets is cut too: "::1" gives
  // host ":" and port "1".
  const size_t colon = text.rfind(':');
  const bool has_port = colon != text.npos && text.find(']', colon) == text.npos;
  parts.host = text.substr(0, has_port ? colon : text.size());
  if (has_port) parts.port = text.substr(colon + 1);
}

void zelkmodBaseJoinName(Work& work, Module&, std::string& name, const char* type, const char* host,
                         const char* port, size_t room) {
  // Null counts as empty from here on; the trace below still gets the pointers as they came.
  const std::string_view t = type ? type : "", h = host ? host : "", p = port ? port : "";
  // Type "tcp", host "db1" and port "80" need 3 + 6 + 3 + 1 = 13, the last for the zero at the
  // end, so a room of 13 is enough and 12 is not. The type alone needs 4. A port without a host
  // still pays the 3 that go with a host.
  const size_t needed =
      t.size() + (h.empty() && p.empty() ? 0 : h.size() + 3) + (p.empty() ? 0 : p.size() + 1) + 1;
  if (needed > room) {
    refuse(work, zelkretMoreData, "not enough space for type %s, host %s, port %s, len %u, nlen %u",
           shown(type), shown(host), shown(port), uint32_t(needed), uint32_t(room));
  }
  name = join_address(t, h, p);
}

// The names must stay in the order in which `Operations` declares them, as C++ demands of
// designated initializers. The types given to `end_here` are the operation's parameters after
// `Work&` and `Module&`.
constexpr Operations kOperations = {
    .create = {end_here<const char*>},
    .init = {end_here<Module*>},
    .destroy = {end_here<>},
    .disconnect = {end_here<>},
    .bind = {zelkmodBaseBind},
    .listen = {zelkmodBaseListen},
    .resolve = {zelkmodBaseResolve},
    .connect = {zelkmodBaseConnect},
    .accept = {zelkmodBaseAccept},
    .send = {zelkmodBaseSend},
    .recv = {zelkmodBaseRecv},
    .complete_request = {zelkmodBaseCompleteRequest},
    .dump = {end_here<uint32_t>},
    .mem_setup = {end_here<uint64_t, uint64_t, uint32_t>},
    .mem_alloc = {zelkmodBaseMemAlloc},
    .mem_free = {zelkmodBaseMemFree},
    .mid_to_ptr = {zelkmodBaseMidToPtr},
    .ptr_to_mid = {zelkmodBasePtrToMid},
    .split_name = {zelkmodBaseSplitName},
    .join_name = {zelkmodBaseJoinName},
};

// Attributes ------------------------------------------------------------------------------------------------

Context& context_of(const Module& module) { return static_cast<Context&>(module.owner); }

// The level belongs to the library context, so setting it through one context changes it for all
// that share that library context.
uint32_t zelkmodBaseAttrContextTraceLevel(Work& work, Module& module, const Attribute&,
                                          const AttributeCall& call) {
  LibraryContext& library = *context_of(module).library;
  if (!call.is_set) return answer_number(work, call, uint32_t(library.trace_level()));
  // A level of INT32_MAX, or `kKeepLevel` in the field mask, pins the level. Setting it then
  // succeeds without effect, and the given value isn't even read.
  if (library.trace_level() == INT32_MAX || library.field_mask() & kKeepLevel) {
    ZELK_TRACE(work, kFieldBase, 2, "skipping trace assignment for ctx %s because of field level",
               module.owner.text().c_str());
    return zelkretSuccess;
  }
  uint32_t level = 0;
  if (const uint32_t code = take_number(work, call, level)) return code;
  // Written before the change and again after it, so one trace falls under the old level and one
  // under the new.
  ZELK_TRACE(work, kFieldOwn, 3, "to set level to %d", int32_t(level));
  library.set_trace_level(int32_t(level));
  ZELK_TRACE(work, kFieldOwn, 3, "succ-ly set level to %d", int32_t(level));
  return zelkretSuccess;
}

// Replaces the whole mask instead of adding to it. As `kKeepLevel` is one of its bits, this also
// decides whether `traceLevel` can be set afterwards.
uint32_t field_level(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  LibraryContext& library = *context_of(module).library;
  if (!call.is_set) return answer_number(work, call, library.field_mask());
  uint32_t mask = 0;
  const uint32_t code = take_number(work, call, mask);
  if (code == zelkretSuccess) library.set_field_mask(mask);
  return code;
}

// The member pointer chooses the field, so one handler serves `waitNum` and `waitGrowth`. The
// value goes through a local: when it can't be taken, the old one stays.
template <auto member>
uint32_t context_number(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  auto& stored = context_of(module).*member;
  if (!call.is_set) return answer_number(work, call, stored);
  uint32_t number = 0;
  const uint32_t code = take_number(work, call, number);
  if (code == zelkretSuccess) stored = number;
  return code;
}

// Can only be read. The answer is the reverse of the passthrough setting: 1 without passthrough, 0
// with it. Setting it is refused whatever the value.
uint32_t ha_enabled(Work& work, Module&, const Attribute&, const AttributeCall& call) {
  return call.is_set ? uint32_t(zelkretPermissions)
                     : answer_number(work, call, zelklibGetPassthrough() ? 0 : 1);
}

// For names that are known but have nothing behind them. Callers can tell this code from the one
// that `unknown` gives.
uint32_t not_implemented(Work&, Module&, const Attribute&, const AttributeCall&) {
  return zelkretNotImplemented;
}
uint32_t unknown(Work&, Module&, const Attribute&, const AttributeCall&) { return zelkretInvalidAttribute; }

/// Names a module that is to stand right below the head. It looks at new connections, so one that is there
/// already would stay unproven.
uint32_t security(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  // Reading gives an empty text, whatever module has been added.
  if (!call.is_set) return answer_text(work, call, "");
  if (endpoint_of(module).is(Endpoint::kConnected)) return zelkretEndpointInUse;
  std::string name;
  const uint32_t code = take_text(work, call, name);
  if (code == zelkretSuccess) endpoint_of(module).add_module(work, name);
  return code;
}

/// How many receives or accepts an endpoint keeps outstanding.
template <auto least, auto most>
uint32_t outstanding(Work& work, Module& module, const Attribute& attribute, const AttributeCall& call) {
  // Signed, because the given number is compared as signed below.
  constexpr int32_t kLeast = 1, kMost = 100;
  Endpoint::Settings& settings = endpoint_of(module).settings;
  if (!call.is_set) return answer_number(work, call, settings.*least);
  uint32_t number = 0;
  if (const uint32_t code = take_number(work, call, number)) return code;
  // 0 becomes 1 and 250 becomes 100. 0xffffffff is read as -1 and becomes 1, not 100.
  const int32_t given = int32_t(number), stored = std::clamp(given, kLeast, kMost);
  // A value out of range is no error: the caller gets success, and only the trace tells that
  // another number was stored.
  if (stored != given) {
    ZELK_TRACE(work, kFieldBase, 2, "modifying specified %s %d to %d, within range of [%d to %d]",
               attribute.name == std::string_view("numRecv") ? "recv" : "acpt", given, stored, kLeast, kMost);
  }
  // Both change together, so the upper number stays twice the lower one: 10 gives 10 and 20, and
  // the most there can be is 100 and 200.
  settings.*least = uint32_t(stored);
  settings.*most = uint32_t(stored) * 2;
  return zelkretSuccess;
}

// The member pointer chooses one of the four limits. Unlike the numbers of `outstanding`, these
// aren't brought into a range here.
template <auto member>
uint32_t time_limit(Work& work, Module& module, const Attribute&, const AttributeCall& call) {
  uint32_t& stored = endpoint_of(module).settings.*member;
  return call.is_set ? take_number(work, call, stored) : answer_number(work, call, stored);
}

constexpr Attribute kContextAttributes[] = {
    {"traceLevel", zelktypeNumber, 4, zelkmodBaseAttrContextTraceLevel},
    {"fieldLevel", zelktypeNumber, 4, field_level},
    {"waitNum", zelktypeNumber, 4, context_number<&Context::wait_num>},
    {"waitGrowth", zelktypeNumber, 4, context_number<&Context::wait_growth>},
    {"ha.enabled", zelktypeNumber, 4, ha_enabled},
    {"objType", zelktypeString, 256, not_implemented},
    {"objName", zelktypeString, 256, not_implemented},
};
// `outstanding` needs the least and the most of the same kind. A mixed pair would compile, as all
// are settings of the same class, but would change receives and accepts together.
constexpr Attribute kEndpointAttributes[] = {
    {"security", zelktypeString, 256, security},
    {"numRecv", zelktypeNumber, 4,
     outstanding<&Endpoint::Settings::least_receives, &Endpoint::Settings::most_receives>},
    {"numAccept", zelktypeNumber, 4,
     outstanding<&Endpoint::Settings::least_accepts, &Endpoint::Settings::most_accepts>},
    {"timeout.syncRecv", zelktypeNumber, 4, time_limit<&Endpoint::Settings::receive_time>},
    {"timeout.syncSend", zelktypeNumber, 4, time_limit<&Endpoint::Settings::send_time>},
    {"timeout.syncConnect", zelktypeNumber, 4, time_limit<&Endpoint::Settings::connect_time>},
    {"timeout.syncAccept", zelktypeNumber, 4, time_limit<&Endpoint::Settings::accept_time>},
    {"objType", zelktypeString, 256, not_implemented},
    {"objName", zelktypeString, 256, not_implemented},
};
// `kAnyName` makes the empty name stand for whatever is asked, so the answer is
// `zelkretInvalidAttribute`.
constexpr Attribute kOtherAttributes[] = {{"", uint32_t(zelktypeUnknown), 0, unknown, Attribute::kAnyName}};

// The row for `any` type holds just the catch-all, so an attribute meant for contexts or endpoints
// belongs in one of the two tables above.
constexpr ModuleRow kRows[] = {
    {"base", "base", ModuleType::context, kOperations, kContextAttributes},
    {"base", "base", ModuleType::endpoint, kOperations, kEndpointAttributes},
    {"base", "base", ModuleType::any, kOperations, kOtherAttributes},
};

}  // namespace

// The span points to a constant table that lasts as long as the program, so callers may keep it.
std::span<const ModuleRow> base_rows() { return kRows; }

}  // namespace qvx::zelk

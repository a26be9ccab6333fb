#include <future>

#include "platform/host.h"
#include "platform/text.h"
#include "platform/thread.h"
#include "qvx/clsu.h"
#include "zelk/core/names.h"
#include "zelk/core/own_thread.h"
#include "zelk/core/process.h"
#include "zelk/core/trace.h"
#include "zelk/engine/dump.h"
#include "zelk/engine/endpoint.h"
#include "zelk/engine/library.h"
#include "zelk/ha/module.h"
#include "zelk/ha/own_interfaces.h"

// Named ports without the high-availability layer: messages over TCP. A caller sees the name that he gave,
// with the place that it stands for behind it: "zelk://HOST:PORT#TCP-HOST#TCP-PORT". Others connect to that.

namespace qvx::zelk {
namespace {

constexpr size_t kMostName = 1024;

struct zelkmodZelkPassAddrData final : ModuleData {
  std::string host, port;    ///< the transport's
  std::string ghost, gport;  ///< as the caller named them
};

// Names -----------------------------------------------------------------------------------------------------

std::string find_own_address(const Work& work, bool is_threaded) {
  std::shared_ptr<clsinetctx> network;
  if (const uint32_t result = ha::start_network(work, is_threaded ? CLSINET_INIT_THREADED : 0, network))
    refuse(work, zelkretFail, "failed to initialize clsinet context, cret %u", result);
  std::shared_ptr<clsinet_netdata> data;
  if (const uint32_t result = ha::find_private(network, data))
    refuse(work, zelkretFail, "failed to extract NetData from clsinet, cret %u", result);
  if (data->count == 0) refuse(work, zelkretFail, "failed to find any interfaces in clsinet");
  return data->interfaces[0]->ip;
}

/// The address by which the other nodes reach this host.
std::string zelkmodZelkPassInitializeNetwork(const Work& work) {
  const auto running = zelkFetchGlobal(work);
  const LongWait wait;
  const std::lock_guard lock(running->own_address.mutex);
  std::string& address = running->own_address.text;
  if (!address.empty()) return address;
  ZELK_TRACE(work, kFieldZelkha, 0, "Initializing passthrough ZELK");
  try {
    // It may take the profile daemon, and this library, to find out. The caller has locks of objects, with
    // which nobody may wait for a connection.
    const NoSignals no_signals;
    address = std::async(std::launch::async, [&] {
                const OwnThread mark;
                return find_own_address(work, running->flags & ZELK_THREADED);
              }).get();
  } catch (...) {
    ZELK_TRACE(work, kFieldZelkha, 2, "failed to determine host from clsinet");
    throw;
  }
  ZELK_TRACE(work, kFieldZelkha, 0, "using host information %s", address.c_str());
  return address;
}

/// The parts of a text around the first `separator` from `from` on; without one, all of it and nothing.
std::pair<std::string, std::optional<std::string>> split(const std::string& text, char separator,
                                                         size_t from = 0) {
  const size_t found = text.find(separator, from);
  if (found == text.npos) return {text, std::nullopt};
  return {text.substr(0, found), text.substr(found + 1)};
}

/// Whether a host is another one than this. Who gives this host a name of his own has all names lead here.
bool is_elsewhere(const std::string& host) {
  std::string machine = host_name();
  clsublesshost(machine.data());
  const std::string_view short_name = machine.c_str();
  return !host.empty() && iequals(short_name, zelklibGetHostName()) && !iequals(short_name, host);
}

struct Converted {
  std::string name;          ///< for the transport
  std::string ghost, gport;  ///< what the caller called it
};

Converted zelkmodZelkPassConvertName(const Work& work, const char* given) {
  const std::string own_address = zelkmodZelkPassInitializeNetwork(work);
  if (!given) return {};
  const std::string name = lower(given);
  if (name.size() >= kMostName) {
    refuse(work, zelkretFail, "name length too long to convert name '%s', len %u", given,
           uint32_t(name.size()));
  }
  const std::string rest(split_type_name(work, name.c_str()).rest);
  const size_t end_of_brackets = rest.starts_with('[') ? rest.find(']') : 0;
  const auto [host, port_text] = split(rest, ':', end_of_brackets);
  const auto [gport, target] = split(port_text ? *port_text : zelkmodZelkUniqueName(), '#');
  const auto [target_host, target_port] =
      split(target.value_or(is_elsewhere(host) ? host : own_address), '#');
  return {join_address("tcp", target_host, target_port.value_or("0")),
          host.empty() ? lower(zelklibGetHostName()) : host, gport};
}

/// Shows an address as its caller named it. The transport has just put its own name there.
void zelkmodZelkPassUpdateName(const Module& module) {
  auto& address = static_cast<Address&>(module.owner);
  auto& data = module.get<zelkmodZelkPassAddrData>();
  Address::Name name = address.name();
  std::string shown = data.gport + '#' + name.host;
  if (!name.port.empty()) shown += '#' + name.port;
  data.host = std::exchange(name.host, data.ghost);
  data.port = std::exchange(name.port, std::move(shown));
  address.set_name(std::move(name));
}

void zelkmodZelkPassResolve(Work& work, Module& module, const char* name, uint32_t flags) {
  auto& address = static_cast<Address&>(module.owner);
  auto& data = module.get<zelkmodZelkPassAddrData>();
  Converted converted = zelkmodZelkPassConvertName(work, name);
  Address::Name before = address.name();
  try {
    pass_down<&Operations::resolve>(work, module, converted.name.c_str(), flags);
    data.ghost = std::move(converted.ghost);
    data.gport = std::move(converted.gport);
    zelkmodZelkPassUpdateName(module);
  } catch (...) {
    address.set_name(std::move(before));
    throw;
  }
}

void rewrite_name(Work& work, const ModuleRow& row, const char* name, NameRecord& record) {
  record.name = zelkmodZelkPassConvertName(work, name).name;
  if (row.type == ModuleType::endpoint) record.below.push_back("packet");
  record.below.push_back("tcp");
}

// Endpoints -------------------------------------------------------------------------------------------------

/// Only an accepted endpoint asks for a name without a port, which it is then resolved by: with its place
/// behind it no host has to be looked up, and one that nobody knows does no harm.
void zelkmodZelkPassJoinName(Work& work, Module& module, std::string& name, const char* type,
                             const char* host, const char* port, size_t room) {
  const Address& bound_to = *endpoint_of(module).local_address;
  const std::string place = *port ? port
                                  : zelkmodZelkUniqueName() + '#' +
                                        bound_to.matching(work, module).get<zelkmodZelkPassAddrData>().host;
  pass_down<&Operations::join_name>(work, module, name, type, host, place.c_str(), room);
}

void bind(Work& work, Module& module, Address& address, uint32_t flags) {
  pass_down<&Operations::bind>(work, module, address, flags);
  const Locked hold(work, address);
  zelkmodZelkPassUpdateName(address.matching(work, module));
}

/// A peer that connected has no name of its own here: it is called by its place.
void name_both_ends(Work& work, const Module& module, bool is_accepted) {
  const Endpoint& endpoint = endpoint_of(module);
  for (Address* const address : {endpoint.local_address.get(), endpoint.remote_address.get()}) {
    const Locked hold(work, *address);
    const Module& own = address->matching(work, module);
    if (is_accepted && address == endpoint.remote_address.get())
      own.get<zelkmodZelkPassAddrData>().ghost = address->name().host;
    zelkmodZelkPassUpdateName(own);
  }
}

void zelkmodZelkPassCompleteRequest(Work& work, Module& module, Request& request) {
  const bool is_accepted = request.type == RequestType::accept_link;
  if (request.code == zelkretSuccess && (is_accepted || request.type == RequestType::connect))
    name_both_ends(work, module, is_accepted);
  zelkmodZelkTraceCompleted(work, request);
  zelkobj_completeRequest(work, module, request);
}

// Attributes ------------------------------------------------------------------------------------------------

uint32_t zelkmodZelkPassAttrAddrName(Work& work, Module& module, const Attribute&,
                                     const AttributeCall& call) {
  std::string text;
  if (call.is_set) {
    if (const uint32_t code = take_text(work, call, text)) return code;
    text = zelkmodZelkPassConvertName(work, text.c_str()).name;
    return zelkobj_attribute(work, module.below,
                             {call.name, zelktypeString, text.data(), uint32_t(text.size()), nullptr, true});
  }
  const Address::Name name = static_cast<Address&>(module.owner).name();
  pass_down<&Operations::join_name>(work, module, text, module.row.name, name.host.c_str(), name.port.c_str(),
                                    kMostName);
  return answer_text(work, call, text);
}

/// What is set for the layer does no harm without it.
uint32_t zelkmodZelkPassAttrCtxHaIgnore(Work& work, Module&, const Attribute& attribute,
                                        const AttributeCall& call) {
  const AttributeCall typed_call = typed(attribute, call);
  if (!call.is_set) return answer_text(work, typed_call, "");
  std::string text;
  if (const uint32_t code = take_text(work, typed_call, text)) return code;
  ZELK_TRACE(work, kFieldZelkha, 2, "ignoring '%s' assignment of '%s' for passthrough ZELK", call.name,
             text.c_str());
  return zelkretSuccess;
}

constexpr Attribute kAddressAttributes[] = {{"name", zelktypeString, 256, zelkmodZelkPassAttrAddrName}};
constexpr auto kContextAttributes = layer_attributes(zelkmodZelkPassAttrCtxHaIgnore);

// -----------------------------------------------------------------------------------------------------------

void zelkmodZelkPassDump(Work& work, Module& module, uint32_t flags) {
  const auto& data = module.get<zelkmodZelkPassAddrData>();
  dump_line(work, "host :  '%s'", data.host.c_str());
  dump_line(work, "port :  '%s'", data.port.c_str());
  dump_line(work, "ghost:  '%s'", data.ghost.c_str());
  dump_line(work, "gport:  '%s'", data.gport.c_str());
  zelkobj_dump(work, module.below, flags);
}

constexpr ModuleRow endpoint_row(const char* type) {
  return {.module = "zelk",
          .name = type,
          .type = ModuleType::endpoint,
          .operations = {.bind = {bind},
                         .complete_request = {zelkmodZelkPassCompleteRequest},
                         .join_name = {zelkmodZelkPassJoinName}},
          .rewrite_name = rewrite_name,
          .dump_module = zelkmodZelkDumpGlobal};
}

constexpr ModuleRow address_row(const char* type) {
  return {.module = "zelk",
          .name = type,
          .type = ModuleType::address,
          .operations = {.resolve = {zelkmodZelkPassResolve}, .dump = {zelkmodZelkPassDump}},
          .attributes = kAddressAttributes,
          .make_data = make_data<zelkmodZelkPassAddrData>,
          .rewrite_name = rewrite_name,
          .dump_module = zelkmodZelkDumpGlobal};
}

constexpr ModuleRow kZelkRows[] = {endpoint_row("zelk"), address_row("zelk")};
constexpr ModuleRow kZelkhaRows[] = {
    endpoint_row("zelkha"),
    address_row("zelkha"),
    {.module = "zelk",
     .name = "zelkha",
     .type = ModuleType::context,
     .operations = {},
     .attributes = kContextAttributes,
     .dump_module = zelkmodZelkDumpGlobal},
};

}  // namespace

std::span<const ModuleRow> zelk_rows() { return kZelkRows; }
std::span<const ModuleRow> zelkha_pass_through_rows() { return kZelkhaRows; }

}  // namespace qvx::zelk

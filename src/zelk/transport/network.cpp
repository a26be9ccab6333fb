#include "zelk/transport/network.h"

#include <algorithm>

#include "platform/immortal.h"
#include "platform/text.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/dump.h"
#include "zelk/engine/entries.h"
#include "zelk/transport/rows.h"

namespace qvx::zelk {
namespace {

std::string rest_of(const Work& work, const char* name) {
  return std::string(split_type_name(work, name).rest);
}

/// Runs a step of the transport. What the kernel refuses is thrown as the library's code, and the trace tells
/// the reason; `describe` gives its first line.
template <class Step, class Describe>
void run_step(const WorkAt& at, const char* name, const Step& step, const Describe& describe) {
  try {
    step();
  } catch (const std::system_error& failure) {
    const int error = failure.code().value();
    const std::string text = describe();
    if (at.work.library->wants(kFieldNetwork, 2)) {
      trace(at.work, kFieldNetwork, 2, at.site, "%s", text.c_str());
      trace_os_error(at.work, kFieldNetwork, 2, at.site, error, name, failure.what());
    }
    throw Failure(code_of_error(error), text, error);
  }
}

void zelkmodNetworkFindTypeByName(Work&, const ModuleRow&, const char*, NameRecord&) {}

void zelkmodNetworkDump(Work& work, Module& module, uint32_t flags) {
  dump_line(work, "info  : %p", module.row.settings);
  if (module.owner.kind().type == zelktypeEndpoint) {
    const auto& end = module.get<NetworkEnd>();
    const std::vector<const Request*> reads = end.reads.all(), writes = end.writes.all(), none;
    const auto text = [](const Request* request) { return request_text(*request); };
    const auto in_full = [&](const Request* request) { dump_request(work, *request, flags); };
    dump_line(work, "flags : 0x%08x", end.flags);
    dump_list(work, "readList", reads, kMostDumped, text);
    dump_list(work, "writeList", writes, kMostDumped, text);
    dump_list(work, "asyncList", none, kMostDumped, text);
    dump_list(work, "asyncRecvList", none, kMostDumped, text);
    dump_whole_list(work, "readList", reads, kMostDumped, flags, in_full);
    dump_whole_list(work, "writeList", writes, kMostDumped, flags, in_full);
  }
  zelkobj_dump(work, module.below, flags);
}

void dump_module(const Work& work) {
  const auto rows = network_rows();
  const auto all = transports();
  const void* const first = rows.data();
  dump_line(work, "--- GLOBAL module Network %p ---", first);
  dump_line(work, "netData      : %p", static_cast<const void*>(all.data()));
  dump_line(work, "typeInfo     : %p", first);
  dump_line(work, "numTypes     : %u", uint32_t(rows.size()));
  dump_line(work, "numData      : %u", uint32_t(all.size()));
  for (size_t i = 0; i < all.size(); ++i) {
    dump_line(work, "--- Network Data Info [%d] %p ---", int(i), static_cast<const void*>(all[i]));
    dump_line(work, "name         : %s", all[i]->name);
    dump_line(work, "index        : %u", all[i]->number);
    dump_line(work, "numAttr      : %u", uint32_t(rows[2 * i].attributes.size()));
  }
  for (size_t i = 0; i < rows.size(); ++i) {
    dump_line(work, "--- Network Module Type Info [%d] %p ---", int(i), static_cast<const void*>(&rows[i]));
    dump_line(work, "name         : %s", rows[i].name);
    dump_line(work, "type         : %s", module_type_text(uint32_t(rows[i].type)).c_str());
    dump_line(work, "numAttr      : %u", uint32_t(rows[i].attributes.size()));
    dump_line(work, "len          : %u", 0u);
    dump_line(work, "moduleInfo   : %p", first);
  }
}

constexpr Operations kEndpointOperations = {
    .create = {zelkmodNetworkCreate},
    .destroy = {zelkmodNetworkDestroy},
    .disconnect = {zelkmodNetworkDisconnect},
    .bind = {zelkmodNetworkBind},
    .listen = {zelkmodNetworkListen},
    .connect = {zelkmodNetworkConnect},
    .accept = {zelkmodNetworkAccept},
    .send = {zelkmodNetworkSend},
    .recv = {zelkmodNetworkRecv},
    .complete_request = {zelkmodNetworkCompleteRequest},
    .dump = {zelkmodNetworkDump},
    .socket_ready = zelkmodNetworkProcessEndpoint,
    .look = [](Work& work, Module& module) { zelkmodNetworkProcessEndpoint(work, module, true, false); },
    .send_now = zelkmodNetworkSendNow,
    .set_reader = zelkmodNetworkSetReader,
};
constexpr Operations kAddressOperations = {
    .create = {zelkmodNetworkCreate},
    .resolve = {zelkmodNetworkResolve},
    .dump = {zelkmodNetworkDump},
};

}  // namespace

std::span<const Transport* const> transports() {
  static constexpr const Transport* kAll[] = {&kTcp, &kUdp,       &kInterface, &kNamedPipe,
                                              &kIpc, &kMulticast, &kIcmp};
  return kAll;
}

std::span<const ModuleRow> network_rows() {
  struct Rows {
    Rows() {
      for (const Transport* const transport : transports()) {
        add(*transport, ModuleType::endpoint, kEndpointOperations, endpoint_attributes(*transport),
            make_data<NetworkEnd>);
        add(*transport, ModuleType::address, kAddressOperations, address_attributes(*transport),
            make_data<NetworkAddress>);
      }
    }
    void add(const Transport& transport, ModuleType type, const Operations& operations,
             std::vector<Attribute> own_attributes, std::unique_ptr<ModuleData> (*make_data)()) {
      attributes.push_back(std::move(own_attributes));
      rows.push_back({"network", transport.name, type, operations, attributes.back(), make_data,
                      zelkmodNetworkFindTypeByName, &transport, dump_module});
    }

    std::list<std::vector<Attribute>> attributes;
    std::vector<ModuleRow> rows;
  };
  static Immortal<Rows> all;
  return all->rows;
}

void zelkmodNetworkCreate(Work& work, Module& module, const char* name) {
  pass_down<&Operations::create>(work, module, name);
}

void set_address(Work& work, Module& module, Address& address, OsAddress os_address) {
  const Locked hold(work, address);
  const Transport& transport = transport_of(module);
  const Module& own = address.matching(work, module);
  NameParts parts;  // modules above may write names in another way
  pass_down<&Operations::split_name>(work, own, transport.address_text(os_address).c_str(), transport.name,
                                     parts);
  auto& data = own.get<NetworkAddress>();
  data.address = std::move(os_address);
  data.is_resolved = true;
  address.set_name({address.name().type, std::move(parts.host), std::move(parts.port)});
}

void zelkmodNetworkResolve(Work& work, Module& module, const char* name, uint32_t) {
  auto& address = static_cast<Address&>(module.owner);
  const std::string os_name = rest_of(work, name);
  OsAddress os_address;
  run_step(
      work, "resolve", [&] { os_address = transport_of(module).resolve(os_name); },
      [&] {
        return format("failed to create new address for osName '%s', name '%s'", os_name.c_str(), name);
      });
  set_address(work, module, address, std::move(os_address));
}

void zelkmodNetworkBind(Work& work, Module& module, Address& address, uint32_t flags) {
  Endpoint& endpoint = endpoint_of(module);
  auto& end = module.get<NetworkEnd>();
  const Transport& transport = transport_of(module);
  const auto describe = [&](const char* failure) {
    return format("failed to %s endp %s, addr %s", failure, endpoint.text().c_str(), address.text().c_str());
  };
  const bool reuses = (flags | endpoint.creation_flags) & ZELK_REUSE_ADDRESS;
  if (reuses && !std::ranges::count(transport.options, std::string_view("reuse")))
    refuse(work, zelkretInvalidAttribute, "failed during zelkInternalSetAttribute");
  std::unique_ptr<Line> line;
  run_step(
      work, "socket",
      [&] {
        line = transport.open();
        if (reuses) line->set_option("reuse", 1);
        if (flags & kToConnect) line->will_connect();
      },
      [&] { return describe("create new"); });
  run_step(
      work, "bind", [&] { line->bind(address.matching(work, module).get<NetworkAddress>().address); },
      [&] { return describe("bind"); });
  set_address(work, module, address, line->local_address());
  end.line = std::move(line);
  if (end.line->fd() >= 0) end.socket.emplace(end.line->fd());
  end.flags |= NetworkEnd::kBound;

  if (transport.capabilities & Transport::kNeedsConnection) endpoint.set(Endpoint::kNeedsConnection);
  if (transport.capabilities & Transport::kFailureDisconnects) endpoint.set(Endpoint::kFailureDisconnects);
  if (transport.capabilities & Transport::kMayAccept) endpoint.set(Endpoint::kMayAccept);
}

void zelkmodNetworkListen(Work& work, Module& module, uint32_t) {
  begin_in_process(work, module);
  auto& end = module.get<NetworkEnd>();
  if (!(end.flags & NetworkEnd::kBound) || !end.line) {
    refuse(work, zelkretFail, "endpoint has not been bound endp %s", module.owner.text().c_str());
  }
  if (end.flags & NetworkEnd::kListening) return;
  run_step(
      work, "listen", [&] { end.line->listen(); },
      [&] { return format("failed to listen on endp %s", module.owner.text().c_str()); });
  end.flags |= NetworkEnd::kListening;
}

void begin_in_process(Work& work, Module& module) {
  auto& end = module.get<NetworkEnd>();
  if (std::exchange(end.process, fork_depth()) == fork_depth()) return;
  end.asks_read = end.asks_write = false;
  end.is_paused = !end.reads.is_empty();  // what comes is the parent's until somebody here waits for it
  const bool was_sending = std::exchange(end.has_unsent, false);
  bool has_ended = endpoint_of(module).is(Endpoint::kLostAtFork) ||
                   (was_sending && transport_of(module).capabilities & Transport::kNeedsConnection);
  // Daemons close all descriptors on their way into the background: the number may be another file's by now.
  if (end.line && end.socket && !end.socket->is_on(end.line->fd())) {
    static_cast<void>(end.line.release());
    has_ended = true;
  }
  if (has_ended) return zelkmodNetworkDisconnect(work, module);
  while (was_sending && !end.writes.is_empty())
    zelkRequestMarkReadyF(work, *end.writes.front(), zelkretConnectionLost);
}

void zelkmodNetworkDisconnect(Work& work, Module& module) {
  begin_in_process(work, module);
  Endpoint& endpoint = endpoint_of(module);
  auto& end = module.get<NetworkEnd>();
  if (end.flags & NetworkEnd::kDisconnected) return;
  end.flags = (end.flags | NetworkEnd::kDisconnected) & ~NetworkEnd::kConnected;
  for (RequestQueue* const queue : {&end.reads, &end.writes}) {
    while (Request* const request = queue->front())
      zelkRequestMarkReadyF(work, *request, zelkretConnectionLost);
  }
  if (std::exchange(end.has_unsent, false)) endpoint.context().set_unsent(false);
  if (!end.line || end.line->fd() < 0) return;
  endpoint.context().poller().forget(end.line->fd());
  end.line->is_parents() ? end.line.reset() : end.line->shut_down(end.guest);
}

void zelkmodNetworkDestroy(Work& work, Module& module) {
  zelkmodNetworkDisconnect(work, module);
  auto& end = module.get<NetworkEnd>();
  end.line.reset();
  end.guest = Guest();
  pass_down<&Operations::destroy>(work, module);
}

}  // namespace qvx::zelk

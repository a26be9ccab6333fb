#include "zelk/transport/network.h"

#include "platform/immortal.h"
#include "zelk/core/names.h"
#include "zelk/core/trace.h"
#include "zelk/engine/dump.h"
#include "zelk/transport/rows.h"

namespace qvx::zelk {
namespace {

std::string rest_of(const Work& work, const char* name) {
  return std::string(split_type_name(work, name).rest);
}

void zelkmodNetworkFindTypeByName(Work&, const ModuleRow&, const char*, NameRecord&) {}

void zelkmodNetworkDump(Work& work, Module& module, uint32_t flags) {
  dump_line(work, "info  : %p", module.row.settings);
  if (module.owner.kind().type == zelktypeEndpoint) {
    const auto& end = module.get<NetworkEnd>();
    const std::vector<const Request*> none;
    const auto text = [](const Request* request) { return request_text(*request); };
    dump_line(work, "flags : 0x%08x", end.flags);
    dump_list(work, "readList", end.reads.all(), 100, text);
    dump_list(work, "writeList", end.writes.all(), 100, text);
    dump_list(work, "asyncList", none, 100, text);
    dump_list(work, "asyncRecvList", none, 100, text);
  }
  zelkobj_dump(work, module.below, flags);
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
            []() -> std::unique_ptr<ModuleData> { return std::make_unique<NetworkEnd>(); });
        add(*transport, ModuleType::address, kAddressOperations, address_attributes(*transport),
            []() -> std::unique_ptr<ModuleData> { return std::make_unique<NetworkAddress>(); });
      }
    }
    void add(const Transport& transport, ModuleType type, const Operations& operations,
             std::vector<Attribute> own_attributes, std::unique_ptr<ModuleData> (*make_data)()) {
      attributes.push_back(std::move(own_attributes));
      rows.push_back({"network", transport.name, type, operations, attributes.back(), make_data,
                      zelkmodNetworkFindTypeByName, &transport});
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
  NameParts parts;
  run<&Operations::split_name>(work, address, transport.address_text(os_address).c_str(), transport.name,
                               parts);
  auto& data = address.matching(work, module).get<NetworkAddress>();
  data.address = std::move(os_address);
  data.is_resolved = true;
  address.set_name({transport.name, std::move(parts.host), std::move(parts.port)});
}

void zelkmodNetworkResolve(Work& work, Module& module, const char* name, uint32_t) {
  auto& address = static_cast<Address&>(module.owner);
  set_address(work, module, address, transport_of(module).resolve(rest_of(work, name)));
}

void zelkmodNetworkBind(Work& work, Module& module, Address& address, uint32_t flags) {
  auto& endpoint = static_cast<Endpoint&>(module.owner);
  auto& end = module.get<NetworkEnd>();
  const Transport& transport = transport_of(module);
  auto line = transport.open();
  if ((flags | endpoint.creation_flags) & 0x8000) line->set_option("reuse", 1);
  line->bind(address.matching(work, module).get<NetworkAddress>().address);
  set_address(work, module, address, line->local_address());
  end.line = std::move(line);
  end.flags |= NetworkEnd::kBound;

  if (transport.capabilities & Transport::kNeedsConnection) endpoint.set(Endpoint::kNeedsConnection);
  if (transport.capabilities & Transport::kFailureDisconnects) endpoint.set(Endpoint::kFailureDisconnects);
  if (transport.capabilities & Transport::kMayAccept) endpoint.set(Endpoint::kMayAccept);
}

void zelkmodNetworkListen(Work& work, Module& module, uint32_t) {
  auto& end = module.get<NetworkEnd>();
  if (!(end.flags & NetworkEnd::kBound)) {
    refuse(work, zelkretFail, "endpoint has not been bound endp %s", module.owner.text().c_str());
  }
  if (end.flags & NetworkEnd::kListening) return;
  end.line->listen();
  end.flags |= NetworkEnd::kListening;
}

void zelkmodNetworkDisconnect(Work& work, Module& module) {
  auto& endpoint = static_cast<Endpoint&>(module.owner);
  auto& end = module.get<NetworkEnd>();
  if (end.flags & NetworkEnd::kDisconnected) return;
  end.flags = (end.flags | NetworkEnd::kDisconnected) & ~NetworkEnd::kConnected;
  for (RequestQueue* const queue : {&end.reads, &end.writes}) {
    while (Request* const request = queue->front())
      zelkRequestMarkReadyF(work, *request, zelkretConnectionLost);
  }
  if (std::exchange(end.has_unsent, false)) endpoint.context().set_unsent(endpoint, false);
  if (!end.line || end.line->fd() < 0) return;
  endpoint.context().poller().forget(end.line->fd());
  end.line->shut_down();
}

void zelkmodNetworkDestroy(Work& work, Module& module) {
  zelkmodNetworkDisconnect(work, module);
  module.get<NetworkEnd>().line.reset();
  pass_down<&Operations::destroy>(work, module);
}

}  // namespace qvx::zelk

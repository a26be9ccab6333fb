#pragma once

#include "platform/file_mark.h"
#include "platform/fork.h"
#include "platform/guest.h"
#include "zelk/engine/endpoint.h"
#include "zelk/transport/transport.h"

namespace qvx::zelk {

/// What the network module keeps of an address.
struct NetworkAddress final : ModuleData {
  OsAddress address;
  bool is_resolved = false;
};

/// What the network module keeps of an endpoint.
struct NetworkEnd final : ModuleData {
  enum Flag : uint32_t { kBound = 0x1, kConnected = 0x4, kDisconnected = 0x8, kListening = 0x10 };

  Guest guest;  ///< accepted connections: their place among the descriptors
  std::unique_ptr<Line> line;
  std::optional<FileMark> socket;  ///< its own, once it has one
  RequestQueue reads, writes;
  uint32_t flags = 0;
  Reader* reader = nullptr;  ///< gets what comes next, before `reads`
  std::string peer;          ///< who sends what a connection brings

  // What the poller was asked for. It changes only when an event comes that nobody wants.
  bool asks_read = false, asks_write = false;

  bool has_unsent = false;
  bool is_paused = false;           ///< reads nothing for a while: the last attempt failed
  uint32_t process = fork_depth();  ///< that used it last
};

inline const Transport& transport_of(const Module& module) {
  return *static_cast<const Transport*>(module.row.settings);
}

/// The rows of the network module: for each transport one for endpoints and one for addresses.
std::span<const ModuleRow> network_rows();

// Operations (network.cpp)
void zelkmodNetworkCreate(Work& work, Module& module, const char* name);
void zelkmodNetworkDestroy(Work& work, Module& module);
void zelkmodNetworkDisconnect(Work& work, Module& module);
void zelkmodNetworkBind(Work& work, Module& module, Address& address, uint32_t flags);
void zelkmodNetworkListen(Work& work, Module& module, uint32_t flags);
void zelkmodNetworkResolve(Work& work, Module& module, const char* name, uint32_t flags);

// Transfers (network_transfer.cpp)
void zelkmodNetworkConnect(Work& work, Module& module, Request& request);
void zelkmodNetworkAccept(Work& work, Module& module, Request& request);
void zelkmodNetworkSend(Work& work, Module& module, Request& request);
uint32_t zelkmodNetworkSendNow(const Work& work, const Module& module, const char* data, uint32_t size);
void zelkmodNetworkRecv(Work& work, Module& module, Request& request);
bool zelkmodNetworkSetReader(const Work& work, const Module& module, Reader* reader);
void zelkmodNetworkCompleteRequest(Work& work, Module& module, Request& request);
void zelkmodNetworkProcessEndpoint(Work& work, Module& module, bool is_readable, bool is_writable);

/// Stands before all else that is done with a socket. A forked process has asked its poller for nothing yet,
/// and what is unsent there is its parent's to send. So on a connection nothing of ours can follow: it has
/// ended.
void begin_in_process(Work& work, Module& module);

/// Copies what the kernel says of one end of a connection into an address.
void set_address(Work& work, Module& module, Address& address, OsAddress os_address);

// Attributes (network_attributes.cpp)
std::vector<Attribute> endpoint_attributes(const Transport& transport);
std::vector<Attribute> address_attributes(const Transport& transport);

}  // namespace qvx::zelk

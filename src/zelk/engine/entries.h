#pragma once

#include "zelk/engine/endpoint.h"

// What stands behind the public calls: one function for each. The caller holds the lock of the object that
// the call is on, except for waits. Failures are thrown.

namespace qvx::zelk {

constexpr uint32_t kMostName = 1024;  ///< bytes of an object's name with its zero byte

// Objects. `context` belongs to the new one; `handle` is set when it is whole.
void zelkInternalContext(Work& work, const Site& site, uint64_t* handle, uint32_t flags);
void zelkInternalContainer(Work& work, const Site& site, Context& context, uint64_t* handle, uint32_t flags);
void zelkInternalEndpoint(Work& work, const Site& site, Context& context, uint64_t* handle, const char* name,
                          uint32_t flags);
void zelkInternalAddress(Work& work, const Site& site, Context& context, uint64_t* handle, const char* name,
                         uint32_t flags);
void zelkInternalDestroy(Work& work, Object& object, uint32_t flags);
void zelkInternalAssociate(Work& work, Container& container, Object& object);
void zelkInternalDissociate(Work& work, Object& object);

/// Flags of posts that only have waiting threads look around: no wait reports them.
constexpr uint32_t kWakesOnly = 0xD0000000;
void zelkInternalPost(Work& work, Object& object, uint32_t flags);

// The same for the library's own use: objects without a detour over handles.
std::shared_ptr<Address> make_address(Work& work, Context& context, const Site& site, const char* name,
                                      uint32_t flags);
std::shared_ptr<Endpoint> make_endpoint(Work& work, Context& context, const Site& site, const char* name,
                                        uint32_t flags);

// Endpoints and addresses.
constexpr uint32_t kToConnect = 0x20000000;  ///< of binds that a connect needs
void zelkInternalBind(Work& work, Endpoint& endpoint, Address& address, uint32_t flags);
void zelkInternalListen(Work& work, Endpoint& endpoint, uint32_t flags);
void zelkInternalResolve(Work& work, Address& address, uint32_t flags);

/// Returns the number of the request that was started.
uint64_t zelkInternalConnect(Work& work, Endpoint& endpoint, Address& address, void* cookie,
                             Awaited* awaited = nullptr);

/// `sent`: so much of it has gone already.
uint64_t zelkInternalSend(Work& work, Endpoint& endpoint, std::shared_ptr<Address> address, const void* data,
                          uint32_t length, void* cookie, Awaited* awaited = nullptr, uint32_t sent = 0);

// Waits.

/// Answers success, time-out or posted.
uint32_t zelkInternalWait(Work& work, Object& object, zelkreqinfo* records, uint32_t room, uint32_t* count,
                          uint32_t timeout, uint32_t flags);

// Synchronous calls: they give the endpoint's lock back while they wait.
void zelkInternalConnectSync(Work& work, Endpoint& endpoint, Address& address, uint32_t flags);
void zelkInternalAcceptSync(Work& work, Endpoint& endpoint, uint64_t* accepted, uint32_t flags);
void zelkInternalSendSync(Work& work, Endpoint& endpoint, std::shared_ptr<Address> address, const void* data,
                          uint32_t length, uint32_t* sent, uint32_t flags);
void zelkInternalRecvSync(Work& work, Endpoint& endpoint, void** buffer, uint32_t length, uint32_t* received,
                          char* name, uint32_t name_size, uint32_t flags);

void zelkInternalDump(Work& work, Object& object, uint32_t flags);

/// A record for traces.
std::string zelkreqinfoToString(Work& work, const zelkreqinfo& record);

}  // namespace qvx::zelk

#include "zelk/calls/call.h"

// Connections and their data.

using namespace qvx::zelk;

namespace {

/// A call on one object.
template <class Kind, class Action, class Report>
uint32_t on_object(Call& call, Found<Kind>& object, const Action& action, const Report& report) {
  return call.run(
      [&] {
        object.look_up(call);
        action();
        return uint32_t(zelkretSuccess);
      },
      report);
}

/// A call on an endpoint and an address.
template <class Action, class Report>
uint32_t with_address(Call& call, Found<Endpoint>& endpoint, Found<Address>& address, bool needs_address,
                      const Action& action, const Report& report) {
  return call.run(
      [&] {
        endpoint.look_up(call);
        needs_address ? address.look_up(call) : address.look_up_if_given(call);
        action();
        return uint32_t(zelkretSuccess);
      },
      report);
}

}  // namespace

uint32_t zelkResolveF(const char* func, const char* file, uint32_t line, uint64_t addr, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Address> address(addr);
  return on_object(
      call, address,
      [&] {
        ZELK_STARTED(call, "addr %p, flags 0x%x", address.pointer(), flags);
        const LockedForCall hold(call, *address, __LINE__);
        zelkInternalResolve(call.work, *address, flags);
      },
      [&] { ZELK_FAILED(call, "failed to resolve address %s, flags 0x%x", address.text().c_str(), flags); });
}

uint32_t zelkBindF(const char* func, const char* file, uint32_t line, uint64_t endp, uint64_t addr,
                   uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Endpoint> endpoint(endp);
  Found<Address> address(addr);
  return with_address(
      call, endpoint, address, true,
      [&] {
        ZELK_STARTED(call, "endp %p, addr %p, flags 0x%x", endpoint.pointer(), address.pointer(), flags);
        const LockedForCall hold(call, *endpoint, __LINE__);
        zelkInternalBind(call.work, *endpoint, *address, flags);
      },
      [&] {
        ZELK_FAILED(call, "failed to bind endp %s, addr %s, flags 0x%x", endpoint.text().c_str(),
                    address.text().c_str(), flags);
      });
}

uint32_t zelkListenF(const char* func, const char* file, uint32_t line, uint64_t endp, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Endpoint> endpoint(endp);
  return on_object(
      call, endpoint,
      [&] {
        ZELK_STARTED(call, "endp %p, flags 0x%x", endpoint.pointer(), flags);
        const LockedForCall hold(call, *endpoint, __LINE__);
        zelkInternalListen(call.work, *endpoint, flags);
      },
      [&] { ZELK_FAILED(call, "failed to listen on endp %s, flags 0x%x", endpoint.text().c_str(), flags); });
}

uint32_t zelkDisconnectF(const char* func, const char* file, uint32_t line, uint64_t endp, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Endpoint> endpoint(endp);
  return on_object(
      call, endpoint,
      [&] {
        ZELK_STARTED(call, "endp %p, flags 0x%x", endpoint.pointer(), flags);
        const LockedForCall hold(call, *endpoint, __LINE__);
        zelkInternalDisconnectF(call.work, *endpoint);
      },
      [&] { ZELK_FAILED(call, "failed disconnect endp %s, flags 0x%x", endpoint.text().c_str(), flags); });
}

uint32_t zelkConnectF(const char* func, const char* file, uint32_t line, uint64_t endp, uint64_t addr,
                      void* cookie, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Endpoint> endpoint(endp);
  Found<Address> address(addr);
  return with_address(
      call, endpoint, address, true,
      [&] {
        ZELK_STARTED(call, "endp %p, addr %p, cookie %p, flags 0x%x", endpoint.pointer(), address.pointer(),
                     cookie, flags);
        const LockedForCall hold(call, *endpoint, __LINE__);
        zelkInternalConnect(call.work, *endpoint, *address, cookie);
      },
      [&] {
        ZELK_FAILED(call, "failed connect endp %s, addr %s, cookie %p, flags 0x%x", endpoint.text().c_str(),
                    address.text().c_str(), cookie, flags);
      });
}

uint32_t zelkConnectSyncF(const char* func, const char* file, uint32_t line, uint64_t endp, uint64_t addr,
                          uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Endpoint> endpoint(endp);
  Found<Address> address(addr);
  return with_address(
      call, endpoint, address, true,
      [&] {
        ZELK_STARTED(call, "endp %p, addr %p, flags 0x%x", endpoint.pointer(), address.pointer(), flags);
        const LockedForCall hold(call, *endpoint, __LINE__);
        zelkInternalConnectSync(call.work, *endpoint, *address, flags);
      },
      [&] {
        ZELK_FAILED(call, "failed sync connect endp %s, addr %s, flags 0x%x", endpoint.text().c_str(),
                    address.text().c_str(), flags);
      });
}

uint32_t zelkAcceptSyncF(const char* func, const char* file, uint32_t line, uint64_t endp, uint64_t* accepted,
                         uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Endpoint> endpoint(endp);
  return on_object(
      call, endpoint,
      [&] {
        ZELK_STARTED(call, "endp %p, cendp %p, flags 0x%x", endpoint.pointer(), static_cast<void*>(accepted),
                     flags);
        const LockedForCall hold(call, *endpoint, __LINE__);
        zelkInternalAcceptSync(call.work, *endpoint, accepted, flags);
      },
      [&] {
        ZELK_FAILED_AT(call, call.code == zelkretNotSupported ? 4 : 2,
                       "failed sync accept endp %s, flags 0x%x", endpoint.text().c_str(), flags);
      });
}

uint32_t zelkSendF(const char* func, const char* file, uint32_t line, uint64_t endp, uint64_t addr,
                   const void* buf, uint32_t len, void* cookie, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Endpoint> endpoint(endp);
  Found<Address> address(addr);
  return with_address(
      call, endpoint, address, false,
      [&] {
        ZELK_STARTED(call, "endp %p, addr %p, buf %p, len %u, cookie %p, flags 0x%x", endpoint.pointer(),
                     address.pointer(), buf, len, cookie, flags);
        const LockedForCall hold(call, *endpoint, __LINE__);
        zelkInternalSend(call.work, *endpoint, address.shared(), buf, len, cookie);
      },
      [&] {
        ZELK_FAILED(call, "failed to send on endp %s, addr %s, buf %p, len %u, cookie %p, flags 0x%x",
                    endpoint.text().c_str(), address.text().c_str(), buf, len, cookie, flags);
      });
}

uint32_t zelkSendSyncF(const char* func, const char* file, uint32_t line, uint64_t endp, uint64_t addr,
                       const void* buf, uint32_t len, uint32_t* olen, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Endpoint> endpoint(endp);
  Found<Address> address(addr);
  return with_address(
      call, endpoint, address, false,
      [&] {
        ZELK_STARTED(call, "endp %p, addr %p, buf %p, len %u, olen %p, flags 0x%x", endpoint.pointer(),
                     address.pointer(), buf, len, static_cast<void*>(olen), flags);
        const LockedForCall hold(call, *endpoint, __LINE__);
        zelkInternalSendSync(call.work, *endpoint, address.shared(), buf, len, olen, flags);
      },
      [&] {
        ZELK_FAILED(call, "failed to send on endp %s, addr %s, buf %p, len %u, flags 0x%x",
                    endpoint.text().c_str(), address.text().c_str(), buf, len, flags);
      });
}

uint32_t zelkRecvSyncF(const char* func, const char* file, uint32_t line, uint64_t endp, void** buf,
                       uint32_t len, uint32_t* olen, char* name, uint32_t name_size, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<Endpoint> endpoint(endp);
  return on_object(
      call, endpoint,
      [&] {
        ZELK_STARTED(call, "endp %p, buf %p, len %u, olen %p, name %p, nameLen %u, flags 0x%x",
                     endpoint.pointer(), static_cast<void*>(buf), len, static_cast<void*>(olen),
                     static_cast<void*>(name), name_size, flags);
        const LockedForCall hold(call, *endpoint, __LINE__);
        zelkInternalRecvSync(call.work, *endpoint, buf, len, olen, name, name_size, flags);
      },
      [&] {
        ZELK_FAILED(call, "failed sync recv endp %s, buf %p, len %u, flags 0x%x", endpoint.text().c_str(),
                    static_cast<void*>(buf), len, flags);
      });
}

uint32_t zelkReleaseBufferF(const char* func, const char* file, uint32_t line, void* buf, uint32_t flags) {
  if (!buf) return zelkretSuccess;
  Call call(__func__, func, file, line, flags);
  Found<BufferObject> buffer(BufferObject::handle_of(buf));
  return call.run(
      [&] {
        buffer.look_up(call, true);
        buffer->check_data(call.work, buf, "release");
        ZELK_STARTED(call, "buf %p, flags 0x%x", buf, flags);
        const Locked hold(call.work, *buffer, call.site(__LINE__));
        zelkInternalDestroy(call.work, *buffer, flags);
        return uint32_t(zelkretSuccess);
      },
      [&] { ZELK_FAILED(call, "failure to release buffer buf %p, flags 0x%x", buf, flags); });
}

uint32_t zelkWaitF(const char* func, const char* file, uint32_t line, uint64_t obj, zelkreqinfo* records,
                   uint32_t nreq, uint32_t* creq, uint32_t timeout, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<ModuleObject> object(obj);
  return call.run(
      [&] {
        object.look_up(call);
        ZELK_STARTED(call, "obj %p, reqList %p, nreq %u, creq %p, timeout %s, flags 0x%x", object.pointer(),
                     static_cast<void*>(records), nreq, static_cast<void*>(creq),
                     timeout_text(timeout).c_str(), flags);
        return zelkInternalWait(call.work, *object, records, nreq, creq, timeout, flags);
      },
      [&] {
        const bool is_usual = call.code == zelkretTimeout || call.code == zelkretPosted;
        ZELK_FAILED_AT(call, is_usual ? 5 : 2,
                       "failed to wait on obj %s, reqList %p, nreq %u, creq %p timeout %s, flags 0x%x",
                       object.text().c_str(), static_cast<void*>(records), nreq, static_cast<void*>(creq),
                       timeout_text(timeout).c_str(), flags);
      });
}

#include "platform/text.h"
#include "zelk/calls/ha_call.h"

using namespace qvx::zelk;
using namespace qvx::zelk::ha;

const char* zelkhaRequestTypeTranslate(uint32_t type) {
  constexpr const char* kNames[] = {"zelkhaRequestTypeSend",       "zelkhaRequestTypeRecv",
                                    "zelkhaRequestTypeConnect",    "zelkhaRequestTypeAccept",
                                    "zelkhaRequestTypeDisconnect", "zelkhaRequestTypeEndpClose",
                                    "zelkhaRequestTypeMax"};
  if (type == zelkhaRequestTypeUnknown) return "zelkhaRequestTypeUnknown";
  return type < std::size(kNames) ? kNames[type] : "(uknown)";
}

uint32_t zelkhaInitializeF(const char* func, const char* file, uint32_t line, uint64_t* hctx,
                           uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  if (hctx) *hctx = 0;
  return call.run(
      [&] {
        call.aim_at_library();
        const auto library = zelkFetchGlobal(call.work);
        HA_STARTED(call, "ctx %p, flags 0x%x", static_cast<void*>(hctx), flags);
        check_place(call, hctx, "NULL hctx not allowed");
        const auto layer = std::make_shared<HaContext>(library->first, call.work.caller,
                                                       Configuration(library->settings), flags);
        layer->enter(call.work);
        *hctx = layer->id;
        HA_TRACE(call, 4, "created new ha context hctx %s", layer->text().c_str());
        return uint32_t(zelkretSuccess);
      },
      [&] { HA_FAILED(call, "failed to create ctx %p, flags 0x%x", static_cast<void*>(hctx), flags); });
}

uint32_t zelkhaRegisterF(const char* func, const char* file, uint32_t line, uint64_t hctx, const char* name,
                         uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  return run(
      call, layer,
      [&] {
        HA_STARTED(call, "hctx %p, name '%s', flags 0x%x", layer.pointer(), shown(name), flags);
        layer->enroll(call.work, given(name));
      },
      [&] {
        HA_FAILED(call, "failed to register ctx %s, name '%s', flags 0x%x", layer.text().c_str(), shown(name),
                  flags);
      });
}

uint32_t zelkhaShutdownF(const char* func, const char* file, uint32_t line, uint64_t hctx, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  return call.run(
      [&] {
        layer.look_up(call, true);
        HA_STARTED(call, "ctx %p, flags 0x%x", layer.pointer(), flags);
        layer->shut_down(call.work);
        const Locked hold(call.work, *layer, call.site(__LINE__));
        zelkInternalDestroy(call.work, *layer, flags);
        return uint32_t(zelkretSuccess);
      },
      [&] { HA_FAILED(call, "failed shutdown ctx %s, flags 0x%x", layer.text().c_str(), flags); });
}

uint32_t zelkhaEndpointCreateF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                               uint64_t* hendp, uint64_t context, zelkhaCallback callback, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  if (hendp) *hendp = 0;
  return run(
      call, layer,
      [&] {
        HA_STARTED(call, "ctx %p, endp %p, cookie %p, cback %p, flags 0x%x", layer.pointer(),
                   static_cast<void*>(hendp), reinterpret_cast<void*>(context),
                   reinterpret_cast<void*>(callback), flags);
        check_place(call, hendp, "NULL hendp not allowed");
        *hendp = layer->make_endpoint(call.work, call.work.caller, {context, callback}, flags)->id;
      },
      [&] { HA_FAILED(call, "failed endp create ctx %s, flags 0x%x", layer.text().c_str(), flags); });
}

uint32_t zelkhaEndpointCloseF(const char* func, const char* file, uint32_t line, uint64_t hctx,
                              uint64_t hendp, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  Found<HaEndpoint> endpoint(hendp);
  return run(
      call, layer, endpoint,
      [&] {
        HA_STARTED(call, "hctx %p, hendp %p, flags 0x%x", layer.pointer(), endpoint.pointer(), flags);
        endpoint->close(call.work, flags);
      },
      [&] {
        HA_FAILED(call, "failed to close endpoint ctx %s, endp %s, flags 0x%x", layer.text().c_str(),
                  endpoint.text().c_str(), flags);
      });
}

uint32_t zelkhaPublishF(const char* func, const char* file, uint32_t line, uint64_t hctx, uint64_t hendp,
                        const char* port, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  Found<HaEndpoint> endpoint(hendp);
  return run(
      call, layer, endpoint,
      [&] {
        HA_STARTED(call, "hctx %p, hendp %p, port '%s', flags 0x%x", layer.pointer(), endpoint.pointer(),
                   shown(port), flags);
        if (given(port).empty()) refuse(call, zelkretFail, "cannot resolve a NULL port");
        endpoint->publish(call.work, port);
      },
      [&] {
        HA_FAILED(call, "failed to publish ctx %s, endp %s, port '%s', flags 0x%x", layer.text().c_str(),
                  endpoint.text().c_str(), shown(port), flags);
      });
}

uint32_t zelkhaResolveF(const char* func, const char* file, uint32_t line, uint64_t hctx, uint64_t hendp,
                        const char* host, const char* port, char* haName, uint32_t len, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  Found<HaEndpoint> endpoint(hendp);
  return run(
      call, layer, endpoint,
      [&] {
        HA_STARTED(call, "hctx %p, hendp %p, host '%s', port '%s', haName %p, len %u, flags 0x%x",
                   layer.pointer(), endpoint.pointer(), shown(host), shown(port), static_cast<void*>(haName),
                   len, flags);
        if (given(host).empty() || given(port).empty()) {
          refuse(call, zelkretFail, "cannot resolve for host '%s', port '%s', hctx %s", shown(host),
                 shown(port), layer.text().c_str());
        }
        if (!haName || len == 0) {
          refuse(call, zelkretFail, "nowhere to put resolved name haName %p, len %u",
                 static_cast<void*>(haName), len);
        }
        *haName = '\0';
        qvx::put(haName, len, layer->resolve(call.work, host, port));
      },
      [&] {
        HA_FAILED(call, "failed to resolve ctx %s, host '%s', port '%s', flags 0x%x", layer.text().c_str(),
                  shown(host), shown(port), flags);
      });
}

uint32_t zelkhaMonitorF(const char* func, const char* file, uint32_t line, uint64_t hctx, const char* host,
                        const char* haName, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  return run(
      call, layer,
      [&] {
        HA_STARTED(call, "hctx %p, host '%s', haName '%s', flags 0x%x", layer.pointer(), shown(host),
                   shown(haName), flags);
        if (given(host).empty() || given(haName).empty()) {
          refuse(call, zelkretFail, "cannot resolve for host '%s', haName '%s', hctx %s", shown(host),
                 shown(haName), layer.text().c_str());
        }
        layer->monitor(call.work, host, haName);
      },
      [&] {
        HA_FAILED(call, "failed to resolve ctx %s, host '%s', haName '%s', flags 0x%x", layer.text().c_str(),
                  shown(host), shown(haName), flags);
      });
}

uint32_t zelkhaConnectF(const char* func, const char* file, uint32_t line, uint64_t hctx, uint64_t hendp,
                        const char* host, const char* port, const char* haName, uint64_t cookie,
                        uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  Found<HaEndpoint> endpoint(hendp);
  return run(
      call, layer, endpoint,
      [&] {
        HA_STARTED(call, "hctx %p, hendp %p, host '%s', port '%s', haName '%s', flags 0x%x", layer.pointer(),
                   endpoint.pointer(), shown(host), shown(port), shown(haName), flags);
        if (given(host).empty() || given(port).empty() || given(haName).empty()) {
          refuse(call, zelkretFail, "cannot connect to incomplete address host '%s', port '%s', haName '%s'",
                 shown(host), shown(port), shown(haName));
        }
        endpoint->connect(call.work, {host, haName, port}, cookie);
      },
      [&] {
        HA_FAILED(call, "failed to connect ctx %s, endp %s, host '%s', port '%s', haName '%s', flags 0x%x",
                  layer.text().c_str(), endpoint.text().c_str(), shown(host), shown(port), shown(haName),
                  flags);
      });
}

uint32_t zelkhaAcceptF(const char* func, const char* file, uint32_t line, uint64_t hctx, uint64_t hendp,
                       uint64_t context, zelkhaCallback callback, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  Found<HaEndpoint> endpoint(hendp);
  return run(
      call, layer, endpoint,
      [&] {
        HA_STARTED(call, "hctx %p, hendp %p, cookie %p, cback %p, flags 0x%x", layer.pointer(),
                   endpoint.pointer(), reinterpret_cast<void*>(context), reinterpret_cast<void*>(callback),
                   flags);
        endpoint->accept(call.work, {context, callback});
      },
      [&] {
        HA_FAILED(call, "failed to accept ctx %s, endp %s, flags 0x%x", layer.text().c_str(),
                  endpoint.text().c_str(), flags);
      });
}

uint32_t zelkhaSendF(const char* func, const char* file, uint32_t line, uint64_t hctx, uint64_t hendp,
                     const char* host, const char* haName, const char* port, const void* data, uint32_t len,
                     uint64_t cookie, uint32_t flags) {
  Call call(__func__, func, file, line, flags);
  Found<HaContext> layer(hctx);
  Found<HaEndpoint> endpoint(hendp);
  return run(
      call, layer, endpoint,
      [&] {
        HA_STARTED(
            call,
            "hctx %p, hendp %p, host '%s', haName '%s', port '%s', data %p, len %u, cookie %p, flags 0x%x",
            layer.pointer(), endpoint.pointer(), shown(host), shown(haName), shown(port), data, len,
            reinterpret_cast<void*>(cookie), flags);
        const Destination to{given(host), given(haName), given(port)};
        if (to.host.empty() != to.name.empty() || to.host.empty() != to.port.empty()) {
          refuse(call, zelkretFail,
                 "must supply all parameters for sendto operations, host '%s', haName '%s', port '%s', hendp "
                 "%s",
                 shown(host), shown(haName), shown(port), endpoint.text().c_str());
        }
        if (!data && len > 0) refuse(call, zelkretFail, "cannot send empty buffer buf %p, len %u", data, len);
        endpoint->send(call.work, to, {static_cast<const char*>(data), len}, cookie);
      },
      [&] {
        HA_FAILED(call,
                  "failed to send ctx %s, endp %s, host '%s', haName '%s', port '%s', data %p, len %u, flags "
                  "0x%x",
                  layer.text().c_str(), endpoint.text().c_str(), shown(host), shown(haName), shown(port),
                  data, len, flags);
      });
}

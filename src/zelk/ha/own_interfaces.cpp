#include "zelk/ha/own_interfaces.h"

#include <cstdarg>
#include <memory>
#include <optional>

#include "net/address.h"
#include "platform/text.h"
#include "qvx/clsinet_netdata.h"
#include "zelk/core/failure.h"
#include "zelk/core/trace.h"

namespace qvx::zelk::ha {
namespace {

QVX_PRINTF(4, 5) void write_line(void* work, void*, uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string line = vformat(format, arguments);
  va_end(arguments);
  ZELK_TRACE(*static_cast<const Work*>(work), kFieldHaDaemon, int32_t(level), "%s", line.c_str());
}

std::shared_ptr<clsinetctx> make_network(const Work& work) {
  clscb callbacks = *clskgcbGetDefaultCallbacks();
  callbacks.tracef = write_line;
  callbacks.tracectx = const_cast<Work*>(&work);
  clsinetctx* network = nullptr;
  const uint32_t result =
      clsinet_init(&network, &callbacks, CLSINET_INIT_THREADED | CLSINET_INIT_PROFILE_CACHE);
  if (result != clsretSuccess)
    refuse(work, zelkretFail, "failed to initialize clsinet context ret %u", result);
  return {network, clsinet_term};
}

std::optional<Interface> read(const Work& work, const clsinet_infdata& entry) {
  const auto text = [](const char* part) { return part ? part : ""; };
  const auto address = net::parse_address(text(entry.ip)), subnet = net::parse_address(text(entry.net)),
             mask = net::parse_address(text(entry.mask));
  if (address && subnet && mask)
    return Interface{*address, *subnet, *mask, text(entry.ifname), text(entry.mac)};
  ZELK_TRACE(work, kFieldHaDaemon, 2,
             "failed to add bootstrap information for ip '%s', subnet '%s', mask '%s'", text(entry.ip),
             text(entry.net), text(entry.mask));
  return std::nullopt;
}

std::vector<Interface> find(const Work& work, clsinetctx* network) {
  constexpr const char* kUses[] = {"private", nullptr};
  clsinet_netdata* data = nullptr;
  const uint32_t result = clsinet_GetNetData(network, "*", kUses, nullptr, &data, 0);
  if (result != clsretSuccess) {
    ZELK_TRACE(work, kFieldHaDaemon, 1, "failed to read private interface information ret %u", result);
    return {};
  }
  const std::shared_ptr<clsinet_netdata> owned(
      data, [=](clsinet_netdata* it) { clsinet_FreeNetData(network, it); });
  std::vector<Interface> found;
  for (uint32_t i = 0; i < data->count; ++i) {
    if (auto interface = read(work, *data->interfaces[i])) found.push_back(std::move(*interface));
  }
  ZELK_TRACE(work, kFieldHaDaemon, 3, "completed local interface read of %u interfaces",
             unsigned(found.size()));
  return found;
}

}  // namespace

std::function<InterfaceFinder(const Work&)> make_interface_finder = [](const Work& work) -> InterfaceFinder {
  return [&work, network = make_network(work)] { return find(work, network.get()); };
};

}  // namespace qvx::zelk::ha

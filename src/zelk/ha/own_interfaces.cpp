/*
 * Reads the private network interfaces of this host through clsinet and turns them into
 * `Interface` entries. `make_interface_finder` opens one network context and returns a function
 * that keeps it and reads the list anew at each call. Contexts and lists are held in shared
 * pointers that give them back to clsinet. `work` is kept by address only, both as the context of
 * the trace callback and in the finder, so it must outlive them.
 */
#include "zelk/ha/own_interfaces.h"

#include <cstdarg>
#include <optional>
#include <utility>

#include "net/address.h"
#include "platform/text.h"
#include "zelk/core/failure.h"
#include "zelk/core/trace.h"

namespace qvx::zelk::ha {
namespace {

// Formats the text first and hands it on as an argument of "%s", so a percent sign in the finished
// line is not taken for a format again.
QVX_PRINTF(4, 5) void write_line(void* work, void*, uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string line = vformat(format, arguments);
  va_end(arguments);
  ZELK_TRACE(*static_cast<const Work*>(work), kFieldHaDaemon, int32_t(level), "%s", line.c_str());
}

std::optional<Interface> read(const Work& work, const clsinet_infdata& entry) {
  const auto text = [](const char* part) { return part ? part : ""; };
  const auto address = net::parse_address(text(entry.ip)), subnet = net::parse_address(text(entry.net)),
             mask = net::parse_address(text(entry.mask));
  // All three addresses must parse, while a missing name or MAC merely becomes an empty text. A
  // bad entry is traced and left out, and the others still count.
  if (address && subnet && mask)
    return Interface{*address, *subnet, *mask, text(entry.ifname), text(entry.mac)};
  ZELK_TRACE(work, kFieldHaDaemon, 2,
             "failed to add bootstrap information for ip '%s', subnet '%s', mask '%s'", text(entry.ip),
             text(entry.net), text(entry.mask));
  return std::nullopt;
}

std::vector<Interface> find(const Work& work, const std::shared_ptr<clsinetctx>& network) {
  std::shared_ptr<clsinet_netdata> data;
  if (const uint32_t result = find_private(network, data)) {
    ZELK_TRACE(work, kFieldHaDaemon, 1, "failed to read private interface information ret %u", result);
    return {};
  }
  std::vector<Interface> found;
  for (uint32_t i = 0; i < data->count; ++i) {
    if (auto interface = read(work, *data->interfaces[i])) found.push_back(std::move(*interface));
  }
  ZELK_TRACE(work, kFieldHaDaemon, 3, "completed local interface read of %u interfaces",
             unsigned(found.size()));
  return found;
}

}  // namespace

uint32_t start_network(const Work& work, uint32_t flags, std::shared_ptr<clsinetctx>& network) {
  clscb callbacks = *clskgcbGetDefaultCallbacks();
  callbacks.tracef = write_line;
  callbacks.tracectx = const_cast<Work*>(&work);
  clsinetctx* made = nullptr;
  const uint32_t result = clsinet_init(&made, &callbacks, flags);
  // Only a context that was really made gets an owner; after a failure `network` stays as the
  // caller had it.
  if (result == clsretSuccess) network = {made, clsinet_term};
  return result;
}

uint32_t find_private(const std::shared_ptr<clsinetctx>& network, std::shared_ptr<clsinet_netdata>& found) {
  constexpr const char* kUses[] = {"private", nullptr};
  clsinet_netdata* data = nullptr;
  const uint32_t result = clsinet_GetNetData(network.get(), "*", kUses, nullptr, &data, 0);
  // The deleter holds its own copy of `network`, so the context can't end before the list that was
  // read from it is freed.
  if (result == clsretSuccess)
    found = {data, [=](clsinet_netdata* it) { clsinet_FreeNetData(network.get(), it); }};
  return result;
}

std::function<InterfaceFinder(const Work&)> make_interface_finder = [](const Work& work) -> InterfaceFinder {
  std::shared_ptr<clsinetctx> network;
  // Without a context there is no finder at all, whereas a read that fails later gives an empty
  // list and is tried afresh at the next call.
  if (const uint32_t result =
          start_network(work, CLSINET_INIT_THREADED | CLSINET_INIT_PROFILE_CACHE, network))
    refuse(work, zelkretFail, "failed to initialize clsinet context ret %u", result);
  return [&work, network, was_told = false]() mutable {
    auto found = find(work, network);
    // `was_told` is set at the first empty result and never reset, so repeated calls don't fill
    // the trace with this line.
    if (found.empty() && !std::exchange(was_told, true))
      ZELK_TRACE(work, kFieldHaDaemon, 0, "this host is on none of the cluster's private networks yet");
    return found;
  };
};

}  // namespace qvx::zelk::ha

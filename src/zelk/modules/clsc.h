#pragma once

#include <atomic>
#include <chrono>

#include "zelk/engine/module.h"

// What the multiplexer needs to know of the message layer: how its names are written.

namespace qvx::zelk {

/// Who is at an end of a connection: what the attribute "clsc.id" gives.
struct ClscId {
  uint32_t process = 0, uid = 0, peer_uid = 0;
  uint32_t connection = 0;  ///< endpoints only
};
static_assert(sizeof(ClscId) == 16);
std::string zelkmodClscFormatId(const ClscId& id);

/// "clsc://(ADDRESS=(PROTOCOL=tcp)(HOST=h)(PORT=p))" as the transports write it: "tcp://h:p".
std::string zelkmodClscAddressToNative(const Work& work, std::string_view name);

/// The name for a transport ("tcp"), a host and a port; refused when it doesn't fit `room` bytes.
std::string zelkmodClscAddressFromParts(const Work& work, std::string_view type, std::string_view host,
                                        std::string_view port, const ClscId& id, size_t room);

/// For modules that serve such names: takes apart what follows "clsc://".
void zelkmodClscSplitName(Work& work, Module& module, const char* rest, const char* type, NameParts& parts);

/// The one transport that there is for such names.
constexpr std::string_view kClscTransport = "tcp";

/// How long a new peer may take to introduce itself.
inline std::atomic<std::chrono::milliseconds> clsc_patience{std::chrono::seconds(30)};

}  // namespace qvx::zelk

#pragma once

#include "qvx/zelkha.h"
#include "zelk/calls/call.h"
#include "zelk/ha/ha_context.h"

// What the calls on the high-availability layer share.

namespace qvx::zelk::ha {

inline std::string given(const char* text) { return text ? text : ""; }

/// A call on the layer.
template <class Body, class Report>
uint32_t run(Call& call, Found<HaContext>& layer, const Body& body, const Report& report) {
  return call.run(
      [&] {
        layer.look_up(call);
        body();
        return uint32_t(zelkretSuccess);
      },
      report);
}

/// A call on an object of the layer.
template <class Kind, class Body, class Report>
uint32_t run(Call& call, Found<HaContext>& layer, Found<Kind>& object, const Body& body,
             const Report& report) {
  const auto found = [&] {
    object.look_up(call);
    body();
  };
  return run(call, layer, found, report);
}

inline void check_place(const Call& call, const uint64_t* handle, const char* message) {
  if (!handle) refuse(call, zelkretInvalidObject, "%s", message);
}

}  // namespace qvx::zelk::ha

// The lines of these functions belong to the layer.
#define HA_TRACE(call, level, ...)                                                                 \
  ZELK_WRITE(trace, (call).work, kFieldHa, level, (Site{(call).site(0).func, "zelkha", __LINE__}), \
             __VA_ARGS__)
#define HA_STARTED(call, ...) HA_TRACE(call, 5, "started with " __VA_ARGS__)
#define HA_FAILED(call, ...)                                                                        \
  ZELK_WRITE(trace_code, (call).work, kFieldHa, 2, (Site{(call).site(0).func, "zelkha", __LINE__}), \
             (call).code, __VA_ARGS__)

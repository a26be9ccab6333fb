#pragma once

#include <array>

#include "zelk/engine/module.h"

// The module "zelk": endpoints whose ports have names. One of two ways leads to them.

namespace qvx::zelk {

/// Names of the type "zelk" go straight over TCP.
std::span<const ModuleRow> zelk_rows();

/// Names of the type "zelkha" go the same way ...
std::span<const ModuleRow> zelkha_pass_through_rows();

/// ... or over the high-availability layer.
std::span<const ModuleRow> zelkha_rows();

// For both ways.

/// The port's name for those who give none.
std::string zelkmodZelkUniqueName();

void zelkmodZelkTraceCompleted(const Work& work, const Request& request);
void zelkmodZelkDumpGlobal(const Work& work);

/// What contexts show of the layer.
constexpr std::array<Attribute, 9> layer_attributes(Attribute::Accessor access) {
  return {{
      {"haName", zelktypeString, 256, access},
      {"haBootstrap", zelktypeString, 256, access},
      {"haHoldTime", zelktypeNumber, 4, access},
      {"haRetryTime", zelktypeNumber, 4, access},
      {"haSendTime", zelktypeNumber, 4, access},
      {"haAckTime", zelktypeNumber, 4, access},
      {"haInterfaceTime", zelktypeNumber, 4, access},
      {"haConnectTime", zelktypeNumber, 4, access},
      {"haDisconnectTime", zelktypeNumber, 4, access},
  }};
}

/// A call with the attribute's own kind of value, where it names none.
inline AttributeCall typed(const Attribute& attribute, AttributeCall call) {
  if (call.kind == zelktypeNative) call.kind = attribute.kind;
  return call;
}

}  // namespace qvx::zelk

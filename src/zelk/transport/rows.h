/*
 * Declares the transport rows; with it, tcp.cpp's const kTcp gets external linkage.
 */
#pragma once

#include "zelk/transport/transport.h"

namespace qvx::zelk {

extern const Transport kTcp, kIpc, kNamedPipe, kUdp, kIcmp, kMulticast, kInterface;

}  // namespace qvx::zelk

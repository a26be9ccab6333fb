#pragma once

#include <string>

#include "diag/tracer.h"

namespace qvx {

/// Trace output of the streams below the message layer, which has a file and a level of its own: 1 streams
/// that are opened and closed, 2 every transfer. Level 0 writes nothing.
Tracer& network_tracer();

constexpr const char* kNetworkTraceFile = "clscns";

/// Sets the level, for one caller at a time. Above 0 the lines go to "clscns_PID.trc" in the directory, with
/// up to four older copies of 15 million bytes. False when the file cannot be opened: all stays as it was.
bool trace_network(uint32_t level, const std::string& directory);

}  // namespace qvx

#define NETWORK_TRACE(level, ...) QVX_TRACE(::qvx::network_tracer(), level, __VA_ARGS__)

#pragma once

#include "diag/tracer.h"

namespace qvx {

/// Trace output of the whole message layer. Levels: 0 errors, 1 failures of peers, 2 what is made and ended,
/// 3 calls. Never destroyed: any thread may trace at any time.
Tracer& message_tracer();

}  // namespace qvx

#define MSG_TRACE(level, ...) QVX_TRACE(::qvx::message_tracer(), level, __VA_ARGS__)

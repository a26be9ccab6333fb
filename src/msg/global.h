#pragma once

#include "qvx/clsc.h"

namespace qvx {

/// What all contexts of the process share: the trace output. The first context decides on the writer; the
/// last one ends it. Answers a status.
uint32_t open_message_global(clsctracefn trace, void* argument);
void close_message_global();

}  // namespace qvx

#pragma once

#include "base/exception_context.h"

namespace qvx {

/// Delivers the thread's newest error to the innermost try statement that can take it.
[[noreturn]] void clskSignal(clskThr& thread);

}  // namespace qvx

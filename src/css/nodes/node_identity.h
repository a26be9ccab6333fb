#pragma once

#include "qvx/export.h"

namespace qvx::css {

/// Appends a line with date and time to "clsz_HOST.trc" in the log folder below QVX_VOREL_HOME, if there is
/// one. A clsuwriter.
int write_identity_trace(void*, const char* format, ...) QVX_PRINTF(2, 3);

}  // namespace qvx::css

#pragma once

#include "osd/error.h"
#include "qvx/scls.h"

namespace qvx {

inline bool is_valid(const scls_meta_ctx* context) { return context && context->initialised == 1; }

/// The check at the start of an operation: there is an error record, and the context is valid; else the
/// record tells it under the operation's own labels.
inline bool usable(const scls_meta_ctx* context, slosError* error, const char* location,
                   const char* text = "invalid ctx", const char* operation = "badarg") {
  if (!error) return false;
  if (!is_valid(context)) fail(error, kMisuse, 0, operation, location, "%s", text);
  return is_valid(context);
}

}  // namespace qvx

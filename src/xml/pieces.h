#pragma once

#include <string_view>

#include "xml/call_trace.h"

namespace qvx {

/// Traces a text in pieces of `size` characters, each full one with "[cont]" behind it.
inline void trace_in_pieces(const TraceTarget& target, const char* function, std::string_view text,
                            size_t size) {
  for (; text.size() >= size; text.remove_prefix(size)) {
    clsxutil_Tprintf(target.cb, function, target.component, target.level, "%.*s[cont]", int(size),
                     text.data());
  }
  if (text.empty()) return;
  clsxutil_Tprintf(target.cb, function, target.component, target.level, "%.*s", int(text.size()),
                   text.data());
}

}  // namespace qvx

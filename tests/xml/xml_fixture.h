#pragma once

#include <cstdarg>
#include <string>

#include "qvx/clscb.h"
#include "qvx/export.h"

namespace qvx::xml_test {

/// A callback record that keeps its traces, each with a "|" behind it.
struct Traces {
  Traces() : callbacks(*clskgcbGetDefaultCallbacks()) {
    callbacks.tracef = keep;
    callbacks.tracectx = this;
  }

  clscb callbacks;
  std::string text;

 private:
  QVX_PRINTF(4, 5) static void keep(void* traces, void*, uint32_t, const char* format, ...) {
    char line[5000];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    static_cast<Traces*>(traces)->text.append(line).append("|");
  }
};

}  // namespace qvx::xml_test

#pragma once

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstdio>
#include <string>

#include "qvx/clscb.h"
#include "qvx/clsk.h"

namespace qvx {

[[noreturn]] inline void throw_code(uint32_t code) {
  clskThrowCodeFunc("ruvo", "TEST", "throw_code", "1", code, 0);
}

/// A started exception layer that logs to standard error.
class ExceptionLayer : public testing::Test {
 protected:
  ExceptionLayer() {
    clscb callbacks = *clskgcbGetDefaultCallbacks();
    callbacks.logf = log;
    clskInit(1, &callbacks, nullptr);
  }
  ~ExceptionLayer() override { clskTerm(); }

 private:
  QVX_PRINTF(2, 3) static void log(void*, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::vfprintf(stderr, format, arguments);
    va_end(arguments);
  }
};

/// The name and message of what `body` throws; empty when it throws nothing.
template <class Body>
std::string thrown_by(const Body& body) {
  std::string error;
  clskTry { body(); }
  clskCatchAll {
    error = clskThrGetEx();
    if (const char* message = clskThrGetMsg()) error += std::string(" ") + message;
  }
  clskEndTry;
  return error;
}

}  // namespace qvx

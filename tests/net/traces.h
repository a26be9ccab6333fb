/*
 * Gives tests a context whose trace lines are gathered in one string, each with its level in
 * front.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstdarg>
#include <string>

#include "net/context.h"
#include "platform/text.h"

namespace qvx::net {

/// Collects the traces of a context.
struct Traces {
  QVX_PRINTF(4, 5) static void write(void* traces, void*, uint32_t level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    static_cast<Traces*>(traces)->lines += std::to_string(level) + " " + vformat(format, arguments) + "\n";
    va_end(arguments);
  }

  // The context keeps a pointer to this object, which must stay in place until the caller ends the
  // context with clsinet_term().
  clsinetctx* context() {
    clscb callbacks = {};
    callbacks.tracef = write;
    callbacks.tracectx = this;
    clsinetctx* made = nullptr;
    EXPECT_EQ(clsinet_init(&made, &callbacks, 0), 0u);
    // Drops what clsinet_init() has traced, so that tests see only their own lines.
    lines.clear();
    return made;
  }

  std::string lines;
};

}  // namespace qvx::net

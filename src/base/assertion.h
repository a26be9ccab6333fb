#pragma once

namespace qvx {

/// Reports a mistake that the process cannot go on from, and aborts it; also in builds without assertions.
[[noreturn]] void assertion_failed(const char* expression, const char* source, int line);

/// The same for want of memory, in layers whose callers have no answer to that.
[[noreturn]] void out_of_memory(const char* function);

}  // namespace qvx

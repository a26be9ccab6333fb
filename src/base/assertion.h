#pragma once

namespace qvx {

/// Reports a mistake that the process cannot go on from, and aborts it; also in builds without assertions.
[[noreturn]] void assertion_failed(const char* expression, const char* source, int line);

}  // namespace qvx

#pragma once

namespace qvx {

/// Prints a caller's mistake to standard error.
void report_failed_check(const char* expression, const char* source, int line);

}  // namespace qvx

/// Check arguments in every build. After a failed check, which is printed with its place, the function
/// returns `result`.
#define CLSX_CHECK(condition, text, result)                      \
  do {                                                           \
    if (!(condition)) {                                          \
      ::qvx::report_failed_check(text, __FILE_NAME__, __LINE__); \
      return result;                                             \
    }                                                            \
  } while (0)
#define CLSX_REQUIRE(condition, result) CLSX_CHECK(condition, "(" #condition ")", result)
#define CLSX_REQUIRE_POINTER(pointer, result) CLSX_CHECK(pointer, "(((void *)0) != " #pointer ")", result)

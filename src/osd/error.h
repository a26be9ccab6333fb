#pragma once

#include <system_error>

#include "qvx/export.h"
#include "qvx/slos.h"

namespace qvx {

/// Categories of an error record.
constexpr int32_t kMisuse = -1;      ///< bad argument, invalid context, limits: no error number
constexpr int32_t kSystemCall = -2;  ///< the kernel refused
constexpr int32_t kAccountLookup = 1234;

/// Fills a caller's record, if there is one, and answers 1, the result code of a failure. Labels are cut to
/// their fields.
int fail(slosError* error, int32_t category, int oserr, const char* operation, const char* location);
int fail(slosError* error, int32_t category, int oserr, const char* operation, const char* location,
         const char* format, ...) QVX_PRINTF(6, 7);

/// The same for what `platform/` throws: the number is that of the failure.
int fail(slosError* error, const std::system_error& failure, const char* operation, const char* location);

/// How an operation names a step that the machine may refuse.
struct Label {
  int32_t category;
  const char *operation, *location, *text;
};
int fail(slosError* error, const std::system_error& failure, const Label& label);

/// The same when memory ran out.
int no_memory(slosError* error);

/// The operating system's text for an error number; empty when it has none.
const char* system_message(uint32_t oserr);

}  // namespace qvx

#include "osd/error.h"

#include <cerrno>
#include <cstdarg>
#include <cstddef>
#include <cstdio>
#include <cstring>

#include "platform/text.h"

static_assert(sizeof(slosError) == 216 && offsetof(slosError, oserr) == 212);

namespace qvx {

int fail(slosError* error, int32_t category, int oserr, const char* operation, const char* location) {
  if (!error) return 1;
  *error = {};
  error->category = category;
  error->oserr = uint32_t(oserr);
  put(error->operation, sizeof error->operation, operation);
  put(error->location, sizeof error->location, location);
  return 1;
}

int fail(slosError* error, int32_t category, int oserr, const char* operation, const char* location,
         const char* format, ...) {
  fail(error, category, oserr, operation, location);
  if (!error) return 1;
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(error->other, sizeof error->other, format, arguments);
  va_end(arguments);
  return 1;
}

int fail(slosError* error, const std::system_error& failure, const char* operation, const char* location) {
  return fail(error, kSystemCall, failure.code().value(), operation, location, "%s", failure.what());
}

int fail(slosError* error, const std::system_error& failure, const Label& label) {
  const int number = label.category == kMisuse ? 0 : failure.code().value();
  return fail(error, label.category, number, label.operation, label.location, "%s", label.text);
}

int no_memory(slosError* error) {
  return fail(error, kSystemCall, ENOMEM, "malloc", "nomem", "out of memory");
}

const char* system_message(uint32_t oserr) {
  const char* const text = ::strerrordesc_np(int(oserr));
  return text ? text : "";
}

}  // namespace qvx

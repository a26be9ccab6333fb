#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "platform/text.h"
#include "resapi/status_query.h"

static_assert(sizeof(vorel_qstatctx) == 320, "daemons allocate it with the size of vorel_qstat_qsize()");

namespace qvx {

namespace {

/// Formats a line as it goes out: cut where it must be, but never without its end.
std::string output_line(const char* format, va_list arguments) QVX_PRINTF(1, 0);
std::string output_line(const char* format, va_list arguments) {
  constexpr size_t kLongest = 1023;
  std::string text = vformat(format, arguments);
  if (text.size() <= kLongest) return text;
  const bool ends_line = text.back() == '\n';
  text.resize(kLongest);
  if (ends_line) text.back() = '\n';
  return text;
}

uint8_t write(vorel_qstatctx* query, bool error, const std::string& text) {
  query->output_stopped = query->output(query->output_argument, error, text.c_str(), uint32_t(text.size()));
  return query->output_stopped;
}

}  // namespace

void vorel_qstat_printf(vorel_qstatctx* query, const char* format, ...) {
  if (query->output_stopped) return;
  va_list arguments;
  va_start(arguments, format);
  write(query, false, output_line(format, arguments));
  va_end(arguments);
}

std::string stored_name(std::string_view name) {
  std::string stored(name);
  std::replace(stored.begin(), stored.end(), '.', '!');
  return stored;
}

std::string printed_name(std::string_view stored) {
  std::string name(stored);
  std::replace(name.begin(), name.end(), '!', '.');
  return name;
}

}  // namespace qvx

using namespace qvx;

uint8_t vorel_qstat_eprintf(vorel_qstatctx* query, const char* format, ...) try {
  va_list arguments;
  va_start(arguments, format);
  const uint8_t result = write(query, true, output_line(format, arguments));
  va_end(arguments);
  return result;
} catch (const std::bad_alloc&) {
  return 1;
}

uint8_t vorel_qstat_defout(void*, uint32_t error, const char* text, uint32_t) {
  std::fputs(text, error ? stderr : stdout);
  return 0;
}

void vorel_qstat_msgf(void) {}

uint32_t vorel_qstat_init(vorel_qstatctx* query, qvx_registry* registry) try {
  *query = {};
  query->output = vorel_qstat_defout;
  if (!registry) return 0;
  query->callers_registry = 1;
  query->registry = registry;
  const uint32_t status = read_key(query, kStateKey).status;
  if (status == 0) {
    query->main_key = registry;
    return 0;
  }
  vorel_qstat_printf(query, "Failed to open PEGRA main key rc = %d\n", int(status));
  vorel_qstat_printf(query, "vorel_qstat_init: error in PEGRA init: %d", 1);
  query->main_key_failed = 1;
  return 0;
} catch (const std::bad_alloc&) {
  query->main_key_failed = 1;
  return 0;
}

uint32_t vorel_qstat_term(vorel_qstatctx* query) {
  std::free(query->names);
  query->names = nullptr;
  query->capacity = 0;
  query->resnum_vorel_qstatctx = 0;
  query->main_key = nullptr;
  return 0;
}

#include <syslog.h>

#include <memory>

#include "osd/error.h"
#include "platform/host_paths.h"
#include "platform/system_log.h"
#include "platform/text.h"
#include "qvx/sclsemlog.h"

using namespace qvx;

struct sclsemlog {
  SystemLog log;
  int facility;
};

namespace {

constexpr int32_t kEventLog = 1;  // category of its failures
constexpr size_t kMostText = 1023;

int severity(uint32_t level) {
  if (level <= 2 || level > 8) return LOG_INFO;
  return level <= 4 ? LOG_WARNING : LOG_ERR;
}

}  // namespace

sclsemlog* sclsemlog_open(slosError* error, const char*, uint32_t, int32_t selector) try {
  return new sclsemlog{SystemLog(host_paths.system_log),
                       selector == SCLSEMLOG_SYSTEM ? LOG_DAEMON : LOG_USER};
} catch (const std::system_error& failure) {
  fail(error, kEventLog, failure.code().value(), "RegisterEventSource", "sclsemlog_open");
  return nullptr;
} catch (const std::bad_alloc&) {
  no_memory(error);
  return nullptr;
}

int sclsemlog_logVA(sclsemlog* log, slosError* error, uint32_t level, const char* format,
                    va_list arguments) try {
  if (!log) return 0;
  const std::string text = vformat(format, arguments).substr(0, kMostText);
  log->log.write(log->facility | severity(level), "QvxClsem", text);
  return 0;
} catch (const std::system_error&) {
  return fail(error, kEventLog, 0, "ReportEvent", "sclsemlog_logVA");
} catch (const std::bad_alloc&) {
  return no_memory(error);
}

int sclsemlog_log(sclsemlog* log, slosError* error, uint32_t level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int result = sclsemlog_logVA(log, error, level, format, arguments);
  va_end(arguments);
  return result;
}

int sclsemlog_close(sclsemlog* log, slosError*) {
  delete log;
  return 0;
}

#include "platform/time_service.h"

#include <sys/stat.h>

#include <algorithm>
#include <system_error>

#include "platform/folder.h"
#include "platform/kernel_file.h"
#include "platform/text.h"

namespace qvx {

namespace {

/// The name of a process that belongs to the system; empty for those of ordinary users and for what has
/// ended.
std::string service_name(const std::string& process) try {
  constexpr uid_t kFirstOrdinaryUser = 1000;
  struct stat status {};
  if (::stat(process.c_str(), &status) != 0 || status.st_uid >= kFirstOrdinaryUser) return "";
  return read_kernel_file(process + "/comm");
} catch (const std::system_error& failure) {
  if (failure.code().value() == ENOENT || failure.code().value() == ESRCH) return "";
  throw;
}

}  // namespace

bool time_service_runs() {
  // The kernel keeps 15 characters.
  constexpr std::string_view kServices[] = {"chronyd\n", "ntpd\n", "systemd-timesyn\n"};
  for (const std::string& entry : names_in("/proc")) {
    if (!is_digit(entry[0])) continue;
    if (std::ranges::find(kServices, service_name("/proc/" + entry)) != std::end(kServices)) return true;
  }
  return false;
}

}  // namespace qvx

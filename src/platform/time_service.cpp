#include "platform/time_service.h"

#include <sys/stat.h>

#include <algorithm>
#include <fstream>

#include "platform/folder.h"
#include "platform/text.h"

namespace qvx {

bool time_service_runs() {
  constexpr uid_t kFirstOrdinaryUser = 1000;
  constexpr std::string_view kServices[] = {"chronyd", "ntpd", "systemd-timesyn"};  // 15 characters at most
  for (const std::string& entry : names_in("/proc")) {
    const std::string process = "/proc/" + entry;
    struct stat status {};
    if (!is_digit(entry[0]) || ::stat(process.c_str(), &status) != 0) continue;
    std::string name;
    std::getline(std::ifstream(process + "/comm"), name);
    if (status.st_uid < kFirstOrdinaryUser && std::ranges::find(kServices, name) != std::end(kServices)) {
      return true;
    }
  }
  return false;
}

}  // namespace qvx

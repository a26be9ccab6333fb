#include "diag/init_file.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <string_view>
#include <system_error>

#include "platform/text.h"
#include "qvx/clsd.h"

namespace qvx {
namespace {

/// Stores the value of a key. Says whether there is such a key.
bool store(InitFile& settings, std::string_view key, std::string_view value) {
  const auto number = [&] { return int32_t(std::strtol(std::string(value).c_str(), nullptr, 10)); };
  if (value.ends_with(';')) value.remove_suffix(1);
  if (key == "mesg_logging_level") {
    settings.logging_level = number();
  } else if (key == "comploglvl") {
    settings.log_levels = value;
  } else if (key == "comptrclvl") {
    settings.trace_levels = value;
  } else if (key == "logbufsize") {
    settings.waiting_lines = number();
  } else {
    return false;
  }
  return true;
}

}  // namespace

InitFile read_init_file(const std::string& path) {
  InitFile settings;
  std::ifstream file(path);
  if (!file) {
    const int error = errno;
    settings.readable = error == ENOENT;
    if (!settings.readable) {
      clsdwrft("WARNING: Failed to open init file [%s][%s]", path.c_str(),
               std::generic_category().message(error).c_str());
    }
    return settings;
  }
  for (std::string line; std::getline(file, line);) {
    if (line.empty() || line[0] == '#') continue;
    const std::string_view text = line;
    const size_t equals = text.find('=');
    if (equals == text.npos) {
      clsdwrf("WARNING: Invalid parameter string <%s>", line.c_str());
    } else if (!store(settings, trim(text.substr(0, equals)), trim(text.substr(equals + 1)))) {
      clsdwrf("WARNING: Invalid parameter <%s>", line.c_str());
    }
  }
  return settings;
}

}  // namespace qvx

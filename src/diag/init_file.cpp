/*
 * Reads a settings file of "key=value" lines into an InitFile. The whole text is loaded first,
 * then split into lines, and store puts each known key into its field; a key that occurs twice
 * keeps its last value. Lines that can't be used cause a warning and don't stop the rest.
 */
#include "diag/init_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdlib>
#include <string_view>
#include <system_error>

#include "platform/regular_file.h"
#include "platform/text.h"
#include "qvx/clsd.h"

namespace qvx {
namespace {

/// Stores the value of a key. Says whether there is such a key.
bool store(InitFile& settings, std::string_view key, std::string_view value) {
  // The view has no terminator of its own, so strtol gets a copy. Text without leading digits
  // gives 0, which still counts as a setting: "logbufsize=x" stores 0.
  const auto number = [&] { return int32_t(std::strtol(std::string(value).c_str(), nullptr, 10)); };
  // Drops one closing semicolon, so "A:1;B:2;" is stored as "A:1;B:2".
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

struct Content {
  std::string text;
  bool is_public;  ///< everybody may read it
};

/// What the file holds; nothing, with the reason in errno, when it cannot be read.
std::optional<Content> read_content(const std::string& path) {
  constexpr size_t kMost = 1'000'000;  // more can't be settings
  const UniqueFd file = open_regular_file(AT_FDCWD, path.c_str(), O_RDONLY);
  struct stat status;
  if (!file || ::fstat(file.get(), &status) != 0) return std::nullopt;
  std::string text;
  char part[4096];
  // The limit is checked before each read, so the text may pass it by less than one part; what
  // follows is ignored.
  while (text.size() < kMost) {
    const ssize_t count = ::read(file.get(), part, sizeof part);
    if (count < 0) return std::nullopt;
    if (count == 0) break;
    text.append(part, size_t(count));
  }
  return Content{std::move(text), (status.st_mode & S_IROTH) != 0};
}

}  // namespace

InitFile read_init_file(const std::string& path) {
  InitFile settings;
  const auto content = read_content(path);
  if (!content) {
    // Saved at once, since later calls may change errno.
    const int error = errno;
    // A missing file is normal and gives the defaults without a warning; EACCES, for instance,
    // makes it unreadable and is reported.
    settings.readable = error == ENOENT;
    if (!settings.readable) {
      clsdwrft("WARNING: Failed to open init file [%s][%s]", path.c_str(),
               std::generic_category().message(error).c_str());
    }
    return settings;
  }
  int number = 0;
  for (std::string_view rest = content->text; !rest.empty();) {
    const std::string_view line = take_field(rest, '\n');
    // Counted before comments and empty lines are skipped, so the number in a warning matches the
    // file.
    ++number;
    // Only a "#" in the first column starts a comment; an indented one is treated as a setting.
    if (line.empty() || line[0] == '#') continue;
    // What a private file says stays out of the log.
    const std::string shown = content->is_public ? std::string(line) : format("line %d", number);
    // The first "=" separates, so a value may contain more of them.
    const size_t equals = line.find('=');
    if (equals == line.npos) {
      clsdwrf("WARNING: Invalid parameter string <%s>", shown.c_str());
    } else if (!store(settings, trim(line.substr(0, equals)), trim(line.substr(equals + 1)))) {
      clsdwrf("WARNING: Invalid parameter <%s>", shown.c_str());
    }
  }
  return settings;
}

}  // namespace qvx

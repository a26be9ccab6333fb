#include "diag/places.h"

#include <filesystem>

#include "diag/service.h"
#include "qvx/clsd_settings.h"

namespace qvx {
namespace {

constexpr size_t kLongestName = 127;

struct Output {
  LogFile& file;
  int32_t already_set;
};

Output output_of(Outputs& outputs, FileKind kind) {
  switch (kind) {
    case FileKind::log:
      return {outputs.log, -7};
    case FileKind::trace:
      return {outputs.trace, -5};
    default:
      return {outputs.alert, -9};
  }
}

}  // namespace

int32_t set_place(FileKind kind, std::string_view directory, const char* name, bool append,
                  size_t longest_directory) try {
  Service* const service = Service::running();
  if (!service) return -4;
  const auto [file, already_set] = output_of(service->outputs(), kind);
  if (file.state() != LogFile::State::none) return already_set;
  if (!Service::in_settings() || !name) return -1;
  if (std::string_view(name).size() > kLongestName || directory.size() > longest_directory) return -12;
  file.set_place(FilePlace::in(directory, kind, name, append));
  return 0;
} catch (const std::bad_alloc&) {
  Service::current().lose_setting();
  return -1;
} catch (const std::filesystem::filesystem_error&) {  // there is no current directory
  return -1;
}

}  // namespace qvx

using namespace qvx;

int32_t clsdset_logloc(const char* directory, const char* name, int append) {
  return set_place(FileKind::log, directory ? directory : "", name, append != 0, kLongestDirectory);
}
int32_t clsdset_traceloc(const char* directory, const char* name, int append) {
  return set_place(FileKind::trace, directory ? directory : "", name, append != 0, kLongestDirectory);
}
int32_t clsdset_alertloc(const char* directory, const char* name) {
  return set_place(FileKind::alert, directory ? directory : "", name, true, kLongestDirectory);
}

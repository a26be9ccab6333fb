#include "diag/log_store.h"

#include <filesystem>

#include "platform/text.h"

namespace qvx {

FilePlace FilePlace::in(std::string_view directory, FileKind kind, std::string_view name, bool append) {
  std::filesystem::path place = directory;
  if (directory.empty()) {
    place = std::filesystem::current_path();
  } else if (place.is_relative()) {
    place = std::filesystem::current_path() / place;
  }
  if (name.starts_with('/')) name.remove_prefix(name.rfind('/') + 1);  // it would lead out of the directory
  return {kind, place.string(), std::string(name), append};
}

std::string FilePlace::file_name(unsigned number) const {
  std::string result = kind == FileKind::alert ? "alert" + name : name;
  if (number > 0) result += std::to_string(number);
  return result + (kind == FileKind::trace ? ".trc" : ".log");
}

std::string FilePlace::path(unsigned number) const { return directory + "/" + file_name(number); }

std::string FilePlace::copy_of(const std::string& live, unsigned number) const {
  const std::string base = live.substr(0, live.size() - 3);
  return base + format("%c%02u", kind == FileKind::trace ? 't' : 'l', number);
}

std::vector<std::string> FilePlace::names_to_rotate(
    const std::string& live, uint32_t copies, const std::function<bool(const std::string&)>& exists) const {
  std::vector<std::string> names{live};
  do {
    names.push_back(copy_of(live, unsigned(names.size())));
  } while (names.size() <= copies && exists(names.back()));
  return names;
}

}  // namespace qvx

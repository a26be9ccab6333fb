#include "platform/state_dir.h"

#include <sys/auxv.h>
#include <sys/stat.h>

#include "platform/environment.h"

namespace qvx {

std::string state_dir() {
  const bool has_more_rights = ::getauxval(AT_SECURE) != 0;
  const auto chosen = has_more_rights ? std::nullopt : env("QVX_STATE_DIR");
  return chosen.value_or("/var/lib/qvxruvogen11");
}

std::string state_folder(const char* name, mode_t mode) {
  const std::string top = state_dir();
  const std::string folder = top + "/" + name;
  ::mkdir(top.c_str(), 0755);
  // The umask may have taken bits away; only who made the folder sets them.
  if (::mkdir(folder.c_str(), mode) == 0) ::chmod(folder.c_str(), mode);
  return folder;
}

}  // namespace qvx

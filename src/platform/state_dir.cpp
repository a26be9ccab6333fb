#include "platform/state_dir.h"

#include <sys/stat.h>

#include "platform/environment.h"

namespace qvx {

std::string state_dir() { return env("QVX_STATE_DIR").value_or("/var/lib/qvxruvogen11"); }

std::string state_folder(const char* name, mode_t mode) {
  const std::string top = state_dir();
  const std::string folder = top + "/" + name;
  ::mkdir(top.c_str(), 0755);
  // The umask may have taken bits away; only who made the folder sets them.
  if (::mkdir(folder.c_str(), mode) == 0) ::chmod(folder.c_str(), mode);
  return folder;
}

}  // namespace qvx

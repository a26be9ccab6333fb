#include "platform/state_dir.h"

#include <sys/stat.h>

#include "platform/environment.h"

namespace qvx {

namespace {

/// The umask may have taken bits away; only who made the folder sets them.
void make_if_missing(const std::string& folder, mode_t mode) {
  if (::mkdir(folder.c_str(), mode) == 0) ::chmod(folder.c_str(), mode);
}

}  // namespace

std::string state_dir() { return env("QVX_STATE_DIR").value_or("/var/lib/qvxruvogen11"); }

std::string made_state_dir() {
  const std::string folder = state_dir();
  make_if_missing(folder, 0755);
  return folder;
}

std::string state_folder(const char* name, mode_t mode) {
  const std::string folder = made_state_dir() + "/" + name;
  make_if_missing(folder, mode);
  return folder;
}

}  // namespace qvx

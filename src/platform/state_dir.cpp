#include "platform/state_dir.h"

#include <fcntl.h>
#include <unistd.h>

#include <system_error>

#include "platform/environment.h"
#include "platform/error.h"
#include "platform/folder.h"
#include "platform/ownership.h"

namespace qvx {

namespace {

void make_if_missing(const std::string& folder, mode_t mode) try {
  if (!has_name(AT_FDCWD, folder.c_str())) make_folder(AT_FDCWD, folder, mode);
} catch (const std::system_error&) {
  // Whoever uses it learns that.
}

}  // namespace

std::string state_dir() { return env("QVX_STATE_DIR").value_or("/var/lib/qvxruvogen11"); }

std::string made_state_dir() {
  const std::string folder = state_dir();
  make_if_missing(folder, 0755);
  if (::geteuid() == 0 && !is_in_hands_of(folder, 0))
    throw_system_error(("Root uses no state directory that others can change: " + folder).c_str(), EACCES);
  // Local sockets and challenges are for everybody, so whoever has the right makes their folders for all.
  make_if_missing(folder + "/sockets", 01777);
  make_if_missing(folder + "/challenges", 01733);
  return folder;
}

std::string state_folder(const char* name, mode_t mode) {
  const std::string folder = made_state_dir() + "/" + name;
  make_if_missing(folder, mode);
  return folder;
}

}  // namespace qvx

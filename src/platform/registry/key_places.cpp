/*
 * Finds or makes the folder in which this account prepares its changes. Both ways go through
 * own_place(), which tries the store's root first and the shared folder second, and they take a
 * folder only if this account owns it and nobody else has permissions on it.
 */
#include "platform/registry/key_places.h"

#include <sys/stat.h>
#include <unistd.h>

#include "platform/error.h"
#include "platform/mounts.h"
#include "platform/registry/key_files.h"

namespace qvx {

namespace {

/// Whether this account alone can change what the folder holds.
bool is_own_folder(int folder) {
  // An empty descriptor fails here too, so open_own_folder() needs no check of its own.
  struct stat found;
  return ::fstat(folder, &found) == 0 && S_ISDIR(found.st_mode) && found.st_uid == ::geteuid() &&
         (found.st_mode & 077) == 0;
}

UniqueFd open_own_folder(int above, const std::string& name) {
  UniqueFd folder = open_name(above, name.c_str());
  return is_own_folder(folder.get()) ? std::move(folder) : UniqueFd();
}

UniqueFd make_own_folder(int above, const std::string& name) {
  // A folder that is there already will do, if open_own_folder() accepts it.
  const bool is_there = ::mkdirat(above, name.c_str(), 0700) == 0 || errno == EEXIST;
  UniqueFd made = is_there ? open_own_folder(above, name) : UniqueFd();
  if (made) sync_folder(above, ".");
  return made;
}

template <class Open>
UniqueFd own_place(int root, Open open) {
  // For account 1000 this is ".work-1000" in the root, and then "1000" in ".work".
  UniqueFd place = open(root, kWorkFolder + ("-" + own_number()));
  return place ? std::move(place) : open(open_shared_place(root).get(), own_number());
}

}  // namespace

std::string own_number() { return std::to_string(::geteuid()); }

UniqueFd open_shared_place(int root) {
  UniqueFd place = open_name(root, kWorkFolder);
  if (!place) throw_system_error("open the changes of a key store");
  return place;
}

UniqueFd open_own_place(int root) { return own_place(root, open_own_folder); }
UniqueFd make_own_place(int root) { return own_place(root, make_own_folder); }

}  // namespace qvx

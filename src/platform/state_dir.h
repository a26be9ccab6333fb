#pragma once

#include <sys/types.h>

#include <string>

namespace qvx {

inline constexpr char kUsualStateDir[] = "/var/lib/qvxruvogen11";

/// The directory below which all state on disk and all local sockets live: the usual one, or what
/// QVX_STATE_DIR names.
std::string state_dir();

/// The same, made if it is missing and the caller has the right: open to everybody, whatever the umask, and
/// with the folders in which everybody may put local sockets.
/// Whoever owns it names the libraries and administrators of those who use it, so root uses none that others
/// can change: throws std::system_error with EACCES then, and ENOENT when it could not be made.
std::string made_state_dir();

/// The path of a folder of the state directory. What is missing is made, the folder itself with exactly
/// `mode`, if the caller has the right; whether it is there shows when it is used. Throws like
/// `made_state_dir`.
std::string state_folder(const char* name, mode_t mode = 0755);

}  // namespace qvx

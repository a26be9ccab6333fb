#include "platform/local_socket.h"

#include <fcntl.h>
#include <openssl/sha.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <cstdio>
#include <utility>

#include "platform/error.h"
#include "platform/random.h"
#include "platform/state_dir.h"
#include "platform/text.h"
#include "platform/unique_fd.h"

namespace qvx {
namespace {

std::string folder() { return state_folder("sockets", 01777) + "/"; }

/// For names that a socket address has no room for. The leading sign keeps digests apart from other names.
std::string digest(std::string_view name) {
  unsigned char hash[SHA256_DIGEST_LENGTH];
  ::SHA256(reinterpret_cast<const unsigned char*>(name.data()), name.size(), hash);
  std::string result = "=";
  for (size_t i = 0; i < 16; ++i) result += format("%02x", hash[i]);
  return result;
}

/// A free place in the folder. Its name is none that `local_socket_address` gives.
sockaddr_un new_place() {
  sockaddr_un place{};
  place.sun_family = AF_UNIX;
  const std::string path = folder() + format("=%016llx", random_number<unsigned long long>());
  if (!put(place.sun_path, sizeof place.sun_path, path)) throw_system_error("local socket", ENAMETOOLONG);
  return place;
}

/// Whether no server listens there.
bool is_dead(const sockaddr_un& address) {
  const UniqueFd probe(::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!probe) throw_system_error("socket");
  const int result = ::connect(probe.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address);
  return result < 0 && (errno == ECONNREFUSED || errno == ENOENT);
}

/// Moves a file to a name that must be free.
bool move_file(const char* from, const char* to) {
  return ::renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0;
}

/// Removes what a server left behind. Another one may take the name after the first look: so the file is
/// looked at again where nobody replaces it, and goes back if it is that one's.
bool remove_dead(const sockaddr_un& address) {
  if (!is_dead(address)) return false;
  const sockaddr_un aside = new_place();
  if (!move_file(address.sun_path, aside.sun_path)) return errno == ENOENT;
  if (is_dead(aside)) return ::unlink(aside.sun_path) == 0;
  move_file(aside.sun_path, address.sun_path);
  return false;
}

}  // namespace

sockaddr_un local_socket_address(std::string_view name) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  const std::string folder = qvx::folder();
  if (put(address.sun_path, sizeof address.sun_path, folder + file_name(name))) return address;
  if (put(address.sun_path, sizeof address.sun_path, folder + digest(name))) return address;
  throw_system_error("local socket", ENAMETOOLONG);
}

SocketFile& SocketFile::operator=(SocketFile&& other) noexcept {
  remove();
  path_ = std::exchange(other.path_, {});
  device_ = other.device_;
  number_ = other.number_;
  return *this;
}

SocketFile SocketFile::bind(int socket) {
  const sockaddr_un place = new_place();
  std::string path = place.sun_path;
  if (::bind(socket, reinterpret_cast<const sockaddr*>(&place), sizeof place)) throw_system_error("bind");
  SocketFile file;
  file.path_ = std::move(path);
  struct stat found;
  if (::chmod(place.sun_path, 0666) || ::lstat(place.sun_path, &found)) throw_system_error("local socket");
  file.device_ = found.st_dev;
  file.number_ = found.st_ino;
  return file;
}

bool SocketFile::publish(const sockaddr_un& name) {
  constexpr int kAttempts = 10;  // others may take and leave the name meanwhile
  std::string path = name.sun_path;
  for (int i = 0; i < kAttempts; ++i) {
    if (move_file(path_.c_str(), name.sun_path)) {
      path_ = std::move(path);
      return true;
    }
    if (errno != EEXIST) throw_system_error("name of a local socket");
    if (!remove_dead(name)) return false;
  }
  return false;
}

void SocketFile::remove() {
  struct stat found;
  const bool is_own = !path_.empty() && ::lstat(path_.c_str(), &found) == 0 && found.st_dev == device_ &&
                      found.st_ino == number_;
  if (is_own) ::unlink(path_.c_str());
  path_.clear();
}

}  // namespace qvx

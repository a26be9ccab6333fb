#include "platform/local_socket.h"

#define OPENSSL_SUPPRESS_DEPRECATED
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

struct Folders {
  // Who has the right to make one of them makes both, for all who lack it.
  std::string sockets = state_folder("sockets", 01777) + "/";
  std::string secrets = state_folder("challenges", 01733) + "/";
};

/// For names that a socket address has no room for. The leading sign keeps digests apart from other names.
/// Libcrypto's newer functions take locks, which a forked process may find taken for ever.
std::string digest(std::string_view name) {
  unsigned char hash[SHA256_DIGEST_LENGTH];
  SHA256_CTX work;
  ::SHA256_Init(&work);
  ::SHA256_Update(&work, name.data(), name.size());
  ::SHA256_Final(hash, &work);
  std::string result = "=";
  for (size_t i = 0; i < 16; ++i) result += format("%02x", hash[i]);
  return result;
}

sockaddr_un address_of(const std::string& path) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  if (!put(address.sun_path, sizeof address.sun_path, path)) throw_system_error("local socket", ENAMETOOLONG);
  return address;
}

sockaddr_un address_in(const std::string& folder, std::string_view name) {
  const std::string path = folder + file_name(name);
  return address_of(path.size() < sizeof sockaddr_un::sun_path ? path : folder + digest(name));
}

/// A free place in a folder. Its name is none that an address has.
std::string new_place(const std::string& folder) {
  return folder + format("=%016llx", random_number<unsigned long long>());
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
  const sockaddr_un aside = address_of(new_place(Folders().sockets));
  if (!move_file(address.sun_path, aside.sun_path)) return errno == ENOENT;
  if (is_dead(aside)) return ::unlink(aside.sun_path), true;
  move_file(aside.sun_path, address.sun_path);
  return false;
}

}  // namespace

sockaddr_un local_socket_address(std::string_view name) { return address_in(Folders().sockets, name); }

sockaddr_un secret_socket_address(std::string_view name) { return address_in(Folders().secrets, name); }

bool connect_to_itself(int socket, const sockaddr_un& address) {
  const UniqueFd file(::open(address.sun_path, O_PATH | O_NOFOLLOW | O_CLOEXEC));
  if (!file) return false;
  sockaddr_un opened{.sun_family = AF_UNIX, .sun_path = ""};
  put(opened.sun_path, sizeof opened.sun_path, format("/proc/self/fd/%d", file.get()));
  return ::connect(socket, reinterpret_cast<const sockaddr*>(&opened), sizeof opened) == 0;
}

SocketFile& SocketFile::operator=(SocketFile&& other) noexcept {
  remove();
  path_ = std::exchange(other.path_, {});
  device_ = other.device_;
  number_ = other.number_;
  process_ = other.process_;
  return *this;
}

SocketFile SocketFile::bind(int socket) { return bind_at(socket, new_place(Folders().sockets)); }

/// The kernel shows everybody where a socket was bound. So that is done behind a closed door, and the file
/// moves to its name from there.
SocketFile SocketFile::bind_secretly(int socket, const sockaddr_un& name) {
  struct ClosedFolder {
    explicit ClosedFolder(std::string path) : path(std::move(path)) {
      if (::mkdir(this->path.c_str(), 0700)) throw_system_error("folder of a local socket");
    }
    ~ClosedFolder() { ::rmdir(path.c_str()); }
    const std::string path;
  };
  const ClosedFolder folder(new_place(Folders().secrets));
  SocketFile file = bind_at(socket, folder.path + "/s");
  if (!file.publish(name)) throw_system_error("local socket", EADDRINUSE);
  return file;
}

SocketFile SocketFile::bind_at(int socket, const std::string& path) {
  const sockaddr_un place = address_of(path);
  SocketFile file;
  file.path_ = path;
  struct stat found;
  if (::bind(socket, reinterpret_cast<const sockaddr*>(&place), sizeof place)) throw_system_error("bind");
  if (::lstat(place.sun_path, &found)) throw_system_error("local socket");
  file.device_ = found.st_dev;
  file.number_ = found.st_ino;
  if (::chmod(place.sun_path, 0666)) throw_system_error("local socket");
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
  const bool is_own = !path_.empty() && process_ == fork_depth() && ::lstat(path_.c_str(), &found) == 0 &&
                      found.st_dev == device_ && found.st_ino == number_;
  if (is_own) ::unlink(path_.c_str());
  path_.clear();
}

}  // namespace qvx

#include "platform/local_socket.h"

#define OPENSSL_SUPPRESS_DEPRECATED
#include <fcntl.h>
#include <openssl/sha.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <cstdio>
#include <utility>

#include "platform/error.h"
#include "platform/mounts.h"
#include "platform/peer_socket.h"
#include "platform/peer_user.h"
#include "platform/random.h"
#include "platform/state_dir.h"
#include "platform/text.h"
#include "platform/trust.h"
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

bool connect_to_open(int socket, const UniqueFd& file) {
  sockaddr_un opened{.sun_family = AF_UNIX, .sun_path = ""};
  put(opened.sun_path, sizeof opened.sun_path, format("/proc/self/fd/%d", file.get()));
  return ::connect(socket, reinterpret_cast<const sockaddr*>(&opened), sizeof opened) == 0;
}

/// Whether no server has this name, or only a stranger's, whom no client would believe.
bool is_vacant(const sockaddr_un& name) {
  const PeerSocket probe = PeerSocket::open_locally(SOCK_NONBLOCK);
  if (!probe) throw_system_error("socket");
  const UniqueFd file = open_name(AT_FDCWD, name.sun_path);
  if (!file) return errno == ENOENT;
  const bool is_served = connect_to_open(probe.get(), file);
  if (is_served && is_trusted_account(peer_user(probe.get()).value())) return false;
  if (!is_served && errno == ECONNREFUSED) return true;
  // One that takes no connection now doesn't tell whose it is, and one that root began may have another
  // account by now. Its file tells.
  struct stat found;
  return ::fstat(file.get(), &found) == 0 && (found.st_nlink == 0 || !is_trusted_account(found.st_uid));
}

bool rename_file(const sockaddr_un& from, const sockaddr_un& to, unsigned how) {
  return ::renameat2(AT_FDCWD, from.sun_path, AT_FDCWD, to.sun_path, how) == 0;
}

/// Removes what had a name until now. Another server may have taken that since the last look: then it gets
/// the name back.
bool remove_vacant(const sockaddr_un& file, const sockaddr_un& name) {
  struct Return {
    ~Return() {
      if (is_due) rename_file(file, name, RENAME_EXCHANGE);
    }
    const sockaddr_un &file, &name;
    bool is_due = true;
  } to_its_name{file, name};
  if (!is_vacant(file)) return false;
  to_its_name.is_due = false;
  std::remove(file.sun_path);
  return true;
}

/// Gives a server's file its name. Answers 0 or why it can't have that: ENOENT when the one that had it has
/// just gone.
int take_name(const sockaddr_un& file, const sockaddr_un& name) {
  if (rename_file(file, name, RENAME_NOREPLACE)) return 0;
  if (errno != EEXIST) throw_system_error("name of a local socket");
  if (!is_vacant(name)) return EADDRINUSE;
  // In one step: a stranger who wants to keep the name would be faster than two.
  if (!rename_file(file, name, RENAME_EXCHANGE)) return errno;
  return remove_vacant(file, name) ? 0 : EADDRINUSE;
}

}  // namespace

sockaddr_un local_socket_address(std::string_view name) { return address_in(Folders().sockets, name); }

sockaddr_un secret_socket_address(std::string_view name) { return address_in(Folders().secrets, name); }

bool connect_to_itself(int socket, const sockaddr_un& address) {
  const UniqueFd file = open_name(AT_FDCWD, address.sun_path);
  return file && connect_to_open(socket, file);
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
  const UniqueFd bound(::open(place.sun_path, O_PATH | O_NOFOLLOW | O_CLOEXEC));
  if (!bound || ::fstat(bound.get(), &found)) throw_system_error("local socket");
  // The folder's owner may have put another file there, to have that opened to everybody.
  if (!S_ISSOCK(found.st_mode)) throw_system_error("local socket", EACCES);
  if (::chmod(format("/proc/self/fd/%d", bound.get()).c_str(), 0666)) throw_system_error("local socket");
  return file;
}

bool SocketFile::publish(const sockaddr_un& name) {
  constexpr int kAttempts = 10;  // others may take and leave the name meanwhile, or mount something there
  const sockaddr_un own = address_of(path_);
  std::string path = name.sun_path;
  int refusal = ENOENT;
  for (int i = 0; i < kAttempts && (refusal == ENOENT || refusal == EBUSY); ++i) {
    refusal = take_name(own, name);
  }
  if (refusal) return false;
  path_ = std::move(path);
  return true;
}

void SocketFile::remove() {
  struct stat found;
  const bool is_own = !path_.empty() && process_ == fork_depth() && ::lstat(path_.c_str(), &found) == 0 &&
                      found.st_dev == device_ && found.st_ino == number_;
  if (is_own) ::unlink(path_.c_str());
  path_.clear();
}

}  // namespace qvx

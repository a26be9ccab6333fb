#include "platform/local_socket.h"

#define OPENSSL_SUPPRESS_DEPRECATED
#include <fcntl.h>
#include <openssl/sha.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <utility>

#include "platform/error.h"
#include "platform/mounts.h"
#include "platform/peer_socket.h"
#include "platform/peer_user.h"
#include "platform/random.h"
#include "platform/regular_file.h"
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

/// For a file in a folder of sockets. It's none that an address has.
std::string new_name() { return format("=%016llx", random_number<unsigned long long>()); }

/// A folder of sockets, for changes: who owns the state directory can put a link in its place at any moment.
UniqueFd open_for_changes(const std::string& folder) {
  UniqueFd found = open_existing_folder(folder.c_str(), O_PATH);
  if (!found) throw_system_error("folder of local sockets");
  return found;
}

bool connect_to_open(int socket, const UniqueFd& file) {
  sockaddr_un opened{.sun_family = AF_UNIX, .sun_path = ""};
  put(opened.sun_path, sizeof opened.sun_path, format("/proc/self/fd/%d", file.get()));
  return ::connect(socket, reinterpret_cast<const sockaddr*>(&opened), sizeof opened) == 0;
}

/// Whether no server has this name, or only a stranger's, whom no client would believe. One that we trust
/// gets no client that only asks: a socket for datagrams is none.
bool is_vacant(int folder, const char* name) {
  const UniqueFd probe(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!probe) throw_system_error("socket");
  const UniqueFd file = open_name(folder, name);
  if (!file) return errno == ENOENT;
  struct stat found;
  if (::fstat(file.get(), &found) != 0) return false;
  // No server has left that behind: the state directory's owner may have brought it here.
  if (!S_ISSOCK(found.st_mode) && (found.st_uid == 0 || found.st_uid == ::geteuid())) return false;
  if (!connect_to_open(probe.get(), file) && errno == ECONNREFUSED) return true;
  if (::fstat(file.get(), &found) != 0) return false;
  if (found.st_nlink > 0 && is_trusted_account(found.st_uid)) return false;
  // A server may have another account than it began with, which only a connection tells.
  const PeerSocket client = PeerSocket::open_locally(SOCK_NONBLOCK);
  if (!client) throw_system_error("socket");
  return !connect_to_open(client.get(), file) || !is_trusted_account(peer_user(client.get()).value());
}

bool rename_file(int folder, const char* from, const char* to, unsigned how) {
  return ::renameat2(folder, from, folder, to, how) == 0;
}

/// Removes what had a name until now. Another server may have taken that since the last look: then it gets
/// the name back.
bool remove_vacant(int folder, const char* file, const char* name) {
  struct Return {
    ~Return() {
      if (is_due) rename_file(folder, file, name, RENAME_EXCHANGE);
    }
    const int folder;
    const char *const file, *const name;
    bool is_due = true;
  } to_its_name{folder, file, name};
  if (!is_vacant(folder, file)) return false;
  to_its_name.is_due = false;
  if (::unlinkat(folder, file, 0) != 0) ::unlinkat(folder, file, AT_REMOVEDIR);
  return true;
}

/// Gives a server's file its name. Answers 0 or why it can't have that: ENOENT when the one that had it has
/// just gone.
int take_name(int folder, const char* file, const char* name) {
  if (rename_file(folder, file, name, RENAME_NOREPLACE)) return 0;
  if (errno != EEXIST) throw_system_error("name of a local socket");
  if (!is_vacant(folder, name)) return EADDRINUSE;
  // In one step: a stranger who wants to keep the name would be faster than two.
  if (!rename_file(folder, file, name, RENAME_EXCHANGE)) return errno;
  return remove_vacant(folder, file, name) ? 0 : EADDRINUSE;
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
  folder_ = std::move(other.folder_);
  name_ = std::exchange(other.name_, {});
  device_ = other.device_;
  number_ = other.number_;
  process_ = other.process_;
  return *this;
}

SocketFile SocketFile::bind(int socket) {
  const std::string folder = Folders().sockets;
  return bind_in(open_for_changes(folder).get(), socket, folder, new_name());
}

/// The kernel shows everybody where a socket was bound. So that is done behind a closed door, and the file
/// moves to its name from there.
SocketFile SocketFile::bind_secretly(int socket, const sockaddr_un& name) {
  struct ClosedFolder {
    explicit ClosedFolder(int above) : above(above) {
      if (::mkdirat(above, name.c_str(), 0700)) throw_system_error("folder of a local socket");
    }
    ~ClosedFolder() { ::unlinkat(above, name.c_str(), AT_REMOVEDIR); }
    const int above;
    const std::string name = new_name();
  };
  const std::string secrets = Folders().secrets;
  const UniqueFd above = open_for_changes(secrets);
  const ClosedFolder folder(above.get());
  SocketFile file = bind_in(above.get(), socket, secrets, folder.name + "/s");
  if (!file.publish(name)) throw_system_error("local socket", EADDRINUSE);
  return file;
}

SocketFile SocketFile::bind_in(int open_folder, int socket, const std::string& folder,
                               const std::string& name) {
  const sockaddr_un place = address_of(folder + name);
  SocketFile file;
  file.folder_ = folder;
  file.name_ = name;
  struct stat found;
  if (::bind(socket, reinterpret_cast<const sockaddr*>(&place), sizeof place)) throw_system_error("bind");
  const UniqueFd bound(::openat(open_folder, name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  if (!bound || ::fstat(bound.get(), &found)) {
    const int reason = errno;
    ::unlink(place.sun_path);  // it may have come to another folder, but nobody else has this name
    throw_system_error("local socket", reason);
  }
  file.device_ = found.st_dev;
  file.number_ = found.st_ino;
  // The folder's owner may have put another file there, to have that opened to everybody.
  if (!S_ISSOCK(found.st_mode)) throw_system_error("local socket", EACCES);
  if (::chmod(format("/proc/self/fd/%d", bound.get()).c_str(), 0666)) throw_system_error("local socket");
  return file;
}

bool SocketFile::publish(const sockaddr_un& name) {
  constexpr int kAttempts = 10;  // others may take and leave the name meanwhile, or mount something there
  const UniqueFd folder = open_for_changes(folder_);
  std::string new_name = name.sun_path + folder_.size();
  int refusal = ENOENT;
  for (int i = 0; i < kAttempts && (refusal == ENOENT || refusal == EBUSY); ++i) {
    refusal = take_name(folder.get(), name_.c_str(), new_name.c_str());
  }
  if (refusal) return false;
  name_ = std::move(new_name);
  return true;
}

void SocketFile::remove() {
  if (name_.empty() || process_ != fork_depth()) return name_.clear();
  const UniqueFd folder = open_existing_folder(folder_.c_str(), O_PATH);
  struct stat found;
  const bool is_own = folder && ::fstatat(folder.get(), name_.c_str(), &found, AT_SYMLINK_NOFOLLOW) == 0 &&
                      found.st_dev == device_ && found.st_ino == number_;
  if (is_own) ::unlinkat(folder.get(), name_.c_str(), 0);
  name_.clear();
}

}  // namespace qvx

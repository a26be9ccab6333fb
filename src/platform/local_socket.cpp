#include "platform/local_socket.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <utility>

#include "platform/error.h"
#include "platform/folder.h"
#include "platform/mounts.h"
#include "platform/peer_socket.h"
#include "platform/peer_user.h"
#include "platform/random.h"
#include "platform/short_name.h"
#include "platform/state_dir.h"
#include "platform/text.h"
#include "platform/trust.h"
#include "platform/unique_fd.h"

namespace qvx {
namespace {

// Below the state directory.
constexpr char kSockets[] = "/sockets/", kSecrets[] = "/challenges/";

bool has_room_for(const std::string& path) { return path.size() < sizeof sockaddr_un::sun_path; }

/// No other name begins like a digest. Those are too long that would be in the usual state directory,
/// wherever it is: in a container the same one may have another path.
std::string path_in(const char* folder, std::string_view name) {
  const std::string file = file_name(name);
  const bool has_room = has_room_for(std::string(kUsualStateDir) + folder + file);
  return made_state_dir() + folder + (has_room ? file : digest_name(name));
}

/// A free place in a folder. Its name is none that an address has.
std::string new_place(const char* folder) {
  return made_state_dir() + folder + format("=%016llx", random_number<unsigned long long>());
}

bool connect_to(int socket, const std::string& path) {
  const sockaddr_un address = address_of_socket(path);
  return ::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0;
}

/// A path that is too long for a socket is told from the state directory on. Clients see it, and know a
/// server's place by the folder in it.
void bind_to(int socket, const std::string& path) {
  const std::string state = state_dir();
  const UniqueFd folder(has_room_for(path) ? -1 : ::open(state.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  const sockaddr_un address =
      address_of_socket(folder ? format("/proc/self/fd/%d", folder.get()) + path.substr(state.size()) : path);
  if (::bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address)) throw_system_error("bind");
}

/// Connects to the socket whose file is open; it has this path.
bool connect_to_open(int socket, const UniqueFd& file, const std::string& path) {
  if (connect_to(socket, format("/proc/self/fd/%d", file.get()))) return true;
  struct stat found;
  const bool lacks_proc = errno == ENOENT && ::fstat(file.get(), &found) == 0 && S_ISSOCK(found.st_mode);
  return lacks_proc && connect_to(socket, path);
}

/// Whether no server has this name, or only a stranger's, whom no client would believe. One that we trust
/// gets no client that only asks: a socket for datagrams is none.
bool is_vacant(const char* path) {
  const UniqueFd probe(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!probe) throw_system_error("socket");
  const UniqueFd file = open_name(AT_FDCWD, path);
  if (!file) return errno == ENOENT;
  if (!connect_to_open(probe.get(), file, path) && errno == ECONNREFUSED) return true;
  struct stat found;
  if (::fstat(file.get(), &found) != 0) return false;
  if (found.st_nlink > 0 && is_trusted_account(found.st_uid)) return false;
  // A server may have another account than it began with, which only a connection tells.
  const PeerSocket client = PeerSocket::open_locally(SOCK_NONBLOCK);
  if (!client) throw_system_error("socket");
  return !connect_to_open(client.get(), file, path) || !is_trusted_account(peer_user(client.get()).value());
}

}  // namespace

std::string local_socket_path(std::string_view name) { return path_in(kSockets, name); }

std::string secret_socket_path(std::string_view name) { return path_in(kSecrets, name); }

sockaddr_un address_of_socket(const std::string& path) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  if (!put(address.sun_path, sizeof address.sun_path, path)) throw_system_error("local socket", ENAMETOOLONG);
  return address;
}

bool connect_to_itself(int socket, const std::string& path) {
  const UniqueFd file = open_name(AT_FDCWD, path.c_str());
  return file && connect_to_open(socket, file, path);
}

bool connect_secretly(int socket, std::string_view name) {
  const std::string path = secret_socket_path(name);
  const UniqueFd file = open_name(AT_FDCWD, path.c_str());
  struct stat found;
  if (!file || ::fstat(file.get(), &found) != 0) return false;
  if (found.st_nlink == 1) return connect_to_open(socket, file, path);
  errno = EMLINK;
  return false;
}

SocketFile& SocketFile::operator=(SocketFile&& other) noexcept {
  remove();
  path_ = std::exchange(other.path_, {});
  device_ = other.device_;
  number_ = other.number_;
  process_ = other.process_;
  return *this;
}

SocketFile SocketFile::bind(int socket) { return bind_at(socket, new_place(kSockets)); }

/// The kernel shows everybody where a socket was bound. So that is done behind a closed door, and the file
/// moves to its name from there.
SocketFile SocketFile::bind_secretly(int socket, const std::string& path) {
  struct ClosedFolder {
    explicit ClosedFolder(std::string place) : path(std::move(place)) {
      if (::mkdir(path.c_str(), 0700)) throw_system_error("folder of a local socket");
    }
    ~ClosedFolder() { ::rmdir(path.c_str()); }
    const std::string path;
  };
  const ClosedFolder folder(new_place(kSecrets));
  SocketFile file = bind_at(socket, folder.path + "/s");
  if (!file.publish(path)) throw_system_error("local socket", EADDRINUSE);
  return file;
}

SocketFile SocketFile::bind_at(int socket, const std::string& path) {
  bind_to(socket, path);
  SocketFile file;
  file.path_ = path;
  struct stat found;
  if (::lstat(path.c_str(), &found) || ::chmod(path.c_str(), 0666)) {
    const int reason = errno;
    ::unlink(path.c_str());
    throw_system_error("local socket", reason);
  }
  file.device_ = found.st_dev;
  file.number_ = found.st_ino;
  return file;
}

bool SocketFile::publish(const std::string& path) {
  if (take_name(path_, path, is_vacant) != 0) return false;
  path_ = path;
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

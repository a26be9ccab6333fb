#pragma once

#include <sys/types.h>
#include <sys/un.h>

#include <string>
#include <string_view>
#include <utility>

#include "platform/fork.h"

namespace qvx {

/// Where the local socket with this name is. All of them lie in one folder of the state directory that is
/// open to every user. Names may come from outside: whatever they hold, they name a socket there.
std::string local_socket_path(std::string_view name);

/// The same in a folder that nobody can list: who wasn't told the name can't connect.
std::string secret_socket_path(std::string_view name);

/// Throws std::system_error when the path is too long for one.
sockaddr_un address_of_socket(const std::string& path);

/// Connects to the socket at a path itself: a link in its place could lead to any other socket. False, with
/// the reason in errno, when there is none that has room.
bool connect_to_itself(int socket, const std::string& path);

/// The same for a secret name. A socket that has two of them isn't taken: whoever was told the one may have
/// added the other, to have it answered for something else.
bool connect_secretly(int socket, std::string_view name);

/// The file by which clients find a local server. It goes with its owner, unless somebody else has the name
/// by then, and not with a forked process. Functions throw std::system_error when the kernel refuses.
class SocketFile {
 public:
  SocketFile() = default;
  SocketFile(SocketFile&& other) noexcept { *this = std::move(other); }
  SocketFile& operator=(SocketFile&& other) noexcept;
  ~SocketFile() { remove(); }

  /// Binds a socket to a file that nobody knows yet.
  static SocketFile bind(int socket);

  /// Binds a socket that doesn't listen yet to a secret path, which must be free.
  static SocketFile bind_secretly(int socket, const std::string& path);

  /// Gives the file, whose socket listens, its name, a path in the same folder. False when another server
  /// has that. What is left of one that is gone is replaced, and so is a stranger's server if this process
  /// has the right.
  bool publish(const std::string& path);

  /// To be called while the socket still listens: else a new server could have taken the name.
  void remove();

 private:
  static SocketFile bind_at(int socket, const std::string& path);

  std::string path_;  ///< empty when there is none
  dev_t device_ = 0;
  ino_t number_ = 0;
  uint32_t process_ = fork_depth();
};

}  // namespace qvx

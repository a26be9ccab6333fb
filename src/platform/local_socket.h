#pragma once

#include <sys/un.h>

#include <string_view>

namespace qvx {

/// The address of the local socket with this name. All of them lie in one folder of the state directory that
/// is open to every user. Names may come from outside: whatever they hold, they name a socket there. Throws
/// std::system_error when the state directory's own path is too long for a socket.
sockaddr_un local_socket_address(std::string_view name);

}  // namespace qvx

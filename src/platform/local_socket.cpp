#include "platform/local_socket.h"

#include <openssl/sha.h>
#include <sys/socket.h>

#include "platform/error.h"
#include "platform/state_dir.h"
#include "platform/text.h"

namespace qvx {
namespace {

/// For names that a socket address has no room for. The leading sign keeps digests apart from other names.
std::string digest(std::string_view name) {
  unsigned char hash[SHA256_DIGEST_LENGTH];
  ::SHA256(reinterpret_cast<const unsigned char*>(name.data()), name.size(), hash);
  std::string result = "=";
  for (size_t i = 0; i < 16; ++i) result += format("%02x", hash[i]);
  return result;
}

}  // namespace

sockaddr_un local_socket_address(std::string_view name) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  const std::string folder = state_folder("sockets", 01777) + "/";
  if (put(address.sun_path, sizeof address.sun_path, folder + file_name(name))) return address;
  if (put(address.sun_path, sizeof address.sun_path, folder + digest(name))) return address;
  throw_system_error("local socket", ENAMETOOLONG);
}

}  // namespace qvx

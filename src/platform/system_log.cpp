#include "platform/system_log.h"

#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>

#include <string>

#include "platform/clock.h"
#include "platform/error.h"
#include "platform/text.h"

namespace qvx {
namespace {

constexpr std::chrono::seconds kPatience{1};

sockaddr_un address_of(const char* path) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  put(address.sun_path, sizeof address.sun_path, path);
  return address;
}

UniqueFd connect_to(const char* path) {
  UniqueFd socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  const sockaddr_un address = address_of(path);
  const timeval limit{kPatience.count(), 0};
  if (!socket || ::setsockopt(socket.get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit) != 0 ||
      ::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
    throw_system_error(path);
  }
  return socket;
}

}  // namespace

SystemLog::SystemLog(const char* path) : path_(path), socket_(connect_to(path)) {}

void SystemLog::write(int priority, const char* name, std::string_view text) const {
  const DateStamp now = local_now();
  const std::string message =
      format("<%d>%s %2d %02d:%02d:%02d %s[%d]: ", priority, month_name(now.month).c_str(), now.day, now.hour,
             now.minute, now.second, name, int(::getpid()))
          .append(text);
  // A daemon may have closed the socket on its way into the background, and have one of its own there by now.
  const UniqueFd anew = socket_.is_still_open() ? UniqueFd() : connect_to(path_);
  const int socket = anew ? anew.get() : socket_.get();
  // By its path, since the log may have been started anew.
  const sockaddr_un address = address_of(path_);
  const Deadline limit = Deadline::after(kPatience);
  ssize_t sent;
  do {
    sent = ::sendto(socket, message.data(), message.size(), MSG_NOSIGNAL,
                    reinterpret_cast<const sockaddr*>(&address), sizeof address);
  } while (sent < 0 && errno == EINTR && !limit.passed());
  if (sent < 0) throw_system_error(path_);
}

}  // namespace qvx

#include "platform/system_bus.h"

#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>

#include <cerrno>
#include <string>

#include "platform/clock.h"
#include "platform/environment.h"
#include "platform/text.h"
#include "platform/unique_fd.h"

namespace qvx {
namespace {

constexpr std::chrono::seconds kPatience{25};

/// Says whether the call ran into the socket's time limit. Signals don't end it.
template <class Call>
bool times_out(Call call) {
  const Deadline limit = Deadline::after(kPatience);
  ssize_t result;
  do result = call();
  while (result < 0 && errno == EINTR && !limit.passed());
  return result < 0 && (errno == EAGAIN || errno == EINTR);
}

}  // namespace

bool system_bus_hangs() {
  constexpr std::string_view kKind = "unix:path=";
  const std::string address =
      env("DBUS_SYSTEM_BUS_ADDRESS").value_or("unix:path=/run/dbus/system_bus_socket");
  if (!address.starts_with(kKind)) return false;
  const std::string path = address.substr(kKind.size(), address.find_first_of(",;") - kKind.size());
  sockaddr_un bus{};
  bus.sun_family = AF_UNIX;
  const UniqueFd socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  if (!socket || !put(bus.sun_path, sizeof bus.sun_path, path)) return false;
  const timeval limit{kPatience.count(), 0};
  for (const int option : {SO_SNDTIMEO, SO_RCVTIMEO}) {
    ::setsockopt(socket.get(), SOL_SOCKET, option, &limit, sizeof limit);
  }

  constexpr std::string_view kQuestion("\0AUTH\r\n", 7);  // which ways to prove an account there are
  char answer;
  return times_out(
             [&] { return ::connect(socket.get(), reinterpret_cast<const sockaddr*>(&bus), sizeof bus); }) ||
         (::send(socket.get(), kQuestion.data(), kQuestion.size(), MSG_NOSIGNAL) > 0 &&
          times_out([&] { return ::recv(socket.get(), &answer, 1, 0); }));
}

}  // namespace qvx

#include "platform/guest.h"

#include <netinet/in.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <map>
#include <mutex>

#include "platform/fork.h"
#include "platform/immortal.h"
#include "platform/interfaces.h"

namespace qvx {
namespace {

/// Part of the descriptors that no guest gets. One user may have thousands of accounts.
constexpr rlim_t kReserved = 8;

}  // namespace

struct Guest::Places {
  static Places& all() {
    static Immortal<Places> places;
    return *places;
  }

  std::mutex mutex;
  std::map<Who, rlim_t> taken;
  rlim_t all_taken = 0;
};

const bool Guest::is_held_over_forks = hold_over_forks([]() -> auto& { return Places::all().mutex; });

std::optional<Guest> Guest::admit(uid_t user) {
  return user == 0 || user == ::geteuid() ? Guest() : take_place(user);
}

std::optional<Guest> Guest::admit(std::optional<uid_t> user, int socket) {
  if (user) return admit(*user);
  const Who host = host_of(socket);
  return host == Who() ? Guest() : take_place(host);
}

Guest::Who Guest::host_of(int socket) {
  sockaddr_storage peer{};
  socklen_t size = sizeof peer;
  if (::getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &size) < 0) return {};  // gone already
  uint64_t host = 0;
  if (peer.ss_family == AF_INET) {
    host = host_number(reinterpret_cast<const sockaddr_in&>(peer).sin_addr);
  } else if (peer.ss_family == AF_INET6) {
    const in6_addr& address = reinterpret_cast<const sockaddr_in6&>(peer).sin6_addr;
    if (IN6_IS_ADDR_V4MAPPED(&address)) {
      in_addr ipv4;
      std::memcpy(&ipv4, address.s6_addr + 12, sizeof ipv4);
      host = host_number(ipv4);
    } else {
      std::memcpy(&host, address.s6_addr, sizeof host);
    }
  }
  return Host(host);
}

std::optional<Guest> Guest::take_place(Who who) {
  rlimit descriptors;
  if (::getrlimit(RLIMIT_NOFILE, &descriptors) < 0) return Guest();
  Places& places = Places::all();
  const std::lock_guard lock(places.mutex);
  const auto known = places.taken.find(who);
  const rlim_t own = known == places.taken.end() ? 0 : known->second, others = places.all_taken - own;
  const bool is_greedy = others + 2 * (own + 1) > descriptors.rlim_cur;
  if (is_greedy || places.all_taken >= descriptors.rlim_cur - descriptors.rlim_cur / kReserved)
    return std::nullopt;
  ++places.taken[who];
  ++places.all_taken;
  return Guest(who);
}

void Guest::accept() {
  if (std::holds_alternative<Host>(who_)) leave();
}

void Guest::leave() {
  if (std::holds_alternative<std::monostate>(who_)) return;
  Places& places = Places::all();
  const std::lock_guard lock(places.mutex);
  --places.all_taken;
  const auto own = places.taken.find(std::exchange(who_, {}));
  if (--own->second == 0) places.taken.erase(own);
}

}  // namespace qvx

#include "platform/guest.h"

#include <sys/resource.h>
#include <unistd.h>

#include <map>
#include <mutex>

#include "platform/fork.h"
#include "platform/immortal.h"

namespace qvx {
namespace {

struct Places {
  std::mutex mutex;
  std::map<uid_t, rlim_t> taken;
  rlim_t all_taken = 0;
};

/// Never destroyed: connections may end when the process does.
Places& places() {
  static Immortal<Places> places;
  return *places;
}

const bool is_held_over_forks = hold_over_forks([]() -> auto& { return places().mutex; });

}  // namespace

std::optional<Guest> Guest::admit(std::optional<uid_t> user) {
  if (!user || *user == 0 || *user == ::geteuid()) return Guest();
  rlimit descriptors;
  if (::getrlimit(RLIMIT_NOFILE, &descriptors) < 0) return Guest();
  Places& places = qvx::places();
  const std::lock_guard lock(places.mutex);
  rlim_t& own = places.taken[*user];
  const rlim_t others = places.all_taken - own;
  if (others + 2 * (own + 1) > descriptors.rlim_cur) return std::nullopt;
  ++own;
  ++places.all_taken;
  return Guest(user);
}

Guest::~Guest() {
  if (!user_) return;
  Places& places = qvx::places();
  const std::lock_guard lock(places.mutex);
  --places.all_taken;
  const auto own = places.taken.find(*user_);
  if (--own->second == 0) places.taken.erase(own);
}

}  // namespace qvx

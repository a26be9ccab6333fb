#include "platform/guest.h"

#include <sys/resource.h>

#include <map>
#include <mutex>

#include "platform/fork.h"
#include "platform/immortal.h"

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
  std::map<Stranger, rlim_t> taken;
  rlim_t all_taken = 0;
};

const bool Guest::is_held_over_forks = hold_over_forks([]() -> auto& { return Places::all().mutex; });

std::optional<Guest> Guest::admit(const Stranger& who) {
  rlimit descriptors;
  if (!who || ::getrlimit(RLIMIT_NOFILE, &descriptors) < 0) return Guest();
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
  if (who_.is_host()) leave();
}

void Guest::leave() {
  if (!who_) return;
  Places& places = Places::all();
  const std::lock_guard lock(places.mutex);
  --places.all_taken;
  const auto own = places.taken.find(std::exchange(who_, {}));
  if (--own->second == 0) places.taken.erase(own);
}

}  // namespace qvx

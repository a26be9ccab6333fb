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

  void count(const Stranger& who, bool is_one_of_many) {
    if (is_one_of_many) {
      ++taken_by_many;
    } else {
      ++taken[who];
      ++all_taken;
    }
  }
  void forget(const Stranger& who, bool is_one_of_many) {
    if (is_one_of_many) {
      --taken_by_many;
      return;
    }
    --all_taken;
    const auto own = taken.find(who);
    if (--own->second == 0) taken.erase(own);
  }

  std::mutex mutex;
  std::map<Stranger, rlim_t> taken;
  rlim_t all_taken = 0;  ///< without the next ones
  rlim_t taken_by_many = 0;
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
  const rlim_t for_strangers = descriptors.rlim_cur - descriptors.rlim_cur / kReserved;
  if (is_greedy || places.all_taken + places.taken_by_many >= for_strangers) return std::nullopt;
  places.count(who, false);
  return Guest(who, false);
}

void Guest::accept() {
  if (!who_.is_host() || is_one_of_many_) return;
  Places& places = Places::all();
  const std::lock_guard lock(places.mutex);
  places.forget(who_, false);
  places.count(who_, true);
  is_one_of_many_ = true;
}

Guest Guest::another() const {
  if (!who_) return {};
  Places& places = Places::all();
  const std::lock_guard lock(places.mutex);
  places.count(who_, is_one_of_many_);
  return {who_, is_one_of_many_};
}

Guest::~Guest() {
  if (!who_) return;
  Places& places = Places::all();
  const std::lock_guard lock(places.mutex);
  places.forget(who_, is_one_of_many_);
}

}  // namespace qvx

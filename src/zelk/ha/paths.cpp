/*
 * Keeps the ways from this host's interfaces to those of one peer and chooses which of them a
 * packet takes. `add` and `replace` enter what the peer has, `attach` pairs entries with a local
 * interface of the same subnet, and the `for_...` methods choose among those whose local interface
 * is not lost. When a new list leaves no usable address, bootstrap paths take over, which lead to
 * a whole subnet. `replace` and `start_over` build a new set aside and move it in at the end, so
 * pointers to paths do not outlast them, while ids and the turn carry on.
 */
#include "zelk/ha/paths.h"

#include <algorithm>

#include "net/address.h"
#include "platform/text.h"

namespace qvx::zelk::ha {
namespace {

bool is_same_subnet(const Interface& a, const Interface& b) {
  return is_same_host(a.subnet, b.subnet) && is_same_host(a.mask, b.mask);
}

/// Where nothing of the subnet is, the kernel may refuse to send, and that would count against our interface.
bool is_in_its_subnet(const Interface& what) {
  if (what.address.type != what.subnet.type) return false;
  for (size_t i = 0; i < std::size(what.address.address); ++i) {
    // The subnet must be masked already: address byte 77 with mask byte 240 gives 64, and a
    // different subnet byte fails. The whole array is compared, also what lies behind a short
    // address.
    if ((what.address.address[i] & what.mask.address[i]) != what.subnet.address[i]) return false;
  }
  return true;
}

std::string text_of(const void* interface, const Address& address, const Traffic& traffic, uint32_t retries) {
  return format("%p { ip '%s', requestTime %u, numRetry %u, numStamp %u, numSend %u, numRecv %u, avg %.4f ms",
                interface, net::to_text(address).c_str(), traffic.round_trips, retries, traffic.measured,
                traffic.sent, traffic.received, traffic.average());
}

/// Nobody counts who uses an interface.
std::string describe(const void* interface, const std::string& host, const std::string& name,
                     const void* local, const Interface& what, uint32_t flags) {
  return format(
      "%p { host '%s', haName '%s', local %p, ip '%s', subnet '%s', mask '%s', mac '%s', ifname '%s', numRef "
      "%u, numFail %u, idxBoot %u, flags 0x%x }",
      interface, host.c_str(), name.c_str(), local, net::to_text(what.address).c_str(),
      net::to_text(what.subnet).c_str(), net::to_text(what.mask).c_str(), what.mac.c_str(), what.name.c_str(),
      0u, 0u, 0u, flags);
}

// The bits add up: a usable bootstrap path without doubts shows 0x46, a path to an address with no
// local interface just 2.
constexpr uint32_t kLocal = 1, kRemote = 2, kActive = 4, kBootstrap = 0x40, kFailing = 0x80;  // in texts

}  // namespace

// Ports count here, so two sockets of one host differ.
bool is_same(const Address& a, const Address& b) { return clsinet_addr_compare(&a, &b, 0) == 0; }
bool is_same_host(const Address& a, const Address& b) {
  return clsinet_addr_compare(&a, &b, CLSINET_IGNORE_PORT) == 0;
}

double Traffic::average() const {
  constexpr double kLeast = 1e-6, kMost = 3e10;
  // With nothing measured the result is the upper bound, so an unknown way does not look fast. A
  // sum of 10 over 4 gives 2.5, a sum of 0 over 4 gives 1e-6.
  return measured ? std::clamp(double(round_trips) / measured, kLeast, kMost) : kMost;
}

std::string LocalInterface::text() const { return text_of(this, what.address, traffic, 0); }
std::string Path::text() const { return text_of(this, what.address, traffic, retries); }

std::string LocalInterface::description(const std::string& host, const std::string& name) const {
  return describe(this, host, name, nullptr, what,
                  kLocal | (is_lost ? kFailing : kActive) | (everyone.empty() ? 0 : kBootstrap));
}
std::string Path::description(const std::string& host, const std::string& name) const {
  return describe(
      this, host, name, local.get(), what,
      kRemote | (is_usable() ? kActive : 0) | (is_bootstrap ? kBootstrap : 0) | (is_doubtful ? kFailing : 0));
}

/// To be filled and to take the place of this one: who finds no memory for all keeps what he has.
Paths Paths::without_paths() const {
  Paths empty;
  // Packets in flight remember their path by id. If ids began again, such a packet could be taken
  // for one of a different path.
  empty.last_id_ = last_id_;
  empty.turn_ = turn_;
  return empty;
}

Path& Paths::append(const Interface& what, std::vector<Address> addresses) {
  Path path;
  // Ids start at 1, since 0 means no path yet. The reference returned below holds until `paths_`
  // next changes its size.
  path.id = ++last_id_;
  path.what = what;
  path.addresses = std::move(addresses);
  return paths_.emplace_back(std::move(path));
}

const Path* Paths::find(const Interface& what) const {
  const auto found = std::ranges::find_if(paths_, [&](const Path& path) {
    return !path.is_bootstrap && is_same(path.what.address, what.address) && is_same_subnet(path.what, what);
  });
  return found == paths_.end() ? nullptr : &*found;
}

bool Paths::add(const Interface& what, const Locals& locals) {
  if (find(what)) return true;
  // Comes after the search, so that a known interface counts as added even when the table is full.
  // Bootstrap paths take up places too.
  if (paths_.size() >= kMostInterfaces) return false;
  attach(append(what, {what.address}), locals);
  return true;
}

void Paths::remove(const Interface& what) {
  std::erase_if(paths_, [&](const Path& path) {
    return !path.is_bootstrap && is_same(path.what.address, what.address) && is_same_subnet(path.what, what);
  });
}

void Paths::replace(const std::vector<Interface>& list, const Locals& locals) {
  Paths anew = without_paths();
  for (const Interface& what : list) {
    if (!anew.add(what, locals)) break;
  }
  // What is known of the ways that stay is still true.
  for (Path& path : anew.paths_) {
    const auto before = std::find_if(paths_.begin(), paths_.end(), [&](const Path& old) {
      return !old.is_bootstrap && old.local == path.local && is_same(old.what.address, path.what.address);
    });
    // The old entry is taken whole, with its id, times and doubts, so packets in flight still find
    // their path and a doubtful way does not pass for a fresh one.
    if (before != paths_.end()) path = *before;
  }
  if (!anew.has_address()) anew.start_over(locals);
  *this = std::move(anew);
}

void Paths::start_over(const Locals& locals) {
  Paths anew = without_paths();
  for (const auto& local : locals) {
    // Without a group or broadcast address the path would have no targets.
    if (local->everyone.empty() || anew.paths_.size() >= kMostInterfaces) continue;
    Path& path = anew.append(local->what);
    path.local = local;
    path.is_bootstrap = true;
    // A cable that has been pulled is no better for that.
    path.is_doubtful = std::any_of(paths_.begin(), paths_.end(),
                                   [&](const Path& old) { return old.local == local && old.is_doubtful; });
  }
  *this = std::move(anew);
}

void Paths::attach(const Locals& locals) {
  for (Path& path : paths_) {
    if (path.local && path.local->is_lost) path.local = nullptr;
  }
  // These go before the loop below, which would tie them to another interface of the subnet. Paths
  // to an address of the peer stay, unusable, until a fitting interface appears.
  std::erase_if(paths_, [](const Path& path) { return path.is_bootstrap && !path.local; });
  for (Path& path : paths_) {
    if (!path.local) attach(path, locals);
  }
}

void Paths::attach(Path& path, const Locals& locals) {
  if (!is_in_its_subnet(path.what)) return;
  for (const auto& local : locals) {
    if (local->is_lost || !is_same_subnet(local->what, path.what)) continue;
    // A match is taken at once, but the search goes on while another path uses it too. With A and
    // B in one subnet, the first path gets A, the second B, and a third, finding both in use,
    // keeps the last match, B.
    path.local = local;
    path.is_doubtful = false;
    const bool is_used = std::any_of(paths_.begin(), paths_.end(), [&](const Path& other) {
      return &other != &path && other.local == local;
    });
    if (!is_used) return;
  }
}

Path* Paths::for_first_try() {
  for (const bool takes_doubtful : {false, true}) {
    for (size_t i = 0; i < paths_.size(); ++i) {
      // The size may have changed since the last call, hence the modulo. With three paths and a
      // turn of 4 the search starts at index 1; if that one is doubtful and index 2 is taken, the
      // turn becomes 6 and the next search starts at 0.
      Path& path = paths_[(turn_ + i) % paths_.size()];
      if (!path.is_usable() || (path.is_doubtful && !takes_doubtful)) continue;
      turn_ += i + 1;
      return &path;
    }
  }
  return nullptr;
}

size_t Paths::in_turn() const {
  return size_t(
      std::ranges::count_if(paths_, [](const Path& path) { return path.is_usable() && !path.is_doubtful; }));
}

Path* Paths::for_retry(uint32_t last) {
  const Path* const before = find(last);
  if (!before) return for_first_try();
  const size_t place = size_t(before - paths_.data());
  // The last path itself comes at the end, so a single path is used again. Doubtful ones are not
  // passed over here.
  for (size_t i = 1; i <= paths_.size(); ++i) {
    Path& path = paths_[(place + i) % paths_.size()];
    if (path.is_usable()) return &path;
  }
  return nullptr;
}

Path* Paths::for_answer() {
  Path* last = nullptr;
  for (Path& path : paths_) {
    // `heard` is -1 until something comes by a path. On equal times the earlier entry stays.
    if (path.is_usable() && path.heard >= 0 && (!last || path.heard > last->heard)) last = &path;
  }
  return last ? last : for_first_try();
}

Path* Paths::by_sender(const LocalInterface& local, const Address& from) {
  Path* everyone = nullptr;
  for (Path& path : paths_) {
    if (path.local.get() != &local) continue;
    // The port must match as well. A bootstrap path is only noted, since the exact address may
    // come later in the list.
    if (!path.is_bootstrap && is_same(path.what.address, from)) return &path;
    if (path.is_bootstrap) everyone = &path;
  }
  return everyone;
}

Path* Paths::find(uint32_t id) {
  const auto found =
      std::find_if(paths_.begin(), paths_.end(), [&](const Path& path) { return path.id == id; });
  return found == paths_.end() ? nullptr : &*found;
}

bool Paths::has_usable() const {
  return std::any_of(paths_.begin(), paths_.end(), [](const Path& path) { return path.is_usable(); });
}

bool Paths::has_address() const {
  return std::any_of(paths_.begin(), paths_.end(),
                     [](const Path& path) { return path.is_usable() && !path.is_bootstrap; });
}

}  // namespace qvx::zelk::ha

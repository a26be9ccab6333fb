/*
 * The entries, one byte per member number, are the truth here, and `holders`, `waiters` and
 * `state` are derived from them. Whoever changes an entry calls count() afterwards, because
 * request() decides by `state` alone. A structure comes in through read_lock_structure, is changed
 * in place and goes out again as bytes().
 */
#include "css/core/lock_structure.h"

#include <cstring>
#include <span>

#include "platform/release.h"
#include "platform/wire.h"

namespace qvx::css {

LockStructure::LockStructure(const GroupState& group)
    : release(kRelease), id(group.id), instantiation(group.instantiation), incarnation(group.incarnation) {}

// The entries shared, none, shared, awaits_exclusive give 2 holders, 1 waiter and the state
// shared. With exclusive followed by shared, the shared entry is answered and `holders` stays 1.
std::optional<Hold> LockStructure::count() {
  holders = waiters = 0;
  state = Hold::none;
  for (const Hold entry : std::span(entries, entry_count)) {
    if (entry == Hold::awaits_exclusive || entry == Hold::awaits_shared) ++waiters;
    if (!is_held(entry)) continue;
    if (state == Hold::exclusive || (state == Hold::shared && entry == Hold::exclusive)) return entry;
    ++holders;
    state = entry;
  }
  return std::nullopt;
}

std::optional<Hold> LockStructure::drop_absent(const GroupState& group) {
  for (size_t member = 0; member < entry_count; ++member) {
    if (!group.members.has(member)) entries[member] = Hold::none;
  }
  incarnation = group.incarnation;
  return count();
}

void LockStructure::forget(uint32_t member) {
  entries[member] = Hold::none;
  count();
}

bool LockStructure::request(uint32_t member, Hold wanted, bool may_wait) {
  // Only holders matter, not waiters: a shared request joins shared holders even while somebody
  // awaits the lock exclusively.
  const bool is_free = state == Hold::none || (state == Hold::shared && wanted == Hold::shared);
  if (!is_free && !may_wait) return false;
  const Hold queued = wanted == Hold::exclusive ? Hold::awaits_exclusive : Hold::awaits_shared;
  entries[member] = is_free ? wanted : queued;
  count();
  return is_free;
}

void LockStructure::release_from(uint32_t member) {
  // A member that is merely queued keeps its place.
  if (is_held(entries[member])) forget(member);
}

void LockStructure::begin_push(const ConfigBlock& block, uint32_t now) {
  const std::string_view bytes = block.bytes();
  std::memcpy(push, bytes.data(), bytes.size());
  push_time = now;
  is_pushing = 1;
}

LockStructure read_lock_structure(std::string_view bytes) {
  LockStructure structure;
  if (bytes.size() != sizeof structure) throw WireError("not a lock structure");
  std::memcpy(static_cast<void*>(&structure), bytes.data(), sizeof structure);
  // A later version may be laid out otherwise, so this comes before any check of the fields.
  if (structure.version > LockStructure::kVersion) return structure;
  const LockStructure usual;
  // `entry_count` bounds the loops over `entries`, so more than kMostMembers would lead out of the
  // array.
  if (structure.size != usual.size || structure.table_offset != usual.table_offset ||
      structure.push_offset != usual.push_offset || structure.entry_count > kMostMembers)
    throw WireError("lock structure of an unknown form");
  if (structure.is_pushing) read_config_block({structure.push, sizeof structure.push});
  return structure;
}

}  // namespace qvx::css

#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

#include "css/core/config_block.h"
#include "css/core/member_map.h"

namespace qvx::css {

/// What a member of the lock's group has of the lock, or waits for.
enum class Hold : uint8_t { none = 0, awaits_exclusive = 2, awaits_shared = 3, exclusive = 10, shared = 11 };

constexpr bool is_held(Hold hold) { return hold == Hold::exclusive || hold == Hold::shared; }

/// The group that the lock lives in. `instantiation` counts how often it was created, `incarnation` the
/// changes of its membership since then.
struct GroupState {
  uint32_t id = 0;
  uint32_t instantiation = 0;
  uint32_t incarnation = 0;
  MemberMap members;
};

/// The cluster-wide configuration lock: who holds it, who waits, and a configuration that is on its way to
/// the daemon. It is the private data of a group, which its members read, change and write back in turn.
struct LockStructure {
  static constexpr uint16_t kVersion = 1;

  uint16_t version = kVersion;
  uint16_t size = sizeof(LockStructure);
  uint16_t header_size = 24;
  uint16_t unused = 0;
  uint32_t release = 0;  ///< of the library that made it
  uint32_t id = 0;  ///< this and the next two: the group's when the structure was last brought up to date
  uint32_t instantiation = 0;
  uint32_t incarnation = 0;
  uint16_t table_offset = 28;
  uint16_t push_offset = 548;
  uint16_t entry_count = kMostMembers;
  uint16_t holders = 0;
  uint16_t waiters = 0;
  Hold state = Hold::none;
  Hold entries[kMostMembers] = {};  ///< by member number
  uint8_t unused_too = 0;
  char push[sizeof(ConfigBlock)] = {};
  uint32_t push_time = 0;  ///< in seconds
  uint8_t is_pushing = 0;  ///< somebody is sending `push` to the daemon, or died before he could
  uint8_t unused_at_end[3] = {};

  explicit LockStructure(const GroupState& group);

  /// Makes all counts agree with the entries. Answers the first entry that cannot stand beside those before
  /// it; from there on nothing is counted.
  std::optional<Hold> count();

  /// Drops the entries of who has left the group, and counts the others.
  std::optional<Hold> drop_absent(const GroupState& group);

  /// Drops what a dead member left under the number that a new one has now.
  void forget(uint32_t member);

  /// Gives the lock to a member when that is possible now, and else queues it if it may wait. Says whether it
  /// has the lock.
  bool request(uint32_t member, Hold wanted, bool may_wait);

  /// Takes the lock back from a member, if it has it.
  void release_from(uint32_t member);

  void begin_push(const ConfigBlock& block, uint32_t now);

  std::string_view bytes() const { return {reinterpret_cast<const char*>(this), sizeof *this}; }

 private:
  friend LockStructure read_lock_structure(std::string_view bytes);
  LockStructure() = default;
};

/// Throws WireError when this is no sound structure. One of a later version comes back unchecked: only its
/// `version` may be used.
LockStructure read_lock_structure(std::string_view bytes);
static_assert(sizeof(LockStructure) == 1088 && offsetof(LockStructure, entry_count) == 28 &&
              offsetof(LockStructure, entries) == 35 && offsetof(LockStructure, push) == 548 &&
              offsetof(LockStructure, is_pushing) == 1084);

}  // namespace qvx::css

#include <array>
#include <atomic>
#include <mutex>

#include "osd/state_per_thread.h"
#include "platform/fork.h"
#include "qvx/clsg.h"

namespace qvx {
namespace {

/// Lies in static memory, so a late reader finds an empty table and never a dead one.
struct SlotTable {
  struct Slot {
    std::atomic<void*> value{nullptr};
    std::atomic<int> locked{0};
  };

  void open() { slots[1].value = this; }

  void close() {
    for (Slot& slot : slots) {
      slot.value = nullptr;
      send_away(slot);
    }
  }

  /// Frees the lock of a table that has ended, for all who wait for it.
  static void send_away(Slot& slot) {
    slot.locked = 0;
    slot.locked.notify_all();
  }

  std::atomic<uint32_t> references{0};
  std::array<Slot, CLSG_SLOTS> slots;
};

constinit SlotTable process_table;
constinit thread_local SlotTable thread_table;
constinit std::mutex life;  // between the first and the last reference
const bool is_held_over_forks = hold_over_forks([]() -> auto& { return life; });

/// The slots whose locks the library takes itself. Those of callers are theirs.
constexpr int kOwnLocks[] = {7, 8, 9, 20, 22, 24};

/// Whether any table was opened yet. As long as none was, nobody has to know how many there are: that can
/// still be decided (`state_is_per_thread`), also in a process that was forked meanwhile.
constinit std::atomic<bool> is_used = false;

SlotTable& table() { return state_is_per_thread() ? thread_table : process_table; }

SlotTable::Slot* slot_of_live_table(int number) {
  if (!is_used) return nullptr;
  SlotTable& here = table();
  return here.references != 0 && number >= 0 && number < CLSG_SLOTS ? &here.slots[size_t(number)] : nullptr;
}

/// They may have been taken by other threads of a forked process's parent.
const bool learns_of_forks = ::pthread_atfork(nullptr, nullptr, [] {
                               for (const int slot : kOwnLocks) clsgUnlock(slot);
                             }) == 0;

}  // namespace
}  // namespace qvx

using namespace qvx;

void clsgInit() {
  is_used = true;
  const std::lock_guard guard(life);
  SlotTable& here = table();
  if (here.references++ == 0) here.open();
}

void clsgTerm() {
  if (!is_used) return;
  const std::lock_guard guard(life);
  SlotTable& here = table();
  if (here.references != 0 && --here.references == 0) here.close();
}

void* clsgGet(int slot) {
  const auto* const here = slot_of_live_table(slot);
  return here ? here->value.load(std::memory_order_acquire) : nullptr;
}

void* clsgSet(int slot, void* value) {
  auto* const here = slot_of_live_table(slot);
  if (!here) return nullptr;
  here->value.store(value, std::memory_order_release);
  return &table();
}

int clsgLock(int slot) {
  while (auto* const here = slot_of_live_table(slot)) {
    if (here->locked.exchange(1) != 0) {
      here->locked.wait(1);
    } else if (slot_of_live_table(slot)) {
      return 1;
    } else {
      SlotTable::send_away(*here);  // it ended meanwhile: the next table must not begin with a lock taken
    }
  }
  return 0;
}

int clsgUnlock(int slot) {
  auto* const here = slot_of_live_table(slot);
  if (!here) return 0;
  here->locked = 0;
  here->locked.notify_one();
  return 1;
}

void sclsgInit() { table(); }

void sclsgTerm() {}

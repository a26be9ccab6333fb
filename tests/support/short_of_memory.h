#pragma once

#include <cstdint>
#include <functional>

namespace qvx {

/// Whether the process may abort, with a report, when memory is short.
enum class MayEnd { never, by_abort };

/// Runs `scenario` again and again, each time in a process of its own in which another allocation fails: the
/// first one, the second, and so on until nothing fails any more; once with that single failure and once with
/// all allocations failing from there on. Its checks must hold each time, and it may not throw, hang or leak.
/// `step` is for a scenario with thousands of allocations: only each so many fails. `can_last` is false for
/// one that waits until there is memory again: then only single allocations fail. `at_once`: how many of the
/// processes run side by side, for a scenario that mostly waits.
void run_short_of_memory(const std::function<void()>& scenario, MayEnd may_end = MayEnd::never,
                         uint32_t step = 1, bool can_last = true, uint32_t at_once = 1);

/// For scenarios: whether a call succeeded. It may also answer `no_memory`, but only when memory was short.
bool worked(int64_t result, int64_t no_memory);

/// Whether an allocation has failed already.
bool was_short_of_memory();

/// As long as it exists, its thread gets the memory that it asks for: for what a scenario does itself.
class EnoughMemory {
 public:
  EnoughMemory();
  EnoughMemory(const EnoughMemory&) = delete;
  ~EnoughMemory();
};

/// Runs something while one allocation of this thread fails.
using Shortly = std::function<void(const std::function<void()>&)>;

/// For what goes on after memory was short for a moment: runs `scenario` again and again, each time with a
/// `Shortly` that lets another allocation fail, until none does. When the shortage `lasts`, all later ones
/// fail too.
void run_after_shortage(const std::function<void(const Shortly&)>& scenario, bool lasts = false);

/// As long as it exists, allocations of its thread fail as `fails` decides. For scenarios that go on.
class LittleMemory {
 public:
  explicit LittleMemory(const std::function<bool()>& fails);
  explicit LittleMemory(std::function<bool()>&&) = delete;  // it is asked as long as this lives
  LittleMemory(const LittleMemory&) = delete;
  ~LittleMemory();
};

}  // namespace qvx

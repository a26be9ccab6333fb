/*
 * Replaces the allocation functions of the program so that chosen allocations fail, and drives
 * scenarios through each such failure. Every replaced function first asks is_refused(), which
 * follows either a plan for the whole process or a rule for one thread. run_short_of_memory() puts
 * plans into shared memory and gives each to a child process, which counts its allocations there;
 * the parent reads from the plan whether the failure was reached and so when to stop.
 * run_after_shortage() stays in one process and uses the rule of the thread instead.
 */
#include "support/short_of_memory.h"

#include <dlfcn.h>
#include <execinfo.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <list>
#include <new>
#include <span>
#include <utility>

#include "qvx/export.h"
#include "support/child.h"

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#else
static int __lsan_do_recoverable_leak_check() { return 0; }
#endif

namespace qvx {
namespace {

/// Lies in memory that the child shares with the test, which reads it after whatever end the child took.
struct Shortage {
  // Atomic because all threads of the scenario count together.
  std::atomic<uint32_t> allocations;
  uint32_t first;  // the number of the allocation that fails
  bool lasts;
  std::atomic<bool> began;
  void* place[40];  // the call stack of the first failure
  int depth;
};

// These are read by operator new, which may run before any constructor of a static object;
// constinit makes sure that they need none.
constinit std::atomic<Shortage*> shortage = nullptr;
// A count and not a flag, so that EnoughMemory objects can be nested.
constinit thread_local int enough = 0;
constinit thread_local const std::function<bool()>* fails_here = nullptr;

// The first that applies decides: EnoughMemory, then the thread's LittleMemory, then the plan of
// the process. Allocations decided by the first two aren't counted in the plan.
bool is_refused() {
  if (enough) return false;
  if (fails_here) return (*fails_here)();
  Shortage* const now = shortage;
  if (!now) return false;
  const uint32_t number = ++now->allocations;
  // With `first` 3, allocations 1 and 2 succeed and 3 fails; 4 succeeds again unless the shortage
  // lasts.
  if (number < now->first || (number > now->first && !now->lasts)) return false;
  // Only the first failure records its stack; later ones, perhaps in other threads, leave it
  // alone.
  if (now->began.exchange(true)) return true;
  // Allocations made while the stack is taken must neither fail nor come back here.
  const EnoughMemory for_the_list;
  now->depth = ::backtrace(now->place, std::size(now->place));
  return true;
}

void* allocate(const char* operator_name, size_t size) {
  if (is_refused()) throw std::bad_alloc();
  // Finds the definition that this one hides, by its mangled name.
  return reinterpret_cast<void* (*)(size_t)>(::dlsym(RTLD_NEXT, operator_name))(size);
}

int run(Shortage& plan, const std::function<void()>& scenario) {
  ::alarm(120);
  shortage = &plan;
  scenario();
  shortage = nullptr;
  return testing::Test::HasFailure() || __lsan_do_recoverable_leak_check();
}

/// Whether a scenario that ended with `result` went as it should.
bool is_sound(int result, const Shortage& plan, MayEnd may_end) {
  // An abort counts as sound only if it was allowed and the planned failure had happened before
  // it.
  if (result == 0 || (may_end == MayEnd::by_abort && plan.began && result == 128 + SIGABRT)) return true;
  std::fprintf(stderr, "Ended with %d when allocation %u%s failed, at last at:\n", result, plan.first,
               plan.lasts ? " and all later ones" : "");
  ::backtrace_symbols_fd(plan.place, plan.depth, STDERR_FILENO);
  return false;
}

}  // namespace

void run_short_of_memory(const std::function<void()>& scenario, MayEnd may_end, uint32_t step, bool can_last,
                         uint32_t at_once) {
  const size_t size = at_once * sizeof(Shortage);
  void* const shared = ::mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(shared, MAP_FAILED);
  const std::span plans(static_cast<Shortage*>(shared), at_once);
  void* frame;
  ::backtrace(&frame, 1);  // loads what it needs
  int faults = 0;          // told at the end: a child would take an earlier failure of the test for its own
  for (const bool lasts : {false, true}) {
    if (lasts && !can_last) break;
    uint32_t first = 1;
    // With `step` 10 and three at once, the plans fail allocations 1, 11 and 21, then 31, 41 and
    // 51. The last plan has the highest number; when its child never got that far, the scenario
    // has been covered.
    do {
      std::list<Child> children;
      for (Shortage& plan : plans) {
        // Clears the counters that the previous round left in the shared memory.
        new (&plan) Shortage{};
        plan.first = std::exchange(first, first + step);
        plan.lasts = lasts;
        children.emplace_back([&] { return run(plan, scenario); });
      }
      for (const Shortage& plan : plans) {
        // Children are waited for in the order they were started, so the front one belongs to this
        // plan.
        faults += !is_sound(children.front().wait(), plan, may_end);
        children.pop_front();
      }
    } while (plans.back().began);
  }
  ::munmap(shared, size);
  EXPECT_EQ(faults, 0);
}

void run_after_shortage(const std::function<void(const Shortly&)>& scenario, bool lasts) {
  int allocations, failing = 0;
  do {
    allocations = 0;
    ++failing;
    const std::function<bool()> fails = [&] {
      ++allocations;
      return lasts ? allocations >= failing : allocations == failing;
    };
    SCOPED_TRACE("after allocation " + std::to_string(failing) + " has failed");
    scenario([&](const std::function<void()>& shortly) {
      const LittleMemory little(fails);
      shortly();
    });
  } while (allocations >= failing && !testing::Test::HasFailure());
}

// Knows only the plan of run_short_of_memory(); failures by LittleMemory don't show here.
bool was_short_of_memory() { return shortage.load() && shortage.load()->began; }

bool worked(int64_t result, int64_t no_memory) {
  const EnoughMemory for_the_check;
  if (result == 0) return true;
  EXPECT_EQ(result, no_memory);
  // Without a plan, as under run_after_shortage(), this can't be checked and passes.
  EXPECT_TRUE(!shortage.load() || shortage.load()->began) << result << " although there was memory";
  return false;
}

EnoughMemory::EnoughMemory() { ++enough; }
EnoughMemory::~EnoughMemory() { --enough; }

LittleMemory::LittleMemory(const std::function<bool()>& fails) { fails_here = &fails; }
// Clears the rule rather than restoring an earlier one, so these objects don't nest.
LittleMemory::~LittleMemory() { fails_here = nullptr; }

}  // namespace qvx

void* operator new(size_t size) { return qvx::allocate("_Znwm", size); }
void* operator new[](size_t size) { return qvx::allocate("_Znam", size); }
void* operator new(size_t size, const std::nothrow_t&) noexcept try {
  // Goes through the throwing form, so that the allocation is counted once.
  return operator new(size);
} catch (const std::bad_alloc&) {
  return nullptr;
}

// The linker puts these in the place of the C functions (cmake/programs.cmake).

extern "C" void* __real_malloc(size_t size);
extern "C" void* __real_calloc(size_t count, size_t size);
extern "C" void* __real_realloc(void* memory, size_t size);
extern "C" char* __real_strdup(const char* text);

QVX_API void* __wrap_malloc(size_t size) { return qvx::is_refused() ? nullptr : __real_malloc(size); }
QVX_API void* __wrap_calloc(size_t count, size_t size) {
  return qvx::is_refused() ? nullptr : __real_calloc(count, size);
}
QVX_API void* __wrap_realloc(void* memory, size_t size) {
  // On refusal the old block stays valid and the caller's, as realloc promises.
  return qvx::is_refused() ? nullptr : __real_realloc(memory, size);
}
QVX_API char* __wrap_strdup(const char* text) { return qvx::is_refused() ? nullptr : __real_strdup(text); }

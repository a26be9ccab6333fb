#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/error_stack.h"
#include "qvx/clscb.h"
#include "qvx/clsk.h"

/// What a thread keeps for the exception layer.
struct clskThr {
  uint64_t context = 0;       // the number of the context that the error stack was made for
  clskErr* errors = nullptr;  // owned
  clskFrame* innermost = nullptr;
  void* user_pointer = nullptr;
  bool checked = false;  // debug checks were on when the last try statement began
};

namespace qvx {

// Without memory the process ends, here and in all of the layer: what needs some is `noexcept`, as far as it
// throws nothing else.

/// The exception layer's context, in its slot of the slot table. What callers may set is atomic because other
/// threads read it.
struct clskCtx {
  clskCtx(const clscb& callbacks, void* user_pointer);

  const uint64_t number;  // never used twice
  clscb callbacks;
  void* const user_pointer;
  uint32_t references = 1;  // under the slot's lock

  std::atomic<uint32_t> trace_level;
  std::atomic<uint32_t> debug_checks = 0;
  std::atomic<uint32_t> error_space = 4096;
  std::atomic<void*> unhandled_callback = nullptr, unhandled_argument = nullptr;
  std::atomic<void*> panic_callback = nullptr, panic_argument = nullptr;
  std::string language = "ENGLISH", territory = "ENGLISH_US.ASCII";
};

/// The context, or null while the layer isn't started.
clskCtx* find_context();

/// The context. While the layer isn't started this ends the process.
clskCtx& clskGetCtx();

/// The calling thread's record, with an error stack that was made for the context.
clskThr& thread_in(const clskCtx& context);
inline clskThr& current_thread() { return thread_in(clskGetCtx()); }

/// Memory for callers, from their own allocator. When none is left the process ends.
void* clskAlloc(size_t size);
char* clskStrdup(std::string_view text);

/// The entry of a product and facility. Entries last as long as the process.
const clskFac* clskFacGet(const char* product, const char* facility) noexcept;

}  // namespace qvx

#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <string>

#include "osd/error.h"
#include "qvx/clscb.h"
#include "qvx/clsd.h"
#include "qvx/clsinet.h"

namespace qvx::net {

class ProfileNetworks;

/// What stands behind a clsinetctx.
class Context {
 public:
  Context(const clscb* callbacks, uint32_t flags);
  Context(const Context&) = delete;
  ~Context();

  /// Memory for the caller, zero-filled, from his own allocator. Throws Failure when there is none.
  void* allocate(size_t size, const char* function) const;
  void release(void* memory) const { callbacks_.freef(callbacks_.memctx, memory); }

  void write(uint32_t level, const std::string& text) const;

  /// For other parts of the library that work for this context.
  const clscb& callbacks() const { return callbacks_; }

  std::atomic<uint32_t> trace_level = 2;
  const uint32_t flags;
  std::unique_ptr<ProfileNetworks> networks;

 private:
  clscb callbacks_;  // without a trace writer when the lines go to the log
  bool has_log_ = false;
  clsdcid* component_ = nullptr;
};

/// The context behind a handle, kept alive; null when there is none.
std::shared_ptr<Context> find(const clsinetctx* context);

/// Traces a line. Without a context it goes to standard output, whatever its level.
void trace(const Context* context, uint32_t level, const char* format, ...) QVX_PRINTF(3, 4);

/// Traces a line, and what the error record tells when it holds an error.
void clsinet_TraceSlos(const Context* context, uint32_t level, const slosError* error, const char* format,
                       ...) QVX_PRINTF(4, 5);

/// Memory for callers who may have no context: then it is malloc's.
void* allocate(const Context* context, size_t size, const char* function);
void release(const Context* context, void* memory);

}  // namespace qvx::net

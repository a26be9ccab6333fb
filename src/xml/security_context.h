#pragma once

#include <optional>

#include "diag/tracer.h"
#include "platform/keys/key.h"
#include "qvx/clsd_component.h"
#include "qvx/clsxsec.h"
#include "xml/call_trace.h"
#include "xml/security_step.h"

struct clsxsecctx {
  /// A place for a key. After a failed load there is a kind without a key.
  struct Slot {
    uint32_t kind = CLSXSEC_EMPTY;
    std::optional<qvx::Key> key;
  };

  clscb callbacks;
  uint32_t level;
  void* security_context;
  clsdcid* component = nullptr;  ///< null while the diagnostic service isn't running
  Slot private_slot = {}, public_slot = {};
  qvx::SecurityError last_error = qvx::SecurityError::none;
  const char* last_step = nullptr;

  qvx::TraceTarget trace_target() const {
    return {&callbacks, component, qvx::log_level_of(component, level)};
  }

  /// Does the work and keeps the step at which it failed, if any.
  template <class Work>
  uint64_t attempt(const Work& work) {
    last_error = qvx::SecurityError::none;
    last_step = nullptr;
    return qvx::result_of([&] {
      try {
        work();
      } catch (const qvx::StepFailure& failure) {
        last_error = failure.error;
        last_step = failure.step;
        throw;
      }
    });
  }
};

namespace qvx {

/// The key of a record of kind 1 to 4.
Key key_of(uint32_t kind, const void* data, uint32_t length);

}  // namespace qvx

#pragma once

#include <cstdint>

#include "diag/messages.h"
#include "diag/thread_role.h"
#include "platform/clock.h"
#include "qvx/clsd_service.h"

namespace qvx {

// How functions of the caller are called that serve outputs (CLSD_OUTPUT_...). They may log and raise alerts
// themselves. These inner messages wait until the function has returned that speaks: it may hold a lock that
// the receiving one needs. If it takes long, or ends the process, a thread gives them out.

/// Outputs that such functions serve just now in this thread, and those of them that refuse it: it has come
/// back to the function from inside already, and might do so without end. An inner message takes them along.
inline constinit thread_local uint32_t serving_outputs = 0, refusing_outputs = 0;

/// Whether this thread is in such a function, which may hold locks.
inline constinit thread_local bool is_in_function = false;

/// Gives out what functions have said in this thread.
void give_inner_messages();

/// Waits until those of all threads are given out. Takes no lock, so a signal handler may call it.
void wait_for_inner_messages(const Deadline& deadline);

/// The same before the process ends: what isn't given out by then goes to standard error.
void give_up_inner_messages(const Deadline& deadline);

/// In a forked process: they are the parent's.
void forget_inner_messages();

/// Calls a function that serves an output.
template <class Call>
void serve(uint32_t output, const Call& call) {
  const bool is_outermost = !is_in_function;
  {
    const Meanwhile inside(is_in_function, true);
    const Meanwhile refusing(refusing_outputs, refusing_outputs | (serving_outputs & output)),
        serving(serving_outputs, serving_outputs | output);
    call();
  }
  if (is_outermost) give_inner_messages();
}

/// Gives each message to the function that serves an output and ends the line itself. Returns how many it
/// took, inner messages that wait among them.
size_t give_each(clsdlinefn function, Messages messages, uint32_t output);

}  // namespace qvx
